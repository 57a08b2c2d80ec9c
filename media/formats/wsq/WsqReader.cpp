#include "media/formats/wsq/WsqReader.h"

#include <algorithm>

#include "core/base/KFloatText.h"
#include "core/base/KIntegerText.h"
#include "core/base/KStringOperations.h"
#include "core/base/KVectorised.h"
#include "core/object/KType.h"
#include "media/formats/KPixelDescription.h"
#include "media/formats/KPixelLength.h"
#include "media/formats/wsq/WsqCoding.h"
#include "media/formats/wsq/WsqQuantizer.h"

K_OBJECT_TYPE(WsqReader, KImageReader, .upperName = u"WSQ_Reader")

namespace {

KResult ReadHeader(HKBinaryReader hReader, HWsqInfo hInfo, bool hasFrame) {
  KUInt8 marker;
  K_TRY(WsqReadMarker(hReader, &marker));
  if (marker != wmStartOfImage) return KErrorReportW(keFormat, u"WSQ SOI marker not found");
  hInfo->restartInterval = 0;
  K_TRY(WsqReadMarker(hReader, &marker));
  K_TRY(WsqReadTables(hReader, hInfo, &marker));
  if (!hasFrame)
    return marker == wmEndOfImage ? KResult(0) : KErrorReportW(keFormat, u"WSQ EOI marker not found");
  if (marker != wmStartOfFrame) return KErrorReportW(keFormat, u"WSQ SOF marker not found");
  return WsqReadFrame(hReader, hInfo);
}

// The comment has the resolution in whole pixels per inch. Without a comment nothing is known.
KResult Describe(const WsqInfo& info, KPixelDescription* pDescription) {
  constexpr KInt32 usualResolution = 500;
  *pDescription = {kpfGrayscale8U, KImageCompressionAlgorithm::Wsq20};
  if (!(info.definedFields & kwsqNistCom)) return 0;
  KRef<KString> text;
  KInt32 resolution;
  KBoolean isNumber;
  K_TRY(NistComGetValueN(info.nistCom, u"PPI", text.Out()));
  K_TRY(KInt32TryParseN(text, nullptr, &resolution, &isNumber));
  if (!isNumber || resolution <= 0) resolution = usualResolution;
  pDescription->horzResolution = pDescription->vertResolution = KSingle(resolution);
  return 0;
}

KResult ReadBitRate(const WsqInfo& info, KSingle* pValue) {
  KRef<KString> text, withPoint;
  KBoolean isNumber;
  K_TRY(NistComGetValueN(info.nistCom, u"WSQ_BITRATE", text.Out()));
  K_TRY(KStringReplaceChar(text, ',', '.', withPoint.Out()));
  K_TRY(KSingleTryParseN(withPoint, nullptr, pValue, &isNumber));
  if (!isNumber || !(*pValue > 0 && *pValue <= 8)) *pValue = wsqUsualBitRate;
  return 0;
}

KResult CountPixels(HKStream hStream, const WsqInfo& info, KInt32* pCount) {
  K_TRY(WsqCheckInfo(info));
  if (info.width == 0 || info.height == 0) return KErrorReportW(keFormat);
  K_TRY(WsqCountPixels(info.width, info.height, pCount));
  return KCheckBlankLength(hStream, *pCount);
}

KResult ReadValues(HKBinaryReader hReader, HWsqInfo hInfo, KUInt32 flags, std::span<KInt16> values) {
  const KResult result = WsqReadValues(hReader, hInfo, values);
  if (result < 0 && !(result == keEndOfStream && flags & kwsqAllowTruncated)) return result;
  if (result < 0) KErrorSuppressed(result);
  if (!(hInfo->definedFields & kwsqQuantization))
    return KErrorReportW(keFormat, u"WSQ quantization table parameters are not defined");
  if (!(hInfo->definedFields & kwsqLowFilter))
    return KErrorReportW(keFormat, u"WSQ transform table parameters are not defined");
  return 0;
}

K_VECTORISED void MakePixels(const KDouble* __restrict pLevels, KDouble scale, KDouble shift,
                             KUInt8* __restrict pPixels, KUInt32 count) {
  for (KUInt32 i = 0; i < count; i++)
    pPixels[i] = KUInt8(std::min(std::max(0., pLevels[i] * scale + shift + 0.5), 255.));  // NaN is 0
}

KResult ReadImage(HKBinaryReader hReader, HWsqInfo hInfo, KUInt32 flags, HKImage* phImage) {
  KInt32 pixelCount;
  KRef<KBuffer> plane;
  KListOf<KInt16> values;
  K_TRY(CountPixels(hReader->stream, *hInfo, &pixelCount));
  K_TRY(KBufferCreate(pixelCount * sizeof(KDouble), plane.Out()));
  K_TRY(values.SetCount(pixelCount));
  K_TRY(ReadValues(hReader, hInfo, flags, values.Span()));

  auto* pLevels = static_cast<KDouble*>(plane->ptr);
  const WsqSubbands subbands(KInt32(hInfo->width), KInt32(hInfo->height));
  WsqDequantize(subbands, hInfo->tables.quantization, values.begin(), pLevels);
  WsqSynthesize(subbands, hInfo->tables.filters, pLevels);
  KRef<KImage> image;
  K_TRY(KImageCreateUnwritten(kpfGrayscale8U, hInfo->width, hInfo->height, 0, image.Out()));
  for (KUInt32 y = 0; y < image->height; y++, pLevels += image->width)
    MakePixels(pLevels, hInfo->rScale, hInfo->mShift, image->Row(y), image->width);

  KPixelDescription description;
  K_TRY(Describe(*hInfo, &description));
  description.SetResolution(image);
  K_TRY(ReadBitRate(*hInfo, &hInfo->bitRate));
  hInfo->hasNistCom = (hInfo->definedFields & kwsqNistCom) != 0;
  if (flags & kwsqKeepBinIndex) {
    hInfo->subbands = subbands.areas;
    hInfo->binIndex = std::move(values);
  }
  *phImage = image.Detach();
  return 0;
}

}  // namespace

KResult WsqReader::Open(KUInt32) { return KBinaryReaderCreate(stream, KByteOrder::BigEndian, reader.Out()); }

KResult WsqReader::ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  const auto hWsqInfo = static_cast<HWsqInfo>(hInfo);
  K_TRY(ReadHeader(reader, hWsqInfo, phImage || !(flags & kwsqTablesOnly)));
  *pRead = true;
  if (phImage) return ReadImage(reader, hWsqInfo, flags, phImage);
  KPixelDescription description;
  K_TRY(Describe(*hWsqInfo, &description));
  return description.AddTo(hInfo);
}
