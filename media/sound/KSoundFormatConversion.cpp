/*
 * Turns frames of one sound format into another, and mixes or doubles channels between mono and
 * stereo, without changing the sample rate. A conversion object holds the format and channel
 * ranges of both sides and is made once for many blocks. Converting then either copies bytes, when
 * both sides mean the same, or goes block by block through plain numbers held in the object.
 * Because that scratch space is shared, two calls must not convert with one object at the same
 * time. The functions at the end check a range of frames, make a conversion for it and run it
 * once.
 */
#include "media/sound/KSoundFormatConversion.h"

#include <algorithm>

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "media/image/KChannelNumbers.h"

namespace {

constexpr KMethod constructors[] = {KMethodOf<KSoundFormatConversionCreate>(u"KSoundFormatConversionCreate")};

constexpr double silence = 0.5;  // half way between the ends

// The arrays come first because the ranges are read from them. A null end has by then become the
// format's own, so both references are set when the ranges are built and when the two sides are
// compared.
KResult InitSide(KSoundFormat soundFormat, HKArray hMinValue, HKArray hMaxValue,
                 KSoundFormatConversion::Side* pSide) {
  pSide->soundFormat = soundFormat;
  K_TRY(KSoundFormatCreateMinValue(pSide->minValue.Out(), hMinValue, soundFormat));
  K_TRY(KSoundFormatCreateMaxValue(pSide->maxValue.Out(), hMaxValue, soundFormat));
  return KChannelRangesFromArrays(pSide->minValue, pSide->maxValue, pSide->ranges);
}

}  // namespace

K_OBJECT_TYPE(KSoundFormatConversion, KObject, .constructors = constructors)

KResult KSoundFormatConversionCreate(KSoundFormat dstSoundFormat, HKArray hDstMinValue, HKArray hDstMaxValue,
                                     KSoundFormat srcSoundFormat, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                     HKSoundFormatConversion* phConversion) {
  K_NOT_NULL(phConversion);
  K_VALID(KSoundFormatIsValid(dstSoundFormat), dstSoundFormat);
  K_VALID(KSoundFormatIsValid(srcSoundFormat), srcSoundFormat);
  // Owns the new object until Detach, so a failure in either side frees it and leaves
  // *phConversion as it was.
  KRef<KSoundFormatConversion> created;
  K_TRY(KCreate(created.Out()));
  KSoundFormatConversion::Side &dst = created->dst, &src = created->src;
  K_TRY(InitSide(dstSoundFormat, hDstMinValue, hDstMaxValue, &dst));
  K_TRY(InitSide(srcSoundFormat, hSrcMinValue, hSrcMaxValue, &src));
  // Bytes can be copied only if the ends agree too: 16-bit samples with a highest value of 32767
  // on one side and 16383 on the other need scaling, though the format is the same. Naming the
  // format's own ends outright counts the same as passing null.
  created->copyOnly = dstSoundFormat == srcSoundFormat && KMeansTheSame(dst.minValue, src.minValue) &&
                      KMeansTheSame(dst.maxValue, src.maxValue);
  *phConversion = created.Detach();
  return 0;
}

KResult KSoundFormatConversionConvert(HKSoundFormatConversion hConversion, void* pDstBlock,
                                      KSizeType dstBlockSize, KInt32 dstSampleCount, const void* pSrcBlock,
                                      KSizeType srcBlockSize, KInt32 srcSampleCount, KSizeType* pDstBlockUsed,
                                      KSizeType* pSrcBlockUsed, KInt32* pSamplesConverted) {
  K_NOT_NULL(hConversion);
  if (dstBlockSize > 0) K_NOT_NULL(pDstBlock);
  if (srcBlockSize > 0) K_NOT_NULL(pSrcBlock);
  const KSoundFormat dstSoundFormat = hConversion->dst.soundFormat,
                     srcSoundFormat = hConversion->src.soundFormat;
  KSizeType dstSize, srcSize;
  // This also refuses a negative count, so there is no separate check. Each block must hold all
  // the frames its count claims, even those that the smaller count on the other side leaves out.
  K_TRY(KSoundFormatGetSamplesSize(dstSoundFormat, dstSampleCount, &dstSize));
  K_ARGUMENT(dstBlockSize >= dstSize, dstBlockSize, keArgument, "is less than expected for dstSampleCount");
  K_TRY(KSoundFormatGetSamplesSize(srcSoundFormat, srcSampleCount, &srcSize));
  K_ARGUMENT(srcBlockSize >= srcSize, srcBlockSize, keArgument, "is less than expected for srcSampleCount");
  K_NOT_NULL(pDstBlockUsed);
  K_NOT_NULL(pSrcBlockUsed);
  K_NOT_NULL(pSamplesConverted);

  // The shorter side decides: 250 source frames and room for 100 convert 100, and the used sizes
  // tell the caller where to go on.
  const KInt32 count = std::min(dstSampleCount, srcSampleCount);
  const KSizeType dstFrameSize = KSizeType(KSoundFormatGetFrameSize(dstSoundFormat)),
                  srcFrameSize = KSizeType(KSoundFormatGetFrameSize(srcSoundFormat));
  KUInt8* pDst = static_cast<KUInt8*>(pDstBlock);
  const KUInt8* pSrc = static_cast<const KUInt8*>(pSrcBlock);
  if (hConversion->copyOnly) {
    // The test keeps null pointers, allowed for empty blocks, away from memmove. One frame size
    // serves both sides as the formats are equal. Undefined sound types get through here, since
    // ConvertBlock, which refuses them, isn't called.
    if (count > 0) std::memmove(pDst, pSrc, KSizeType(count) * srcFrameSize);
  } else {
    // ConvertBlock gathers its numbers in the object's channels, so it must not be given more than
    // blockLength frames. If that were 1000, 2500 frames would go as 1000, 1000 and 500.
    for (KInt32 done = 0, n; done < count; done += n) {
      n = std::min(count - done, KSoundFormatConversion::blockLength);
      K_TRY(hConversion->ConvertBlock(pDst + KSizeType(done) * dstFrameSize,
                                      pSrc + KSizeType(done) * srcFrameSize, n));
    }
  }
  *pDstBlockUsed = KSizeType(count) * dstFrameSize;
  *pSrcBlockUsed = KSizeType(count) * srcFrameSize;
  *pSamplesConverted = count;
  return 0;
}

KResult KSoundFormatConversion::ConvertBlock(KUInt8* pDst, const KUInt8* pSrc, KInt32 count) {
  // With Undefined turned away on both sides, each channel count is 1 or 2, and the mixing and
  // doubling below count on that.
  if (KSoundFormatGetSoundType(src.soundFormat) == KSoundType::Undefined)
    return KErrorReportW(keNotSupported, u"Undefined sound type read is not supported");
  if (KSoundFormatGetSoundType(dst.soundFormat) == KSoundType::Undefined)
    return KErrorReportW(keNotImplemented);
  const KInt32 srcCount = KSampleFormatGetChannelCount(src.soundFormat),
               dstCount = KSampleFormatGetChannelCount(dst.soundFormat);
  // Channels lie side by side in a frame, so each starts at its own offset and steps over the
  // others. In 16-bit stereo the second channel is at bytes 2, 6, 10 and so on.
  for (KInt32 i = 0; i < srcCount; i++)
    KReadNumbers(src.soundFormat, src.ranges[i], pSrc + i * KSampleFormatGetBytesPerChannel(src.soundFormat),
                 srcCount, count, channels[i], silence);
  // This can only be stereo to mono. The average replaces the first channel, so 0.2 and 0.6 are
  // written as 0.4.
  if (dstCount < srcCount)
    for (KInt32 i = 0; i < count; i++) channels[0][i] = (channels[0][i] + channels[1][i]) / 2;
  // From mono to stereo, the index stops at 0 and both channels get the same numbers.
  for (KInt32 i = 0; i < dstCount; i++)
    KWriteNumbers(dst.soundFormat, dst.ranges[i], pDst + i * KSampleFormatGetBytesPerChannel(dst.soundFormat),
                  dstCount, count, channels[std::min(i, srcCount - 1)]);
  return 0;
}

// Checks the parameters of one side, whose names begin with `side`.
#define K_CHECK_SIDE(side, Side)                                                                             \
  do {                                                                                                       \
    K_VALID(KSoundFormatIsValid(side##SoundFormat), side##SoundFormat);                                      \
    K_ARGUMENT(side##SampleRate >= 1, side##SampleRate, keArgumentOutOfRange, "is less than one");           \
    if (side##SamplesSize > 0) K_NOT_NULL(p##Side##Samples);                                                 \
    K_NOT_NEGATIVE(side##SampleCount);                                                                       \
    K_NOT_NEGATIVE(side##SampleIndex);                                                                       \
    K_NOT_NEGATIVE(sampleCount);                                                                             \
    if (side##SampleIndex > K_INT_MAX - sampleCount) return KErrorReportW(keOverflow);                       \
    if (side##SampleIndex + sampleCount > side##SampleCount)                                                 \
      return KErrorReportW(keArgument,                                                                       \
                           u"" #side "SampleIndex plus sampleCount is greater than " #side "SampleCount",    \
                           u"" #side "SampleIndex");                                                         \
    KSizeType expectedSize;                                                                                  \
    K_TRY(KSoundFormatGetSamplesSize(side##SoundFormat, side##SampleCount, &expectedSize));                  \
    if (side##SamplesSize < expectedSize)                                                                    \
      return KErrorReportW(keArgument,                                                                       \
                           u"" #side "SamplesSize is less than expected for " #side "SoundFormat and " #side \
                           "SampleCount",                                                                    \
                           u"" #side "SamplesSize");                                                         \
  } while (0)

KResult KSoundConvertSamples(KSoundFormat srcSoundFormat, KInt32 srcSampleRate, HKArray hSrcMinValue,
                             HKArray hSrcMaxValue, KInt32 srcSampleCount, const void* pSrcSamples,
                             KSizeType srcSamplesSize, KInt32 srcSampleIndex, KSoundFormat dstSoundFormat,
                             KInt32 dstSampleRate, HKArray hDstMinValue, HKArray hDstMaxValue,
                             KInt32 dstSampleCount, void* pDstSamples, KSizeType dstSamplesSize,
                             KInt32 dstSampleIndex, KInt32 sampleCount, KUInt32) {
  // Errors in the source are reported before those in the destination. The range must lie within
  // the side's sample count: index 10 with 5 frames fails for a count of 12. The index is first
  // compared with K_INT_MAX less sampleCount, so that the sum can't overflow.
  K_CHECK_SIDE(src, Src);
  K_CHECK_SIDE(dst, Dst);
  if (srcSampleRate != dstSampleRate)
    return KErrorReportW(keArgument, u"Source and destination sample rates do not match");
  // Ends here before the min and max arrays are looked at, so wrong ones go unreported when there
  // is nothing to convert.
  if (sampleCount == 0) return 0;
  KRef<KSoundFormatConversion> conversion;
  K_TRY(KSoundFormatConversionCreate(dstSoundFormat, hDstMinValue, hDstMaxValue, srcSoundFormat, hSrcMinValue,
                                     hSrcMaxValue, conversion.Out()));
  // The checks above keep each start within its size, so the subtractions below can't wrap. Frame
  // 100 of 16-bit stereo starts at byte 400.
  const KSizeType dstStart = KSizeType(dstSampleIndex) * KSizeType(KSoundFormatGetFrameSize(dstSoundFormat)),
                  srcStart = KSizeType(srcSampleIndex) * KSizeType(KSoundFormatGetFrameSize(srcSoundFormat));
  KSizeType dstUsed, srcUsed;
  KInt32 converted;
  // Both counts are sampleCount, so success means the whole range was converted and the three
  // results can be dropped.
  return KSoundFormatConversionConvert(
      conversion, static_cast<KUInt8*>(pDstSamples) + dstStart, dstSamplesSize - dstStart, sampleCount,
      static_cast<const KUInt8*>(pSrcSamples) + srcStart, srcSamplesSize - srcStart, sampleCount, &dstUsed,
      &srcUsed, &converted);
}

KResult KSoundConvertSampleBuffers(KSoundFormat srcSoundFormat, KInt32 srcSampleRate, HKArray hSrcMinValue,
                                   HKArray hSrcMaxValue, KInt32 srcSampleCount, HKBuffer hSrcSamples,
                                   KInt32 srcSampleIndex, KSoundFormat dstSoundFormat, KInt32 dstSampleRate,
                                   HKArray hDstMinValue, HKArray hDstMaxValue, KInt32 dstSampleCount,
                                   HKBuffer hDstSamples, KInt32 dstSampleIndex, KInt32 sampleCount,
                                   KUInt32 flags) {
  // Tested here because the pointer and size are read from the buffers before KSoundConvertSamples
  // can check anything. A buffer larger than its sample count needs is accepted.
  if (!hSrcSamples)
    return KErrorReportW(keArgumentNull, u"One of hSrcSamples elements is NULL", u"hSrcSamples");
  if (!hDstSamples)
    return KErrorReportW(keArgumentNull, u"One of hDstSamples elements is NULL", u"hDstSamples");
  return KSoundConvertSamples(srcSoundFormat, srcSampleRate, hSrcMinValue, hSrcMaxValue, srcSampleCount,
                              hSrcSamples->ptr, hSrcSamples->size, srcSampleIndex, dstSoundFormat,
                              dstSampleRate, hDstMinValue, hDstMaxValue, dstSampleCount, hDstSamples->ptr,
                              hDstSamples->size, dstSampleIndex, sampleCount, flags);
}
