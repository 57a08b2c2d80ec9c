/*
 * Holds sound as frames in one KBuffer, where length counts the frames in use and the size of the
 * buffer determines the capacity. New frames enter through AddSamples, which makes room with
 * EnsureCapacity and converts them into the place behind the last one. Copies, ranges and
 * conversions start as an empty sound from KSoundBufferCreate and are filled the same way.
 * KSoundBufferSetCapacity replaces the buffer, so pointers into the samples do not follow it.
 * Functions that overwrite frames in place leave the length alone.
 */
#include "media/sound/KSoundBuffer.h"

#include <algorithm>

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "core/services/streams/KMemoryStream.h"
#include "media/sound/KWave.h"

namespace {

constexpr KMethod constructors[] = {KMethodOf<KSoundBufferCreate>(u"KSoundBufferCreate")};
// Entries with a single function can only be read.
constexpr KMember properties[] = {
    KPropertyOf<KSoundBufferGetSoundFormat>(u"SoundFormat"),
    KPropertyOf<KSoundBufferGetSampleRate>(u"SampleRate"),
    KPropertyOf<KSoundBufferGetMinValue, KSoundBufferSetMinValue>(u"MinValue"),
    KPropertyOf<KSoundBufferGetMaxValue, KSoundBufferSetMaxValue>(u"MaxValue"),
    KPropertyOf<KSoundBufferGetLength, KSoundBufferSetLength>(u"Length"),
    KPropertyOf<KSoundBufferGetCapacity, KSoundBufferSetCapacity>(u"Capacity"),
    KPropertyOf<KSoundBufferGetSamplesSize>(u"SamplesSize"),
};

// The count is widened before the multiplication. It must not be negative, since the cast would
// make it enormous.
KSizeType SizeOf(const KSoundBuffer& sound, KInt32 count) {
  return KSizeType(count) * KSizeType(KSoundFormatGetFrameSize(sound.soundFormat));
}

// Capacity is not stored but worked out from the buffer, so the two cannot disagree. Bytes that do
// not fill a whole frame are not counted.
KInt32 CapacityOf(const KSoundBuffer& sound) {
  return KInt32(KBufferBytes(sound.samples).size() / SizeOf(sound, 1));
}

// Grows to the next multiple of 1024 frames or to twice the capacity, whichever is more, so that
// many small appends do not copy the samples each time. From capacity 0 a count of 1 gives 1024;
// from 1000 a count of 1001 gives 2000. It never shrinks.
KResult EnsureCapacity(HKSoundBuffer hSoundBuffer, KInt32 count) {
  constexpr KInt64 step = 1024;
  const KInt64 capacity = CapacityOf(*hSoundBuffer);
  if (count <= capacity) return 0;
  // The most frames whose number fits KInt32 and whose bytes fit 32 bits.
  const KInt64 most = std::min<KInt64>(K_INT_MAX, K_UINT_MAX / SizeOf(*hSoundBuffer, 1));
  const KInt64 wanted = std::max((count + step - 1) / step * step, 2 * capacity);
  // The limit holds back the spare room but never the count itself. A count above the limit is
  // passed on, and KSoundBufferSetCapacity reports the overflow.
  return KSoundBufferSetCapacity(hSoundBuffer, std::max(count, KInt32(std::min(wanted, most))));
}

// Converts frames into the place behind the last one, and counts them.
KResult AddSamples(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat, KInt32 srcSampleRate,
                   HKArray hSrcMinValue, HKArray hSrcMaxValue, KInt32 srcSampleCount, const void* pSrcSamples,
                   KSizeType srcSamplesSize, KInt32 srcSampleIndex, KInt32 sampleCount) {
  const KRef<KBuffer> kept = hSoundBuffer->samples;  // the source may stand in it
  const KInt32 length = hSoundBuffer->length;
  // May replace the buffer. When a sound is appended to itself, the source pointer still leads
  // into the old one, which the reference above keeps alive until the conversion is done. The
  // caller makes sure that the sum does not overflow.
  K_TRY(EnsureCapacity(hSoundBuffer, length + sampleCount));
  const KRef<KBuffer>& samples = hSoundBuffer->samples;
  // The destination is given as its full capacity and not its length, because the new frames lie
  // behind the length until they are counted.
  K_TRY(KSoundConvertSamples(srcSoundFormat, srcSampleRate, hSrcMinValue, hSrcMaxValue, srcSampleCount,
                             pSrcSamples, srcSamplesSize, srcSampleIndex, hSoundBuffer->soundFormat,
                             hSoundBuffer->sampleRate, hSoundBuffer->minValue, hSoundBuffer->maxValue,
                             CapacityOf(*hSoundBuffer), samples->ptr, samples->size, length, sampleCount, 0));
  // Raised only after the conversion succeeded, so a failure leaves the sound with its old frames,
  // though perhaps with more capacity.
  hSoundBuffer->length = length + sampleCount;
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KSoundBuffer, KObject, .constructors = constructors, .properties = properties)

KResult KSoundBuffer::Clone(HKObject* phClone) {
  // Copies the frames in use; spare capacity of the original is not carried over.
  HKSoundBuffer hClone;
  K_TRY(KSoundBufferGetRange(this, 0, length, &hClone));
  *phClone = hClone;
  return 0;
}

KResult KSoundBuffer::Save(HKStream hStream, KUInt32 saveFlags) {
  return KSoundBufferWriteWave(this, hStream, saveFlags);
}

// The new sound stays in a local reference until it is complete, so any failure releases it and
// leaves the caller's handle untouched.
KResult KSoundBufferCreate(KSoundFormat soundFormat, KInt32 sampleRate, KInt32 sampleCount, KUInt32,
                           HKSoundBuffer* phSoundBuffer) {
  K_VALID(KSoundFormatIsValid(soundFormat), soundFormat);
  K_ARGUMENT(sampleRate >= 1, sampleRate, keArgumentOutOfRange, "is less than one");
  K_ARGUMENT(sampleCount >= 0, sampleCount, keArgumentOutOfRange, "is zero");
  K_NOT_NULL(phSoundBuffer);
  KRef<KSoundBuffer> created;
  K_TRY(KCreate(created.Out()));
  created->soundFormat = soundFormat;
  created->sampleRate = sampleRate;
  // Without a given array the limits are those that the format itself supplies.
  K_TRY(KSoundFormatCreateMinValue(created->minValue.Out(), nullptr, soundFormat));
  K_TRY(KSoundFormatCreateMaxValue(created->maxValue.Out(), nullptr, soundFormat));
  // The format and a buffer, even an empty one, have to be in place before the length is set,
  // since the capacity is worked out from both. Setting the length then fills the frames with zero
  // bytes.
  K_TRY(KBufferGetEmpty(created->samples.Out()));
  K_TRY(KSoundBufferSetLength(created, sampleCount));
  *phSoundBuffer = created.Detach();
  return 0;
}

KResult KSoundBufferCreateFromSamples(KSoundFormat soundFormat, KInt32 sampleRate, KInt32 sampleCount,
                                      const void* pSamples, KSizeType samplesSize, KUInt32 flags,
                                      HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(phSoundBuffer);
  KRef<KSoundBuffer> created;
  // Starts empty and appends, so the samples are copied and the caller's memory is not kept. The
  // rate is the same on both sides and passes the check there.
  K_TRY(KSoundBufferCreate(soundFormat, sampleRate, 0, flags, created.Out()));
  K_TRY(KSoundBufferAppendSamples(created, soundFormat, sampleRate, nullptr, nullptr, sampleCount, pSamples,
                                  samplesSize, flags));
  *phSoundBuffer = created.Detach();
  return 0;
}

KResult KSoundBufferCreateFromSamplesBuffer(KSoundFormat soundFormat, KInt32 sampleRate,
                                            KInt32 srcSampleCount, HKBuffer hSamples, KInt32 sampleIndex,
                                            KInt32 sampleCount, KUInt32 flags, HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(hSamples);
  K_NOT_NULL(phSoundBuffer);
  KRef<KSoundBuffer> created;
  K_TRY(KSoundBufferCreate(soundFormat, sampleRate, 0, flags, created.Out()));
  // AddSamples adds the count to the length unchecked, and a negative one would slip through the
  // capacity test. The new sound is empty, so no overflow check is needed.
  K_NOT_NEGATIVE(sampleCount);
  // srcSampleCount describes the whole source buffer; sampleIndex and sampleCount choose the part
  // that is taken.
  K_TRY(AddSamples(created, soundFormat, sampleRate, nullptr, nullptr, srcSampleCount, hSamples->ptr,
                   hSamples->size, sampleIndex, sampleCount));
  *phSoundBuffer = created.Detach();
  return 0;
}

KResult KSoundBufferCreateFromMemory(HKBuffer hBuffer, KUInt32 flags, KSizeType* pSize,
                                     HKSoundBuffer* phSoundBuffer) {
  // Set first, so that a failure before the stream is read reports 0 bytes.
  if (pSize) *pSize = 0;
  K_NOT_NULL(hBuffer);
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromBuffer(hBuffer, KFileAccess::Read, false, stream.Out()));
  const KResult result = KSoundBufferReadWave(stream, flags, phSoundBuffer, nullptr);
  // Tells how far the reading came, even when it failed. The minimum keeps the number within the
  // buffer, should the position stand past its end.
  if (pSize) *pSize = std::min(KSizeType(stream->position), hBuffer->size);
  return result;
}

KResult KSoundBufferConvert(KSoundFormat dstSoundFormat, HKSoundBuffer hSrcSoundBuffer, KUInt32 flags,
                            HKSoundBuffer* phSoundBuffer) {
  // Tested here already, because the length is read for the call below.
  K_NOT_NULL(hSrcSoundBuffer);
  return KSoundBufferConvertRange(dstSoundFormat, hSrcSoundBuffer, 0, hSrcSoundBuffer->length, flags,
                                  phSoundBuffer);
}

KResult KSoundBufferConvertRange(KSoundFormat dstSoundFormat, HKSoundBuffer hSrcSoundBuffer,
                                 KInt32 sampleIndex, KInt32 sampleCount, KUInt32 flags,
                                 HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(hSrcSoundBuffer);
  K_NOT_NEGATIVE(sampleIndex);
  K_NOT_NEGATIVE(sampleCount);
  // Rules out an overflow in the sum of the next test. The subtraction itself relies on the count
  // not being negative.
  if (sampleIndex > K_INT_MAX - sampleCount) return KErrorReportW(keOverflow);
  if (sampleIndex + sampleCount > hSrcSoundBuffer->length)
    return KErrorReportW(keArgument, u"sampleIndex plus sampleCount is greater than srcSoundBuffer length");
  K_NOT_NULL(phSoundBuffer);
  const KSoundBuffer& src = *hSrcSoundBuffer;
  KRef<KSoundBuffer> created;
  // The sound keeps its sample rate but gets the limits of the new format; limits set on the
  // source serve only to interpret its values.
  K_TRY(KSoundBufferCreate(dstSoundFormat, src.sampleRate, 0, flags, created.Out()));
  K_TRY(AddSamples(created, src.soundFormat, src.sampleRate, src.minValue, src.maxValue, src.length,
                   src.samples->ptr, src.samples->size, sampleIndex, sampleCount));
  *phSoundBuffer = created.Detach();
  return 0;
}

KResult KSoundBufferGetRange(HKSoundBuffer hSoundBuffer, KInt32 sampleIndex, KInt32 sampleCount,
                             HKSoundBuffer* phResultSoundBuffer) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NEGATIVE(sampleIndex);
  K_NOT_NEGATIVE(sampleCount);
  if (sampleIndex > K_INT_MAX - sampleCount) return KErrorReportW(keOverflow);
  if (sampleIndex + sampleCount > hSoundBuffer->length)
    return KErrorReportW(keArgument, u"sampleIndex plus sampleCount is greater than soundBuffer length");
  K_NOT_NULL(phResultSoundBuffer);
  const KSoundBuffer& src = *hSoundBuffer;
  KRef<KSoundBuffer> created;
  K_TRY(KSoundBufferCreate(src.soundFormat, src.sampleRate, 0, 0, created.Out()));
  // Set before the samples are added, so that both sides of the conversion agree in format, rate
  // and limits. The arrays are shared by the two sounds, and the setters replace an array and do
  // not write into it, so setting new limits on one sound leaves the other as it was.
  created->minValue = src.minValue;
  created->maxValue = src.maxValue;
  K_TRY(AddSamples(created, src.soundFormat, src.sampleRate, src.minValue, src.maxValue, src.length,
                   src.samples->ptr, src.samples->size, sampleIndex, sampleCount));
  *phResultSoundBuffer = created.Detach();
  return 0;
}

KResult KSoundBufferAppend(HKSoundBuffer hSoundBuffer, HKSoundBuffer hOther) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NULL(hOther);
  // Both handles may name the same sound: its length and pointer are read before anything grows,
  // so it is doubled once.
  return KSoundBufferAppendSamples(hSoundBuffer, hOther->soundFormat, hOther->sampleRate, hOther->minValue,
                                   hOther->maxValue, hOther->length, hOther->samples->ptr,
                                   hOther->samples->size, 0);
}

KResult KSoundBufferAppendSamples(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat,
                                  KInt32 srcSampleRate, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                  KInt32 srcSampleCount, const void* pSrcSamples, KSizeType srcSamplesSize,
                                  KUInt32) {
  K_NOT_NULL(hSoundBuffer);
  if (srcSampleCount < 0) return KErrorReportW(keArgumentNull, u"sampleCount is NULL", u"sampleCount");
  // Guards the sum that AddSamples forms. The negative count has to be ruled out first.
  if (srcSampleCount > K_INT_MAX - hSoundBuffer->length) return KErrorReportW(keOverflow);
  // Formats and limits may differ and are converted, but no sound of another rate is accepted.
  if (srcSampleRate != hSoundBuffer->sampleRate) return KErrorReportW(keArgument, u"Incompatible sampleRate");
  return AddSamples(hSoundBuffer, srcSoundFormat, srcSampleRate, hSrcMinValue, hSrcMaxValue, srcSampleCount,
                    pSrcSamples, srcSamplesSize, 0, srcSampleCount);
}

// Overwrites frames that the destination already has and never extends it; to add frames, the
// length has to be raised first or an append used.
KResult KSoundBufferCopySamples(HKSoundBuffer hSrcSoundBuffer, KInt32 sampleIndex,
                                HKSoundBuffer hDstSoundBuffer, KInt32 dstSampleIndex, KInt32 sampleCount) {
  K_NOT_NULL(hSrcSoundBuffer);
  K_ARGUMENT(sampleIndex >= 0, sampleIndex, keArgumentNull, "is NULL");
  K_NOT_NULL(hDstSoundBuffer);
  K_ARGUMENT(dstSampleIndex >= 0, dstSampleIndex, keArgumentNull, "is NULL");
  K_ARGUMENT(sampleCount >= 0, sampleCount, keArgumentNull, "is NULL");
  // One test covers both sums, as the larger index would overflow first.
  if (std::max(sampleIndex, dstSampleIndex) > K_INT_MAX - sampleCount) return KErrorReportW(keOverflow);
  if (sampleIndex + sampleCount > hSrcSoundBuffer->length)
    return KErrorReportW(keArgument, u"sampleIndex plus sampleCount is greater that srcSoundBuffer length");
  if (dstSampleIndex + sampleCount > hDstSoundBuffer->length)
    return KErrorReportW(keArgument,
                         u"dstSampleIndex plus sampleCount is greater than DstSoundBuffer length");
  // Hands over the buffers themselves and not bare pointers, together with the limits of the
  // source.
  return KSoundBufferSetSamplesFromBuffer(
      hDstSoundBuffer, hSrcSoundBuffer->soundFormat, hSrcSoundBuffer->sampleRate, hSrcSoundBuffer->minValue,
      hSrcSoundBuffer->maxValue, hSrcSoundBuffer->length, hSrcSoundBuffer->samples, sampleIndex,
      dstSampleIndex, sampleCount, 0);
}

KResult KSoundBufferSetSamples(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat, KInt32 srcSampleRate,
                               KInt32 srcSampleCount, const void* pSrcSamples, KSizeType srcSamplesSize,
                               KInt32 srcSampleIndex, KInt32 dstSampleIndex, KInt32 sampleCount,
                               KUInt32 flags) {
  K_NOT_NULL(hSoundBuffer);
  // The destination is given with its length, in contrast to AddSamples, which gives the capacity:
  // spare room behind the last frame is not offered as a target. The source comes without limits
  // of its own.
  return KSoundConvertSamples(srcSoundFormat, srcSampleRate, nullptr, nullptr, srcSampleCount, pSrcSamples,
                              srcSamplesSize, srcSampleIndex, hSoundBuffer->soundFormat,
                              hSoundBuffer->sampleRate, hSoundBuffer->minValue, hSoundBuffer->maxValue,
                              hSoundBuffer->length, hSoundBuffer->samples->ptr, hSoundBuffer->samples->size,
                              dstSampleIndex, sampleCount, flags);
}

KResult KSoundBufferSetSamplesFromBuffer(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat,
                                         KInt32 srcSampleRate, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                         KInt32 srcSampleCount, HKBuffer hSrcSamples, KInt32 srcSampleIndex,
                                         KInt32 dstSampleIndex, KInt32 sampleCount, KUInt32 flags) {
  K_NOT_NULL(hSoundBuffer);
  // Does the same for a source in a KBuffer, and lets the caller state the limits of its values.
  return KSoundConvertSampleBuffers(
      srcSoundFormat, srcSampleRate, hSrcMinValue, hSrcMaxValue, srcSampleCount, hSrcSamples, srcSampleIndex,
      hSoundBuffer->soundFormat, hSoundBuffer->sampleRate, hSoundBuffer->minValue, hSoundBuffer->maxValue,
      hSoundBuffer->length, hSoundBuffer->samples, dstSampleIndex, sampleCount, flags);
}

// Only the format and limits of the sound go into the conversion, not its samples or rate, so the
// caller supplies the rows or frames to convert.
KResult KSoundBufferCreateConversion(HKSoundBuffer hSoundBuffer, KSoundFormat dstSoundFormat,
                                     HKArray hDstMinValue, HKArray hDstMaxValue, KUInt32,
                                     HKSoundFormatConversion* phConversion) {
  K_NOT_NULL(hSoundBuffer);
  return KSoundFormatConversionCreate(dstSoundFormat, hDstMinValue, hDstMaxValue, hSoundBuffer->soundFormat,
                                      hSoundBuffer->minValue, hSoundBuffer->maxValue, phConversion);
}

KResult KSoundBufferGetSoundFormat(HKSoundBuffer hSoundBuffer, KSoundFormat* pValue) {
  K_GET(hSoundBuffer, soundFormat, pValue);
}
KResult KSoundBufferGetSampleRate(HKSoundBuffer hSoundBuffer, KInt32* pValue) {
  K_GET(hSoundBuffer, sampleRate, pValue);
}
KResult KSoundBufferGetMinValue(HKSoundBuffer hSoundBuffer, HKArray* phValue) {
  K_GET(hSoundBuffer, minValue, phValue);
}
KResult KSoundBufferGetMaxValue(HKSoundBuffer hSoundBuffer, HKArray* phValue) {
  K_GET(hSoundBuffer, maxValue, phValue);
}
KResult KSoundBufferGetLength(HKSoundBuffer hSoundBuffer, KInt32* pValue) {
  K_GET(hSoundBuffer, length, pValue);
}

KResult KSoundBufferSetMinValue(HKSoundBuffer hSoundBuffer, HKArray hValue) {
  K_NOT_NULL(hSoundBuffer);
  KRef<KArray> value;
  // The array goes through the same function as at creation, so it is fitted to the sound format.
  // If that fails, the old limit stays.
  K_TRY(KSoundFormatCreateMinValue(value.Out(), hValue, hSoundBuffer->soundFormat));
  hSoundBuffer->minValue = value;
  // The new limit is already in place when the change is announced, and remains if the
  // announcement returns an error.
  return KObjectOnPropertyChangedW(hSoundBuffer, u"MinValue");
}

KResult KSoundBufferSetMaxValue(HKSoundBuffer hSoundBuffer, HKArray hValue) {
  K_NOT_NULL(hSoundBuffer);
  KRef<KArray> value;
  K_TRY(KSoundFormatCreateMaxValue(value.Out(), hValue, hSoundBuffer->soundFormat));
  // Changes only how later conversions read the samples; the stored values are not rescaled.
  hSoundBuffer->maxValue = value;
  return KObjectOnPropertyChangedW(hSoundBuffer, u"MaxValue");
}

KResult KSoundBufferSetLength(HKSoundBuffer hSoundBuffer, KInt32 value) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NEGATIVE(value);
  // Shrinking keeps the buffer, so raising the length again within the capacity needs no new
  // memory.
  K_TRY(EnsureCapacity(hSoundBuffer, value));
  const KInt32 length = hSoundBuffer->length;
  // Spare room can hold frames from before a shrink or bytes that were never set. Going from 10
  // frames to 4 and back to 10 therefore leaves frames 4 to 9 zero and not with their old values.
  if (value > length)
    std::memset(KBufferBytes(hSoundBuffer->samples).data() + SizeOf(*hSoundBuffer, length), 0,
                SizeOf(*hSoundBuffer, value - length));
  hSoundBuffer->length = value;
  return 0;
}

KResult KSoundBufferGetCapacity(HKSoundBuffer hSoundBuffer, KInt32* pValue) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NULL(pValue);
  *pValue = CapacityOf(*hSoundBuffer);
  return 0;
}

// Gives the sound a buffer of exactly this many frames, larger or smaller, and keeps the frames in
// use.
KResult KSoundBufferSetCapacity(HKSoundBuffer hSoundBuffer, KInt32 value) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NEGATIVE(value);
  if (value < hSoundBuffer->length)
    return KErrorReportW(keArgumentOutOfRange, u"Requested capacity is less than current length", u"value");
  // An unchanged capacity keeps the buffer, and with it the pointers into it.
  if (value == CapacityOf(*hSoundBuffer)) return 0;
  // Buffers are limited to sizes that fit 32 bits, which is also the limit EnsureCapacity aims
  // for.
  if (SizeOf(*hSoundBuffer, value) > K_UINT_MAX) return KErrorReportW(keOverflow);
  KRef<KBuffer> samples;
  // Reached only when the sound has no frames, so there is nothing to copy.
  if (value == 0) {
    K_TRY(KBufferGetEmpty(samples.Out()));
  } else {
    K_TRY(KBufferCreate(SizeOf(*hSoundBuffer, value), samples.Out()));
    // Copies the frames in use only. What lies behind them is cleared later, when the length grows
    // over it.
    K_TRY(KBufferCopy(hSoundBuffer->samples, 0, samples, 0, SizeOf(*hSoundBuffer, hSoundBuffer->length)));
  }
  // The old buffer is let go only after the copy succeeded. A pointer from
  // KSoundBufferGetSamplesPtr stays with the old buffer, which lives on only while someone else
  // holds it.
  hSoundBuffer->samples = samples;
  return 0;
}

KResult KSoundBufferGetSamplesSize(HKSoundBuffer hSoundBuffer, KSizeType* pValue) {
  K_NOT_NULL(hSoundBuffer);
  // The size of the whole buffer, spare room included: a sound created with 1 frame reports the
  // bytes of 1024.
  return KBufferGetSize(hSoundBuffer->samples, pValue);
}

// The pointer has to be fetched again after any call that can change the capacity, such as an
// append or a greater length.
KResult KSoundBufferGetSamplesPtr(HKSoundBuffer hSoundBuffer, void** pValue) {
  K_NOT_NULL(hSoundBuffer);
  return KBufferGetPtr(hSoundBuffer->samples, pValue);
}
