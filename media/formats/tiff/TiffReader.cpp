#include "media/formats/tiff/TiffReader.h"

#include <cstring>

#include "core/object/KType.h"
#include "media/formats/tiff/TiffDirectory.h"
#include "media/formats/tiff/TiffLayout.h"
#include "media/formats/tiff/TiffPixelFormat.h"
#include "media/formats/tiff/TiffPixels.h"
#include "media/image/KPixelRange.h"

K_OBJECT_TYPE(TiffReader, KImageReader, .upperName = u"TIFF_Reader")

KResult TiffReader::CanReadMoreFrames(KBoolean* pValue) {
  *pValue = true;
  return 0;
}

KResult TiffReader::Open(KUInt32) {
  K_TRY(KBinaryReaderCreateEx(stream, KByteOrder::LittleEndian, KEncoding::Ascii, reader.Out()));
  KUInt8 order[2];
  K_TRY(KBinaryReaderReadBytes(reader, order, sizeof order, true, nullptr));
  if (order[0] != order[1] || (order[0] != 'I' && order[0] != 'M'))
    return KErrorReportW(keFormat, u"Invalid file header");
  if (order[0] == 'M') reader->byteOrder = KByteOrder::BigEndian;
  KUInt16 magic;
  K_TRY(KBinaryReaderReadUInt16(reader, &magic));
  if (magic != 42) return KErrorReportW(keFormat, u"Invalid magic");
  return KBinaryReaderReadUInt32(reader, &nextDirectory);
}

KResult TiffReader::SetPosition(KUInt32 offset) {
  if (startPosition > std::numeric_limits<KInt64>::max() - offset) return KErrorReportW(keOverflow);
  return KBinaryReaderSetPosition(reader, startPosition + offset);
}

// ---- What the tags say of all pixels ----

static KResult SetRange(const TiffTags& tags, HKImage hImage) {
  const HKArray hMinValue = tags.sMinSampleValue, hMaxValue = tags.sMaxSampleValue;
  const bool isWhiteZero = tags.photometricInterpretation == TiffPhotometricInterpretation::WhiteIsZero;
  if (KSampleFormatIsIndexed(hImage->pixelFormat)) return 0;  // the tags speak of the indexes
  if (!hMinValue && !hMaxValue && !isWhiteZero) return 0;
  if (hMinValue && hMaxValue && hMinValue->valueType != hMaxValue->valueType)
    return KErrorReportW(keFormat, u"TIFF SMinSampleValue and SMaxSampleValue type do not match");
  HKType hType;
  K_TRY(KSampleFormatGetChannelType(hImage->pixelFormat, &hType));
  for (const HKArray hValue : {hMinValue, hMaxValue})
    if (hValue && hValue->valueType != hType)
      return KErrorReportW(keFormat,
                           u"TIFF SMinSampleValue or SMaxSampleValue type do not match sample format");
  K_TRY(KPixelFormatConvertMinValue(hImage->minValue.Out(), false, false, hMinValue, false, false,
                                    hImage->pixelFormat));
  K_TRY(KPixelFormatConvertMaxValue(hImage->maxValue.Out(), false, false, hMaxValue, false, false,
                                    hImage->pixelFormat));
  if (isWhiteZero) std::swap(hImage->minValue, hImage->maxValue);
  return 0;
}

static void SetResolution(const TiffTags& tags, HKImage hImage) {
  const auto pixelsPerInch = [&](const KURational& value) {
    constexpr KDouble factors[] = {0, 1, 1, 2.54};
    if (tags.resolutionUnit < 1 || tags.resolutionUnit > 3 || value.denominator == 0) return KSingle(0);
    return KSingle(KDouble(value.numerator) / value.denominator * factors[tags.resolutionUnit]);
  };
  hImage->horzResolution = pixelsPerInch(tags.xResolution);
  hImage->vertResolution = pixelsPerInch(tags.yResolution);
  hImage->resolutionIsAspectRatio = tags.resolutionUnit == 1;
}

// The file has all red values first, then all green ones.
static KResult SetPalette(const TiffTags& tags, HKImage hImage) {
  if (!KSampleFormatIsIndexed(hImage->pixelFormat)) return 0;
  const KSizeType size = tags.colorMap->valuesSize, count = KSizeType(tags.colorMap->valuesLength) / 3,
                  valueSize = size / count / 3;
  KRef<KBuffer> palette;
  K_TRY(KBufferCreate(size, palette.Out()));
  const auto* const pValues = static_cast<const KUInt8*>(tags.colorMap->values);
  KUInt8* pEntry = KBufferBytes(palette).data();
  for (KSizeType i = 0; i < count; i++)
    for (KSizeType channel = 0; channel < 3; channel++, pEntry += valueSize)
      std::memcpy(pEntry, pValues + (channel * count + i) * valueSize, valueSize);
  return KImageSetPalette(hImage, palette, KInt32(count));
}

// ---- Pages ----

KResult TiffReader::ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  const auto hTiffInfo = static_cast<HTiffInfo>(hInfo);
  if (!endings.insert(nextDirectory).second) return 0;
  endings.insert(0);
  K_TRY(SetPosition(std::exchange(nextDirectory, 0)));
  K_TRY(TiffReadDirectory(this, flags, phImage != nullptr, hTiffInfo));
  K_TRY(KBinaryReaderReadUInt32(reader, &nextDirectory));
  *pRead = true;
  if (!phImage) return 0;

  KPixelFormat pixelFormat;
  KRef<KImage> image;
  K_TRY(TiffCompleteLayout(hTiffInfo));
  K_TRY(TiffPixelFormatFromInfo(hTiffInfo, flags, &pixelFormat));
  K_TRY(TiffCheckLength(this, *hTiffInfo, pixelFormat));
  K_TRY(KImageCreateUnwritten(pixelFormat, hInfo->width, hInfo->height, 0, image.Out()));
  K_TRY(SetRange(hTiffInfo->tags, image));
  SetResolution(hTiffInfo->tags, image);
  K_TRY(SetPalette(hTiffInfo->tags, image));
  K_TRY(TiffReadPixels(this, *hTiffInfo, image));
  *phImage = image.Detach();
  return 0;
}
