#include "media/formats/jpeg/JpegWriter.h"

#include "core/base/KStringOperations.h"
#include "core/object/KType.h"
#include "media/formats/KResolution.h"
#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg/JpegLosslessEncoder.h"
#include "media/formats/jpeg/JpegStream.h"
#include "media/image/KImageRows.h"

K_OBJECT_TYPE(JpegWriter, KImageWriter)

KResult JpegWriter::Begin(KUInt32) { return 0; }

KResult JpegWriter::PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 frameFlags) {
  K_NOT_NULL(hInfo);
  KPixelFormat pixelFormat;
  K_TRY(static_cast<HJpegInfo>(hInfo)->GetPixelFormat(frameFlags, &pixelFormat));
  return JpegCheckImage(hImage);
}

static void SetResolution(jpeg_compress_struct& jpeg, const KImage& image) {
  const KUInt32 x = KRoundResolution(image.horzResolution, 0xFFFF),
                y = KRoundResolution(image.vertResolution, 0xFFFF);
  if (x == 0 || y == 0) return;
  jpeg.density_unit = image.resolutionIsAspectRatio ? 0 : 1;
  jpeg.X_density = KUInt16(x);
  jpeg.Y_density = KUInt16(y);
}

static KResult WriteHeader(JpegOutput& file, const KImage& image, bool isGray, KInt32 quality) {
  K_TRY(file.Open());
  return file.Run([&] {
    jpeg_compress_struct& jpeg = file.jpeg;
    jpeg.image_width = image.width;
    jpeg.image_height = image.height;
    jpeg.input_components = isGray ? 1 : 3;
    jpeg.in_color_space = isGray ? JCS_GRAYSCALE : JCS_RGB;
    jpeg_set_defaults(&jpeg);
    SetResolution(jpeg, image);
    jpeg_set_quality(&jpeg, quality, true);
    jpeg_start_compress(&jpeg, true);
  });
}

// A caller who gives no info says by the file's name what he wants.
static KResult IsLossless(const JpegWriter& writer, const JpegInfo& info, KBoolean* pValue) {
  *pValue = info.isLossless;
  return writer.isInfoGiven || !writer.fileName ? KResult(0)
                                                : KStringEndsWith(writer.fileName, u".jpl", true, pValue);
}

KResult JpegWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 frameFlags) {
  K_NOT_NULL(hInfo);
  const auto hJpegInfo = static_cast<HJpegInfo>(hInfo);
  KBoolean isLossless;
  K_TRY(IsLossless(*this, *hJpegInfo, &isLossless));
  if (isLossless) return JpegWriteLossless(stream, hImage);
  KPixelFormat pixelFormat;
  K_TRY(hJpegInfo->GetPixelFormat(frameFlags, &pixelFormat));
  KImageRows rows;
  K_TRY(rows.Init(hImage, pixelFormat));
  K_TRY(rows.Start());
  JpegOutput file(stream);
  K_TRY(WriteHeader(file, *hImage, pixelFormat == kpfGrayscale8U, hJpegInfo->quality));
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow;
    K_TRY(rows.Next(&pRow));
    K_TRY(file.Run([&] {
      JSAMPROW row = const_cast<KUInt8*>(pRow);
      jpeg_write_scanlines(&file.jpeg, &row, 1);
    }));
  }
  return file.Run([&] { jpeg_finish_compress(&file.jpeg); });
}
