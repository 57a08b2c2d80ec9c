#include "media/formats/jpeg/JpegReader.h"

#include "core/object/KType.h"
#include "media/formats/KExif.h"
#include "media/formats/KPixelDescription.h"
#include "media/formats/KPixelLength.h"
#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg/JpegLosslessDecoder.h"

K_OBJECT_TYPE(JpegReader, KImageReader)

namespace {

void FillInfo(const jpeg_decompress_struct& jpeg, HJpegInfo hInfo) {
  hInfo->width = jpeg.image_width;
  hInfo->height = jpeg.image_height;
  hInfo->colorSpace = JpegColorSpace(jpeg.jpeg_color_space);
  hInfo->numberOfComponents = jpeg.num_components;
  hInfo->xDensity = jpeg.X_density;
  hInfo->yDensity = jpeg.Y_density;
  hInfo->densityUnit = JpegDensityUnit(jpeg.density_unit);
}

KExif ReadExif(const jpeg_decompress_struct& jpeg) {  // other blocks may use the same marker
  for (jpeg_saved_marker_ptr pMarker = jpeg.marker_list; pMarker; pMarker = pMarker->next)
    if (std::string_view(reinterpret_cast<char*>(pMarker->data), pMarker->data_length)
            .starts_with(kExifPrefix))
      return KExifRead({pMarker->data, pMarker->data_length});
  return {};
}

void SetResolution(const JpegInfo& info, const KExif& exif, KPixelDescription* pDescription) {
  const bool isNone = info.densityUnit == JpegDensityUnit::None;
  if (isNone && info.xDensity == 1 && info.yDensity == 1 && exif.horzResolution > 0 &&
      exif.vertResolution > 0) {
    pDescription->horzResolution = exif.horzResolution;
    pDescription->vertResolution = exif.vertResolution;
  } else if (KEnumIsValid(info.densityUnit)) {
    const KSingle unitsPerInch = info.densityUnit == JpegDensityUnit::PPCM ? 2.54f : 1;
    pDescription->horzResolution = info.xDensity * unitsPerInch;
    pDescription->vertResolution = info.yDensity * unitsPerInch;
    pDescription->resolutionIsAspectRatio = isNone;
  }
}

// No memory for pixels that the stream can't have. A lossless one takes a bit at least, 64 lossy ones as
// well; only arithmetic coding knows no such limit, and makes a blank page tiny.
KResult CheckLength(HKStream hStream, const JpegInput& file, bool isLossless, KUInt64 pixelBytes) {
  if (isLossless) return KCheckPixelLength(hStream, pixelBytes, 8);
  constexpr KUInt64 alwaysAllowed = 1 << 26, maxCompression = 1024;
  const KUInt64 allowed = std::max(alwaysAllowed, file.jpeg.src->bytes_in_buffer * maxCompression);
  return pixelBytes > allowed ? KCheckPixelLength(hStream, pixelBytes - allowed, maxCompression) : KResult(0);
}

J_COLOR_SPACE OutputOf(KPixelType pixelType, J_COLOR_SPACE stored) {
  if (pixelType == KPixelType::Undefined) return JCS_UNKNOWN;
  if (pixelType == KPixelType::Grayscale) return JCS_GRAYSCALE;
  return stored == JCS_CMYK || stored == JCS_YCCK ? JCS_CMYK : JCS_RGB;
}

void MultiplyByBlack(const KUInt8* pCmyk, KUInt32 width, KUInt8* pRgb) {  // all of them are stored inverted
  for (KUInt32 x = 0; x < width; x++, pCmyk += 4, pRgb += 3)
    for (int i = 0; i < 3; i++) pRgb[i] = KUInt8(pCmyk[i] * pCmyk[3] / 255);
}

KResult ReadPixels(JpegInput& file, HKImage hImage) {
  K_TRY(file.Run([&file, hImage] {
    jpeg_decompress_struct& jpeg = file.jpeg;
    jpeg.out_color_space = OutputOf(KPixelFormatGetPixelType(hImage->pixelFormat), jpeg.jpeg_color_space);
    jpeg_start_decompress(&jpeg);
    const bool isCmyk = jpeg.out_color_space == JCS_CMYK;
    JSAMPROW cmyk = nullptr;
    if (isCmyk) cmyk = *jpeg.mem->alloc_sarray(j_common_ptr(&jpeg), JPOOL_IMAGE, 4 * hImage->width, 1);
    for (KUInt32 y = 0; y < hImage->height; y++) {
      JSAMPROW row = hImage->Row(y);
      jpeg_read_scanlines(&jpeg, isCmyk ? &cmyk : &row, 1);
      if (isCmyk) MultiplyByBlack(cmyk, hImage->width, row);
    }
    jpeg_finish_decompress(&jpeg);
  }));
  return file.Finish();
}

}  // namespace

KResult JpegReader::ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  const auto hJpegInfo = static_cast<HJpegInfo>(hInfo);
  JpegInput file(stream);
  bool isLossless;
  K_TRY(file.ReadHeader(&isLossless));
  FillInfo(file.jpeg, hJpegInfo);
  JpegLosslessDecoder lossless;
  if (isLossless) {
    K_TRY(lossless.Open(stream, file.jpeg));
    K_TRY(lossless.ReadFrame(hJpegInfo));
  }
  const KExif exif = ReadExif(file.jpeg);
  hInfo->transform = exif.transform;
  KPixelDescription description = {.compression = KImageCompressionAlgorithm::Jpeg};
  SetResolution(*hJpegInfo, exif, &description);
  K_TRY(hJpegInfo->GetPixelFormat(flags, &description.pixelFormat));
  *pRead = true;
  if (!phImage) return description.AddTo(hInfo);

  const KUInt64 pixelSize = KSampleFormatGetBytesPerPixel(description.pixelFormat);
  K_TRY(CheckLength(stream, file, isLossless, pixelSize * hInfo->width * hInfo->height));
  KRef<KImage> image;
  K_TRY(KImageCreateUnwritten(description.pixelFormat, hInfo->width, hInfo->height, 0, image.Out()));
  description.SetResolution(image);
  K_TRY(isLossless ? lossless.ReadPixels(image) : ReadPixels(file, image));
  *phImage = image.Detach();
  return 0;
}
