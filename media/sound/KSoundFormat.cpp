/*
 * Checks, builds and names sound formats, works out the bytes that a run of frames takes, and
 * makes the arrays of lowest and highest channel values. The validity check ties the sound type to
 * the channel count, and both the size and the name depend on it. The two makers of arrays share
 * one helper, which takes either the caller's values, turned into the channels' type, or the
 * format's own. Nothing is kept between calls.
 */
#include "media/sound/KSoundFormat.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KSoundType)
K_TYPE_GETTER(
    KSoundFormat, .kind = ktkBasic, .baseTypeOf = KSampleFormatTypeOf, .moduleOf = K_MODULE,
    .value = &KValueOperationsOf<KSoundFormat>, .abilities = ktaEquatable | ktaComparable,
    .toString = [](const void* pValue, HKString hFormat, HKString* phString) {
      return KSoundFormatToString(*static_cast<const KSoundFormat*>(pValue), hFormat, phString);
    })

static KInt32 ChannelCountOf(KSoundType soundType) { return KInt32(soundType); }  // 0: any

// Mono must have one channel and stereo two, while an Undefined sound type passes with whatever
// channel count the sample format allows. Code that needs one or two channels must test the sound
// type as well.
bool KSoundFormatIsValid(KSoundFormat soundFormat) {
  const KSoundType soundType = KSoundFormatGetSoundType(soundFormat);
  return KEnumIsValid(soundType) && KSampleFormatIsValid(soundFormat) &&
         KSampleFormatGetExtraChannel(soundFormat) == KExtraChannel::None &&
         KSampleFormatGetBitsPerChannel(soundFormat) >= 8 && !KSampleFormatIsIndexed(soundFormat) &&
         !KSampleFormatIsSeparated(soundFormat) &&
         (soundType == KSoundType::Undefined ||
          KSampleFormatGetChannelCount(soundFormat) == ChannelCountOf(soundType));
}

KResult KSoundFormatCreate(KSoundType soundType, KInt32 channelCount, KChannelFormat channelFormat,
                           KInt32 bitsPerChannel, KSoundFormat* pValue) {
  K_VALID_ENUM(soundType);
  KSoundFormat soundFormat;
  // A null pValue goes on as null, and the assignment at the end relies on this call to refuse it.
  K_TRY(KSampleFormatCreate(KInt32(soundType), KExtraChannel::None, channelCount, channelFormat,
                            bitsPerChannel, 0, false, pValue ? &soundFormat : nullptr));
  if (bitsPerChannel < 8)
    return KErrorReportW(keNotSupported, u"Less than 8 bitsPerChannnel is not supported");
  // Such a format can be valid but isn't made here, so past this line the type is Mono or Stereo
  // and the message below has just two cases.
  if (soundType == KSoundType::Undefined) return KErrorReportW(keNotImplemented);
  if (channelCount != ChannelCountOf(soundType))
    return KErrorReportW(keArgument, soundType == KSoundType::Stereo
                                         ? u"Stereo soundType with channelCount different from two"
                                         : u"Mono soundType with channelCount different from one");
  *pValue = soundFormat;
  return 0;
}

KResult KSoundFormatGetSamplesSize(KSoundFormat soundFormat, KInt32 length, KSizeType* pValue) {
  K_VALID(KSoundFormatIsValid(soundFormat), soundFormat);
  K_NOT_NEGATIVE(length);
  K_NOT_NULL(pValue);
  // Multiplied as KSizeType, since the product can pass the range of KInt32: 600,000,000 frames of
  // 4 bytes are 2,400,000,000 bytes, still within K_UINT_MAX, while 1,100,000,000 frames give
  // 4,400,000,000 and so keOverflow.
  const KSizeType size = KSizeType(length) * KSizeType(KSoundFormatGetFrameSize(soundFormat));
  if (size > K_UINT_MAX) return KErrorReportW(keOverflow);
  *pValue = size;
  return 0;
}

KResult KSoundFormatToString(KSoundFormat soundFormat, const KText&, HKString* phValue) {
  const KSoundType soundType = KSoundFormatGetSoundType(soundFormat);
  return KSampleFormatToString(soundFormat,
                               !KSoundFormatIsValid(soundFormat) ? nullptr
                               : soundType == KSoundType::Mono   ? u"Mono"
                               : soundType == KSoundType::Stereo ? u"Stereo"
                                                                 : u"Undefined",
                               phValue);
}

static bool IsForEachChannel(HKArray hValue, KSoundFormat soundFormat) {
  return !hValue || hValue->valuesLength == KSampleFormatGetChannelCount(soundFormat);
}

// The caller must have checked a given array with IsForEachChannel, because channelCount values
// are taken from it. Without an array, the format's own range is repeated for each channel and
// isMax picks the end.
static KResult CreateEnd(KSoundFormat soundFormat, bool isMax, HKArray hSrcValue, HKArray* phValue) {
  const KInt32 channelCount = KSampleFormatGetChannelCount(soundFormat);
  if (!hSrcValue) {
    KChannelRange ranges[K_MAX_CHANNEL_COUNT];
    std::fill_n(ranges, channelCount, KChannelRangeOf(soundFormat, -1));
    return KChannelRangesToArray(soundFormat, ranges, isMax, phValue);
  }
  HKType hType;
  K_TRY(KSampleFormatGetChannelType(soundFormat, &hType));
  KUInt8 values[K_MAX_CHANNEL_COUNT * sizeof(KUInt64)];
  const KSizeType size = KSizeType(KSoundFormatGetFrameSize(soundFormat));
  K_TRY(KValueToTypeOfArray(hSrcValue, hType, KAttributes::None, nullptr, values, size, channelCount));
  return KValueCreateArray(hType, values, size, channelCount, KAttributes::None, phValue);
}

KResult KSoundFormatCreateMinValue(HKArray* phDstMinValue, HKArray hSrcMinValue, KSoundFormat soundFormat) {
  K_NOT_NULL(phDstMinValue);
  // One value isn't spread over the channels: stereo needs two, or null for the format's own.
  K_ARGUMENT(IsForEachChannel(hSrcMinValue, soundFormat), hSrcMinValue, keArgument,
             "length is not equal to soundFormat channel count");
  return CreateEnd(soundFormat, false, hSrcMinValue, phDstMinValue);
}

KResult KSoundFormatCreateMaxValue(HKArray* phDstMaxValue, HKArray hSrcMaxValue, KSoundFormat soundFormat) {
  K_NOT_NULL(phDstMaxValue);
  K_ARGUMENT(IsForEachChannel(hSrcMaxValue, soundFormat), hSrcMaxValue, keArgument,
             "length is not equal to soundFormat channel count");
  return CreateEnd(soundFormat, true, hSrcMaxValue, phDstMaxValue);
}
