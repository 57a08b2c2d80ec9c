#include "media/formats/png/PngReader.h"

#include "core/object/KType.h"
#include "media/formats/KPixelDescription.h"
#include "media/formats/KPixelLength.h"
#include "media/formats/KResolution.h"
#include "media/formats/png/PngInfo.h"
#include "media/formats/png/PngStream.h"

K_OBJECT_TYPE(PngReader, KImageReader)

namespace {

struct Palette {
  png_colorp entries = nullptr;
  int length = 0;

  bool IsGrayRamp() const {
    for (int i = 0; i < length; i++)
      if (entries[i].red != i || entries[i].green != i || entries[i].blue != i) return false;
    return length == 256;
  }
};

// Texts and colour profiles are packed: a small file may hold any amount of what nobody asks for.
void SkipAllBut(png_structp png, png_const_bytep wantedChunk) {
  png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
  png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_AS_DEFAULT, wantedChunk, 1);
}

KResult ReadHeader(PngStream& file, HPngInfo hInfo, Palette* pPalette) {
  K_TRY(file.Run([&] {
    png_set_user_limits(file.png, PNG_UINT_31_MAX, PNG_UINT_31_MAX);
    SkipAllBut(file.png, reinterpret_cast<png_const_bytep>("pHYs"));
    png_read_info(file.png, file.info);
    png_get_PLTE(file.png, file.info, &pPalette->entries, &pPalette->length);
  }));
  hInfo->width = png_get_image_width(file.png, file.info);
  hInfo->height = png_get_image_height(file.png, file.info);
  hInfo->bitDepth = png_get_bit_depth(file.png, file.info);
  hInfo->colorType = PngColorType(png_get_color_type(file.png, file.info));
  hInfo->interlaceMethod = PngInterlaceMethod(png_get_interlace_type(file.png, file.info));
  if (KHas(hInfo->colorType, PngColorType::Palette) && pPalette->IsGrayRamp())
    hInfo->colorType = PngColorType::Gray;
  int unit;
  if (png_get_pHYs(file.png, file.info, &hInfo->resolutionX, &hInfo->resolutionY, &unit))
    hInfo->resolutionUnitType = PngResolutionUnitType(unit);
  return 0;
}

KPixelDescription DescriptionOf(const PngInfo& info, KPixelFormat pixelFormat) {
  KPixelDescription description = {.pixelFormat = pixelFormat,
                                   .compression = KImageCompressionAlgorithm::Png};
  if (info.resolutionUnitType == PngResolutionUnitType::Meter) {
    description.horzResolution = KPixelsPerInch(info.resolutionX);
    description.vertResolution = KPixelsPerInch(info.resolutionY);
  } else if (info.resolutionUnitType == PngResolutionUnitType::Unknown) {
    description.horzResolution = KSingle(info.resolutionX);
    description.vertResolution = KSingle(info.resolutionY);
    description.resolutionIsAspectRatio = info.resolutionX != 0;
  }
  return description;
}

constexpr KUInt64 maxCompression = 1032;

KResult ReadPixels(PngStream& file, HKImage hImage) {
  return file.Run([&] {
    if (png_get_bit_depth(file.png, file.info) == 16) png_set_swap(file.png);
    for (int pass = png_set_interlace_handling(file.png); pass > 0; pass--)
      for (KUInt32 y = 0; y < hImage->height; y++) png_read_row(file.png, hImage->Row(y), nullptr);
  });
}

}  // namespace

KResult PngReader::ReadFrame(KUInt32, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  const auto hPngInfo = static_cast<HPngInfo>(hInfo);
  PngStream file(stream);
  K_TRY(file.OpenForReading());
  Palette palette;
  K_TRY(ReadHeader(file, hPngInfo, &palette));
  KPixelFormat pixelFormat;
  K_TRY(hPngInfo->GetPixelFormat(&pixelFormat));
  const KPixelDescription description = DescriptionOf(*hPngInfo, pixelFormat);
  *pRead = true;
  if (!phImage) return description.AddTo(hPngInfo);

  const KSizeType rowSize = png_get_rowbytes(file.png, file.info);
  K_TRY(KCheckPixelLength(stream, KUInt64(rowSize) * hPngInfo->height, maxCompression));
  KRef<KImage> image;
  K_TRY(KImageCreateUnwritten(pixelFormat, hPngInfo->width, hPngInfo->height, 0, image.Out()));
  if (image->stride < rowSize) return KErrorReportW(keFormat);
  if (KSampleFormatIsIndexed(pixelFormat))
    K_TRY(KImageSetPaletteFromMemory(image, palette.entries, palette.length * sizeof(png_color),
                                     palette.length));
  description.SetResolution(image);
  K_TRY(ReadPixels(file, image));
  *phImage = image.Detach();
  return 0;
}
