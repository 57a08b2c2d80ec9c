#include "media/image/KImageRotateFlip.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/base/KVectorised.h"
#include "media/image/KBits.h"
#include "media/image/KImageCopy.h"

namespace {

// Calls `function` with the size of a pixel: the usual ones as constants, for which the compiler copies a
// pixel in one move.
template <class Function>
[[gnu::always_inline]] inline void WithPixelSize(KSizeType size, Function function) {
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

using Bytes [[gnu::vector_size(16)]] = KUInt8;

// Squares of pixels are turned at once, as many each way as 16 bytes hold. Pixels of 3 and 6 bytes take the
// room of 4 and 8 meanwhile, so that a vector reaches a little further than they do.
constexpr KSizeType maxReach = 4;
constexpr KSizeType SquareSize(KSizeType pixelSize) { return 16 / std::bit_ceil(pixelSize); }
template <class Size>
constexpr bool hasSquares = !std::is_same_v<Size, KSizeType>;  // pixels of unusual sizes have none

template <class Place, int... i>
constexpr Bytes BytesFrom(Place place, std::integer_sequence<int, i...>) {
  return Bytes{KUInt8(place(i))...};
}

// Interleaves the rows of a square, a pixel of the one and a pixel of the other, until they are columns.
template <int pixelSize>
[[gnu::always_inline]] inline void TurnSquare(const KUInt8* pSrc, KSSizeType srcStride, KUInt8* pDst,
                                              KSizeType dstStride) {
  constexpr int room = std::bit_ceil(unsigned(pixelSize)), count = SquareSize(pixelSize);
  constexpr std::make_integer_sequence<int, 16> places;
  constexpr auto inFront = [](int i) { return i / room / 2 * room + i % room + i / room % 2 * 16; };
  constexpr Bytes fronts = BytesFrom(inFront, places),
                  backs = BytesFrom([=](int i) { return inFront(i) + 8; }, places),
                  widened = BytesFrom([](int i) { return i / room * pixelSize + i % room; }, places),
                  narrowed = BytesFrom([](int i) { return i / pixelSize * room + i % pixelSize; }, places);
  Bytes rows[count], mixed[count];
#pragma GCC unroll 16
  for (int i = 0; i < count; i++) {
    std::memcpy(&rows[i], pSrc + i * srcStride, 16);
    if constexpr (room != pixelSize) rows[i] = __builtin_shuffle(rows[i], widened);
  }
#pragma GCC unroll 4
  for (int done = 1; done < count; done *= 2) {
#pragma GCC unroll 8
    for (int i = 0; i < count / 2; i++) {
      mixed[2 * i] = __builtin_shuffle(rows[i], rows[i + count / 2], fronts);
      mixed[2 * i + 1] = __builtin_shuffle(rows[i], rows[i + count / 2], backs);
    }
#pragma GCC unroll 16
    for (int i = 0; i < count; i++) rows[i] = mixed[i];
  }
#pragma GCC unroll 16
  for (int i = 0; i < count; i++) {
    if constexpr (room != pixelSize) rows[i] = __builtin_shuffle(rows[i], narrowed);
    std::memcpy(pDst + i * dstStride, &rows[i], 16);
  }
}

// From left to right: each square overwrites what the one before it wrote too much.
K_VECTORISED void TurnSquares(const KUInt8* pSrc, KSSizeType srcStride, KUInt8* pDst, KSizeType dstStride,
                              KSizeType width, KSizeType height, KSizeType pixelSize) {
  WithPixelSize(
      pixelSize, [&](auto size) __attribute__((always_inline)) {
        if constexpr (hasSquares<decltype(size)>)
          for (KSizeType x = 0; x < width; x += SquareSize(size))
            for (KSizeType y = 0; y < height; y += SquareSize(size))
              TurnSquare<size>(pSrc + KSSizeType(x) * srcStride + y * size, srcStride,
                               pDst + y * dstStride + x * size, dstStride);
      });
}

void TurnPixels(const KUInt8* pSrc, KSSizeType srcStride, KUInt8* pDst, KSizeType dstStride, KSizeType width,
                KSizeType height, auto pixelSize) {
  for (KSizeType x = 0; x < width; x++, pSrc += srcStride, pDst += pixelSize)
    for (KSizeType y = 0; y < height; y++) std::memcpy(pDst + y * dstStride, pSrc + y * pixelSize, pixelSize);
}

// Images are turned in tiles, which are put together aside: so every line of memory is read and written once.
constexpr KSizeType maxTileBytes = 36864;
constexpr KSizeType TileSize(KSizeType pixelSize) { return pixelSize <= 2 ? 128 : pixelSize <= 8 ? 64 : 16; }

// `readable` is how many pixels the source rows have from there on.
void TurnTile(const KUInt8* pSrc, KSSizeType srcStride, KSizeType readable, KUInt8* pTile, KSizeType pitch,
              KSizeType width, KSizeType height, auto pixelSize) {
  KSizeType squaresWidth = 0, squaresHeight = 0;
  if constexpr (hasSquares<decltype(pixelSize)>) {
    constexpr KSizeType count = SquareSize(pixelSize);
    const KSizeType reach = std::has_single_bit(KSizeType(pixelSize)) ? 0 : maxReach / pixelSize + 1;
    squaresWidth = width / count * count;
    squaresHeight = std::min(height, std::max(readable, reach) - reach) / count * count;
    TurnSquares(pSrc, srcStride, pTile, pitch, squaresWidth, squaresHeight, pixelSize);
  }
  TurnPixels(pSrc + KSSizeType(squaresWidth) * srcStride, srcStride, pTile + squaresWidth * pixelSize, pitch,
             width - squaresWidth, height, pixelSize);
  TurnPixels(pSrc + squaresHeight * pixelSize, srcStride, pTile + squaresHeight * pitch, pitch, squaresWidth,
             height - squaresHeight, pixelSize);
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
    const KSizeType tileSize = TileSize(pixelSize), pitch = tileSize * pixelSize + 16;
    const KSSizeType columnStep = flipX ? KSSizeType(image.stride) : -KSSizeType(image.stride);
    alignas(64) KUInt8 tile[maxTileBytes];
    for (KSizeType x = 0; x < result.width; x += tileSize)
      for (KSizeType y = 0; y < result.height; y += tileSize) {
        const KSizeType width = std::min(tileSize, result.width - x);
        const KSizeType height = std::min(tileSize, result.height - y);
        const KSizeType srcX = flipY ? image.width - y - height : y;
        const KUInt8* pSrc = image.Row(KUInt32(flipX ? x : image.height - 1 - x), plane) + srcX * pixelSize;
        TurnTile(pSrc, columnStep, image.width - srcX, tile, pitch, width, height, pixelSize);
        for (KSizeType row = 0; row < height; row++) {
          KUInt8* pDst = result.Row(KUInt32(y + row), plane) + x * pixelSize;
          const KUInt8* pTurned = tile + (flipY ? height - 1 - row : row) * pitch;
          if (width == tileSize)
            std::memcpy(pDst, pTurned, tileSize * pixelSize);  // of a size that the compiler knows
          else
            std::memcpy(pDst, pTurned, width * pixelSize);
        }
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

KResult KImageGetUpright(HKImage hImage, HKImage* phUpright) {
  const KImageRotateFlipType transform = KImageRotateFlipTypeReduce(hImage->info->transform);
  return transform == KImageRotateFlipType::None ? KCopyOut(KRef<KImage>(hImage), phUpright)
                                                 : KImageRotateFlip(hImage, transform, phUpright);
}
