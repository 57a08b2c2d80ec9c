#include "media/image/KPixelRange.h"

#include "core/object/KError.h"
#include "media/image/KPixelLayout.h"

namespace {

KResult CreateOwn(KPixelFormat pixelFormat, bool isMax, HKArray* phValue) {
  const KPixelLayout layout(pixelFormat, false, false);
  return KChannelRangesToArray(pixelFormat, layout.ranges, isMax, phValue);
}

// The texts are those of the least values; the greatest ones' differ by a word.
KResult Refuse(bool isMax, KInt32 code, std::u16string message, std::u16string param) {
  if (isMax)
    for (std::u16string* text : {&message, &param}) text->replace(text->find(u"Min"), 3, u"Max");
  return KErrorReportN(code, message, param);
}

KResult Convert(bool isMax, HKArray* phDstValue, const KPixelLayout& dst, HKArray hSrcValue,
                const KPixelLayout& src) {
  if (!phDstValue) return Refuse(isMax, keArgumentNull, u"phDstMinValue is NULL", u"phDstMinValue");
  const KPixelFormat pixelFormat = dst.pixelFormat;
  if (!hSrcValue) return CreateOwn(pixelFormat, isMax, phDstValue);

  HKType hType;
  K_TRY(KSampleFormatGetChannelType(pixelFormat, &hType));
  const KInt32 channelCount = KSampleFormatGetChannelCount(pixelFormat),
               size = KSampleFormatGetBytesPerChannel(pixelFormat);
  if (hSrcValue->valuesLength != channelCount)
    return Refuse(isMax, keArgument, u"hSrcMinValue length is not equal to pixelFormat channel count",
                  u"hSrcMinValue");
  KUInt8 srcValues[K_MAX_CHANNEL_COUNT * sizeof(KUInt64)], dstValues[sizeof srcValues];
  const KSizeType valuesSize = KSizeType(channelCount * size);
  K_TRY(
      KValueToTypeOfArray(hSrcValue, hType, KAttributes::None, nullptr, srcValues, valuesSize, channelCount));
  if (const KInt32 bits = KSampleFormatGetBitsPerChannel(pixelFormat); bits < 8 && srcValues[0] >> bits)
    return Refuse(isMax, keArgumentOutOfRange, u"hSrcMinValue is out of range", u"hSrcMinValue");
  for (KInt32 i = 0; i < channelCount; i++)
    std::copy_n(srcValues + src.places[i] * size, size, dstValues + dst.places[i] * size);
  return KValueCreateArray(hType, dstValues, valuesSize, channelCount, KAttributes::None, phDstValue);
}

KResult IsOwn(bool isMax, HKArray hValue, KPixelFormat pixelFormat, KBoolean* pResult) {
  KRef<KArray> own;
  K_TRY(CreateOwn(pixelFormat, isMax, own.Out()));
  return KObjectEquals(hValue, own, pResult);
}

}  // namespace

KResult KPixelFormatConvertMinValue(HKArray* phDstMinValue, KBoolean dstReverse, KBoolean dstAlphaFirst,
                                    HKArray hSrcMinValue, KBoolean srcReverse, KBoolean srcAlphaFirst,
                                    KPixelFormat pixelFormat) {
  return Convert(false, phDstMinValue, {pixelFormat, dstReverse, dstAlphaFirst}, hSrcMinValue,
                 {pixelFormat, srcReverse, srcAlphaFirst});
}

KResult KPixelFormatConvertMaxValue(HKArray* phDstMaxValue, KBoolean dstReverse, KBoolean dstAlphaFirst,
                                    HKArray hSrcMaxValue, KBoolean srcReverse, KBoolean srcAlphaFirst,
                                    KPixelFormat pixelFormat) {
  return Convert(true, phDstMaxValue, {pixelFormat, dstReverse, dstAlphaFirst}, hSrcMaxValue,
                 {pixelFormat, srcReverse, srcAlphaFirst});
}

KResult KPixelFormatIsDefaultMinValue(HKArray hMinValue, KPixelFormat pixelFormat, KBoolean* pResult) {
  K_NOT_NULL(hMinValue);
  K_NOT_NULL(pResult);
  return IsOwn(false, hMinValue, pixelFormat, pResult);
}

KResult KPixelFormatIsDefaultMaxValue(HKArray hMaxValue, KPixelFormat pixelFormat, KBoolean* pResult) {
  K_NOT_NULL(hMaxValue);
  K_NOT_NULL(pResult);
  return IsOwn(true, hMaxValue, pixelFormat, pResult);
}
