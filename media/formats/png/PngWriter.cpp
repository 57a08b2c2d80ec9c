#include "media/formats/png/PngWriter.h"

#include "core/object/KType.h"
#include "media/formats/KResolution.h"
#include "media/formats/png/PngInfo.h"
#include "media/formats/png/PngStream.h"
#include "media/image/KImageRows.h"

K_OBJECT_TYPE(PngWriter, KImageWriter)

KResult PngWriter::Begin(KUInt32) { return 0; }
KResult PngWriter::PrepareFrame(HKImage hImage, HKImageInfo, KUInt32) { return PngCheckImage(hImage); }

static void SetResolution(PngStream& file, const KImage& image) {
  if (!(image.horzResolution > 0 && image.vertResolution > 0)) return;
  if (image.resolutionIsAspectRatio)
    png_set_pHYs(file.png, file.info, KRoundResolution(image.horzResolution),
                 KRoundResolution(image.vertResolution), PNG_RESOLUTION_UNKNOWN);
  else
    png_set_pHYs(file.png, file.info, KPixelsPerMeter(image.horzResolution),
                 KPixelsPerMeter(image.vertResolution), PNG_RESOLUTION_METER);
}

static KResult WriteHeader(PngStream& file, const KImage& image, const PngInfo& info,
                           const KImageRows& rows) {
  return file.Run([&] {
    png_set_user_limits(file.png, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    png_set_IHDR(file.png, file.info, image.width, image.height, info.bitDepth, int(info.colorType),
                 int(info.interlaceMethod), PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
    if (rows.palette)
      png_set_PLTE(file.png, file.info, static_cast<png_const_colorp>(rows.palette->ptr), rows.paletteLength);
    png_set_compression_level(file.png, info.compressionLevel);
    SetResolution(file, image);
    png_write_info(file.png, file.info);
    if (info.bitDepth > 8) png_set_swap(file.png);
  });
}

KResult PngWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_NOT_NULL(hInfo);
  const auto hPngInfo = static_cast<HPngInfo>(hInfo);
  KPixelFormat pixelFormat;
  K_TRY(hPngInfo->GetPixelFormat(&pixelFormat));
  KImageRows rows;
  K_TRY(rows.Init(hImage, pixelFormat));
  PngStream file(stream);
  K_TRY(file.OpenForWriting());
  K_TRY(WriteHeader(file, *hImage, *hPngInfo, rows));

  int passCount = 0;
  K_TRY(file.Run([&] { passCount = png_set_interlace_handling(file.png); }));
  for (int pass = 0; pass < passCount; pass++) {
    K_TRY(rows.Start());
    for (KUInt32 y = 0; y < hImage->height; y++) {
      const KUInt8* pRow;
      K_TRY(rows.Next(&pRow));
      K_TRY(file.Run([&] { png_write_row(file.png, pRow); }));
    }
  }
  return file.Run([&] { png_write_end(file.png, file.info); });
}
