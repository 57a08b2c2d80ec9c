#include "media/image/KPixelFormat.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KPixelType)
K_TYPE_GETTER(
    KPixelFormat, .kind = ktkBasic, .baseTypeOf = KSampleFormatTypeOf, .moduleOf = K_MODULE,
    .value = &KValueOperationsOf<KPixelFormat>, .abilities = ktaEquatable | ktaComparable,
    .toString = [](const void* pValue, HKString hFormat, HKString* phString) {
      return KPixelFormatToString(*static_cast<const KPixelFormat*>(pValue), hFormat, phString);
    })

static KInt32 GetColorChannelCount(KSampleFormat format) {
  return KSampleFormatGetChannelCount(format) - (KSampleFormatGetExtraChannel(format) != KExtraChannel::None);
}

bool KPixelFormatIsValid(KPixelFormat pixelFormat) {
  if (!KSampleFormatIsValid(pixelFormat)) return false;
  const bool isIndexed = KSampleFormatIsIndexed(pixelFormat);
  switch (KPixelFormatGetPixelType(pixelFormat)) {
    case KPixelType::Undefined:
      return !isIndexed && KSampleFormatGetExtraChannel(pixelFormat) == KExtraChannel::None;
    case KPixelType::Grayscale:
      return !isIndexed && GetColorChannelCount(pixelFormat) == 1;
    case KPixelType::Rgb:
      return GetColorChannelCount(pixelFormat) == 3;
  }
  return false;
}

KResult KPixelFormatCreate(KPixelType pixelType, KExtraChannel extraChannel, KInt32 channelCount,
                           KChannelFormat channelFormat, KInt32 bitsPerChannel, KInt32 bitsPerIndex,
                           KBoolean separated, KPixelFormat* pValue) {
  K_VALID_ENUM(pixelType);
  K_TRY(KSampleFormatCreate(KInt32(pixelType), extraChannel, channelCount, channelFormat, bitsPerChannel,
                            bitsPerIndex, separated, pValue));
  if (bitsPerIndex && pixelType != KPixelType::Rgb)
    return KErrorReportW(keArgument, u"The specified pixelType can not be indexed");
  if (pixelType == KPixelType::Undefined && extraChannel != KExtraChannel::None)
    return KErrorReportW(keArgument, u"Undefined pixelType can not have extraChannel");
  if (pixelType == KPixelType::Grayscale && GetColorChannelCount(*pValue) != 1)
    return KErrorReportW(keArgument, u"Grayscale pixelType with non-extra channelCount different from one");
  if (pixelType == KPixelType::Rgb && GetColorChannelCount(*pValue) != 3)
    return KErrorReportW(keArgument, u"Rgb pixelType with non-extra channelCount different from three");
  return 0;
}

KResult KPixelFormatGetUnindexedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  return KSampleFormatGetUnindexedFormat(pixelFormat, pValue);
}

KResult KPixelFormatGetUnseparatedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  return KSampleFormatGetUnseparatedFormat(pixelFormat, pValue);
}

KResult KPixelFormatGetSeparatedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  return KSampleFormatGetSeparatedFormat(pixelFormat, pValue);
}

KResult KPixelFormatGetRowSize(KPixelFormat pixelFormat, KUInt32 width, KUInt32 alignment,
                               KSizeType* pValue) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  return KSampleFormatGetRowSize(pixelFormat, width, alignment, pValue);
}

KResult KPixelFormatGetPaletteSize(KPixelFormat pixelFormat, KInt32 length, KSizeType* pValue) {
  K_VALID(KPixelFormatIsValid(pixelFormat), pixelFormat);
  return KSampleFormatGetPaletteSize(pixelFormat, length, pValue);
}

KResult KPixelFormatToString(KPixelFormat pixelFormat, const KText&, HKString* phString) {
  const KPixelType pixelType = KPixelFormatGetPixelType(pixelFormat);
  return KSampleFormatToString(pixelFormat,
                               !KPixelFormatIsValid(pixelFormat)    ? nullptr
                               : pixelType == KPixelType::Grayscale ? u"Grayscale"
                               : pixelType == KPixelType::Rgb       ? u"Rgb"
                                                                    : u"Undefined",
                               phString);
}
