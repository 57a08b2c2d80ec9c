#include "media/image/KImageRotateFlip.h"

#include <algorithm>
#include <cstring>

#include "media/image/KBits.h"
#include "media/image/KImageCopy.h"

namespace {

// Calls `function` with the size of a pixel: the usual ones as constants, for which the compiler copies a
// pixel in one move.
template <class Function>
void WithPixelSize(KSizeType size, Function function) {
  switch (size) {
    case 1:
      return function(std::integral_constant<KSizeType, 1>());
    case 2:
      return function(std::integral_constant<KSizeType, 2>());
    case 3:
      return function(std::integral_constant<KSizeType, 3>());
    case 4:
      return function(std::integral_constant<KSizeType, 4>());
    case 6:
      return function(std::integral_constant<KSizeType, 6>());
    case 8:
      return function(std::integral_constant<KSizeType, 8>());
    default:
      return function(size);
  }
}

// ---- Rows from right to left ----

KUInt8 ReversePixels(KUInt8 byte, KInt32 bitsPerPixel) {
  if (bitsPerPixel == 1) byte = KUInt8((byte & 0x55) << 1 | (byte >> 1 & 0x55));
  if (bitsPerPixel <= 2) byte = KUInt8((byte & 0x33) << 2 | (byte >> 2 & 0x33));
  return KUInt8(byte << 4 | byte >> 4);
}

void ReverseRow(KUInt8* pDst, KUInt8* pSrc, KSizeType width, KInt32 bitsPerPixel) {  // spoils the source
  if (bitsPerPixel < 8) {
    const KSizeType bitCount = width * bitsPerPixel, size = (bitCount + 7) / 8;
    std::reverse(pSrc, pSrc + size);
    for (KSizeType i = 0; i < size; i++) pSrc[i] = ReversePixels(pSrc[i], bitsPerPixel);
    KCopyBits(pDst, 0, pSrc, size * 8 - bitCount, bitCount);  // what filled up the last byte now comes first
    return;
  }
  WithPixelSize(bitsPerPixel / 8, [&](auto size) {
    const KUInt8* pPixel = pSrc + width * size;
    for (KSizeType x = 0; x < width; x++) std::memcpy(pDst + x * size, pPixel -= size, size);
  });
}

// ---- Quarter turns ----

// Where the pixels of a turned image come from: pixel (x, y) stands at first + x * xStep + y * yStep.
struct Source {
  const KUInt8* first;
  KSSizeType xStep, yStep;

  const KUInt8* At(KSizeType x, KSizeType y) const {
    return first + KSSizeType(x) * xStep + KSSizeType(y) * yStep;
  }
};

constexpr KSizeType squareSize = 16;  // both the rows read and the rows written stay in the cache

void TurnSquare(const Source& source, KSizeType x, KSizeType y, KSizeType width, KSizeType height,
                const KImage& result, KInt32 plane, auto pixelSize) {
  for (KSizeType v = y; v < y + height; v++) {
    KUInt8* pPixel = result.Row(KUInt32(v), plane) + x * pixelSize;
    const KUInt8* pSource = source.At(x, v);
    for (KSizeType u = 0; u < width; u++, pPixel += pixelSize, pSource += source.xStep)
      std::memcpy(pPixel, pSource, pixelSize);
  }
}

// A full square of bytes at once: 16 rows, interleaved four times, are their 16 columns.
void TurnByteSquare(const Source& source, KSizeType x, KSizeType y, const KImage& result, KInt32 plane) {
  using Bytes [[gnu::vector_size(squareSize)]] = KUInt8;
  Bytes rows[squareSize], mixed[squareSize];
  const bool isLeftward = source.yStep < 0;
  for (KSizeType u = 0; u < squareSize; u++)
    std::memcpy(&rows[u], source.At(x + u, isLeftward ? y + squareSize - 1 : y), squareSize);
  for (int round = 0; round < 4; round++) {
    for (KSizeType i = 0; i < squareSize / 2; i++) {
      const Bytes a = rows[i], b = rows[i + squareSize / 2];
      mixed[2 * i] = __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
      mixed[2 * i + 1] =
          __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
    }
    std::copy_n(mixed, squareSize, rows);
  }
  for (KSizeType v = 0; v < squareSize; v++)
    std::memcpy(result.Row(KUInt32(y + v), plane) + x, &rows[isLeftward ? squareSize - 1 - v : v],
                squareSize);
}

void TurnNarrowPlane(const KImage& image, bool flipX, bool flipY, const KImage& result, KInt32 plane,
                     KInt32 bitsPerPixel) {
  for (KUInt32 y = 0; y < result.height; y++)
    for (KUInt32 x = 0; x < result.width; x++)
      KCopyBits(result.Row(y, plane), KSizeType(x) * bitsPerPixel,
                image.Row(flipX ? x : image.height - 1 - x, plane),
                KSizeType(flipY ? image.width - 1 - y : y) * bitsPerPixel, bitsPerPixel);
}

// A quarter turn clockwise, then the flip.
void TurnPlane(const KImage& image, bool flipX, bool flipY, const KImage& result, KInt32 plane) {
  const KInt32 bitsPerPixel = KPixelFormatGetBitsPerPlanePixel(image.pixelFormat);
  if (bitsPerPixel < 8) return TurnNarrowPlane(image, flipX, flipY, result, plane, bitsPerPixel);
  WithPixelSize(bitsPerPixel / 8, [&](auto pixelSize) {
    const Source source{
        image.Row(flipX ? 0 : image.height - 1, plane) + (flipY ? image.width - 1 : 0) * pixelSize,
        flipX ? KSSizeType(image.stride) : -KSSizeType(image.stride),
        flipY ? -KSSizeType(pixelSize) : KSSizeType(pixelSize)};
    for (KSizeType y = 0; y < result.height; y += squareSize)
      for (KSizeType x = 0; x < result.width; x += squareSize) {
        const KSizeType width = std::min(squareSize, result.width - x);
        const KSizeType height = std::min(squareSize, result.height - y);
        if (pixelSize == 1 && width * height == squareSize * squareSize)
          TurnByteSquare(source, x, y, result, plane);
        else
          TurnSquare(source, x, y, width, height, result, plane, pixelSize);
      }
  });
}

// ---- Flips ----

KResult FlipInPlace(HKImage hImage, bool flipX, bool flipY) {
  K_NOT_NULL(hImage);
  const KInt32 bitsPerPixel = KPixelFormatGetBitsPerPlanePixel(hImage->pixelFormat);
  KSizeType rowSize;
  K_TRY(KPixelFormatGetRowSize(hImage->pixelFormat, hImage->width, 1, &rowSize));
  KRef<KBuffer> rows;
  K_TRY(KBufferCreate(2 * rowSize, rows.Out()));
  KUInt8 *const pUpperCopy = KBufferBytes(rows).data(), *const pLowerCopy = pUpperCopy + rowSize;
  const auto put = [&](KUInt8* pRow, KUInt8* pCopy) {
    if (flipX)
      ReverseRow(pRow, pCopy, hImage->width, bitsPerPixel);
    else
      KCopyBits(pRow, 0, pCopy, 0, KSizeType(hImage->width) * bitsPerPixel);
  };
  const KUInt32 rowCount = flipY ? (hImage->height + 1) / 2 : hImage->height;
  for (KInt32 plane = 0; plane < hImage->planeCount; plane++)
    for (KUInt32 y = 0; y < rowCount; y++) {
      KUInt8 *const pUpper = hImage->Row(y, plane), *const pLower = hImage->Row(
                                                        flipY ? hImage->height - 1 - y : y, plane);
      std::memcpy(pUpperCopy, pUpper, rowSize);
      std::memcpy(pLowerCopy, pLower, rowSize);
      put(pUpper, pLowerCopy);
      if (pLower != pUpper) put(pLower, pUpperCopy);
    }
  return KImageInfoSetTransform(hImage->info, KImageRotateFlipType::None);
}

}  // namespace

KResult KImageFlipHorizontally(HKImage hImage) { return FlipInPlace(hImage, true, false); }
KResult KImageFlipVertically(HKImage hImage) { return FlipInPlace(hImage, false, true); }
KResult KImageFlipBoth(HKImage hImage) { return FlipInPlace(hImage, true, true); }

KResult KImageRotateFlip(HKImage hImage, KImageRotateFlipType rotateFlipType, HKImage* phResultImage) {
  K_NOT_NULL(hImage);
  K_VALID_ENUM(rotateFlipType);
  K_NOT_NULL(phResultImage);
  const KImageRotateFlipType reduced = KImageRotateFlipTypeReduce(rotateFlipType);
  const bool flipX = KHas(reduced, KImageRotateFlipType::FlipX);
  const bool flipY = KHas(reduced, KImageRotateFlipType::FlipY);

  KRef<KImage> result;
  if (KHas(reduced, KImageRotateFlipType::Rotate90)) {
    K_TRY(KImageCreateLike(hImage, hImage->height, hImage->width, result.Out()));
    std::swap(result->horzResolution, result->vertResolution);
    for (KInt32 plane = 0; plane < hImage->planeCount; plane++)
      TurnPlane(*hImage, flipX, flipY, *result, plane);
  } else {
    K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, result.Out()));
    if (flipX || flipY) K_TRY(FlipInPlace(result, flipX, flipY));
  }
  result->info->transform = KImageRotateFlipType::None;
  *phResultImage = result.Detach();
  return 0;
}
