#include "media/image/KPixelPalette.h"

#include <bit>

#include "core/base/KVectorised.h"
#include "media/image/KPixelConverter.h"

namespace {

struct Color {
  KUInt8 red, green, blue;
};

constexpr Color colors2[] = {{0, 0, 0}, {255, 255, 255}};
constexpr Color colors4[] = {{0, 0, 0}, {128, 128, 0}, {0, 128, 128}, {255, 255, 255}};
constexpr Color colors16[] = {{0, 0, 0},       {128, 0, 0},   {0, 128, 0},   {128, 128, 0},
                              {0, 0, 128},     {128, 0, 128}, {0, 128, 128}, {128, 128, 128},
                              {192, 192, 192}, {255, 0, 0},   {0, 255, 0},   {255, 255, 0},
                              {0, 0, 255},     {255, 0, 255}, {0, 255, 255}, {255, 255, 255}};

// The first colours of the smaller palette, a cube of 6 x 6 x 6 colours, and greys between its own.
constexpr auto colors256 = [] {
  std::array<Color, 256> colors{};
  std::copy_n(colors16, 7, colors.begin());
  colors[7] = colors16[8];
  for (int i = 0; i < 216; i++)
    colors[8 + i] = {KUInt8(i / 36 * 51), KUInt8(i / 6 % 6 * 51), KUInt8(i % 6 * 51)};
  for (int i = 0; i < 32; i++) {
    const KUInt8 gray = KUInt8((i + 1) * 255 / 33);
    colors[224 + i] = {gray, gray, gray};
  }
  return colors;
}();

void GetDefaultPalette(bool isGray, KInt32 length, Color* arColors) {
  if (isGray)
    for (KInt32 i = 0; i < length; i++) {
      const KUInt8 gray = KUInt8(i * 255 / (length - 1));
      arColors[i] = {gray, gray, gray};
    }
  else
    std::copy_n(length == 2    ? colors2
                : length == 4  ? colors4
                : length == 16 ? colors16
                               : colors256.data(),
                length, arColors);
}

}  // namespace

KResult KPixelFormatConvertPalette(const KPixelRows& src, const KPixelRows& dst, KInt32* pDstPaletteLength,
                                   HKBuffer* phDstPalette) {
  if (src.paletteLength > 0 && !KSampleFormatIsIndexed(src.pixelFormat))
    return KErrorReportW(keArgument, u"srcPaletteLength is not zero", u"srcPaletteLength");
  if (src.pixelFormat) K_TRY(src.CheckFormatAndPalette(true));
  if (!KPixelFormatIsValid(dst.pixelFormat))
    return KErrorReportW(keArgument, u"dstPixelFormat is invalid", u"dstPixelFormat");
  K_NOT_NULL(phDstPalette);
  K_NOT_NULL(pDstPaletteLength);
  const KInt32 maxLength = KSampleFormatGetMaxPaletteLength(dst.pixelFormat);
  *phDstPalette = nullptr;
  *pDstPaletteLength = 0;
  if (!maxLength) return 0;

  KPixelLayout dstLayout, srcLayout;
  K_TRY(dst.GetLayout(&dstLayout));
  const void* pSrcPalette = src.pPalette;
  KInt32 length = src.paletteLength;
  Color defaultPalette[256];
  if (length && length <= maxLength) {
    K_TRY(src.GetLayout(&srcLayout));
  } else {
    const bool isGray =
        !src.pixelFormat || KPixelFormatGetPixelType(src.pixelFormat) == KPixelType::Grayscale;
    length = maxLength;
    GetDefaultPalette(isGray, length, defaultPalette);
    pSrcPalette = defaultPalette;
    srcLayout = KPixelLayout(kpfRgb8U, false, false);
  }
  KSizeType size;
  K_TRY(KPixelFormatGetPaletteSize(dst.pixelFormat, length, &size));
  KRef<KBuffer> palette;
  K_TRY(KBufferCreate(size, palette.Out()));
  auto* pDstEntries = static_cast<KUInt8*>(palette->ptr);
  const auto* pSrcEntries = static_cast<const KUInt8*>(pSrcPalette);
  K_TRY(KPixelConverter(dstLayout, srcLayout).Convert(&pDstEntries, &pSrcEntries, length));
  *pDstPaletteLength = length;
  *phDstPalette = palette.Detach();
  return 0;
}

KResult KPaletteFinder::Init(const KPixelLayout& layout, const void* pPalette, KInt32 paletteLength) {
  length = paletteLength;
  const KUInt8* const arpPlanes[] = {static_cast<const KUInt8*>(pPalette)};
  K_TRY(entries.Read(layout, arpPlanes, length));
  isGrayRamp = length == KSampleFormatGetMaxPaletteLength(layout.pixelFormat);
  for (KInt32 i = 0; i < length; i++)
    for (const auto& color : entries.colors)
      isGrayRamp = isGrayRamp && color[i] == i / (length - 1.0) && entries.opacities[i] == 1;
  return 0;
}

// Distances are positive, so that their bits are in the same order. The last bits make room for the index, by
// which the first of equally near entries is the least.
K_VECTORISED static KUInt8 FindNearest(const KPixelNumbers& entries, KInt32 length, const double* pixel) {
  static_assert(KPixelNumbers::capacity == 256);
  const double red = pixel[0], green = pixel[1], blue = pixel[2], opacity = pixel[3];
  const auto square = [](double x) { return x * x; };
  KInt64 least = std::numeric_limits<KInt64>::max();
  for (KInt64 i = 0; i < length; i++) {
    const double distance = square(entries.colors[0][i] - red) + square(entries.colors[1][i] - green) +
                            square(entries.colors[2][i] - blue) + square(entries.opacities[i] - opacity);
    least = std::min(least, (std::bit_cast<KInt64>(distance) & ~KInt64(255)) | i);
  }
  return length ? KUInt8(least) : KUInt8(0);
}

void KPaletteFinder::Find(const KPixelNumbers& pixels, KInt32 count, KUInt8* arIndices) const {
  const bool isGray = pixels.colorCount == 1;
  for (KInt32 x = 0; x < count; x++) {
    if (isGray && isGrayRamp) {
      arIndices[x] = KUInt8(pixels.colors[0][x] * (length - 1) + 0.5);
      continue;
    }
    const double pixel[] = {pixels.colors[0][x], pixels.colors[isGray ? 0 : 1][x],
                            pixels.colors[isGray ? 0 : 2][x], pixels.opacities[x]};
    arIndices[x] = FindNearest(entries, length, pixel);
  }
}
