#include "media/image/KPixelLoops.h"

#include <algorithm>
#include <cstring>

#include "core/base/KVectorised.h"
#include "media/image/KBits.h"

namespace {

using Bytes16 [[gnu::vector_size(16)]] = KUInt8;

Bytes16 Load(const KUInt8* p) {
  Bytes16 bytes;
  std::memcpy(&bytes, p, sizeof bytes);
  return bytes;
}

template <class T>
void CopyValues(void* pDst, KInt32 dstStep, const void* pSrc, KInt32 srcStep, KInt32 count) {
  using Value [[gnu::aligned(1), gnu::may_alias]] = T;
  Value* arDst = static_cast<Value*>(pDst);
  const Value* arSrc = static_cast<const Value*>(pSrc);
  for (KInt32 x = 0; x < count; x++) arDst[x * dstStep] = arSrc[x * srcStep];
}

template <KInt32 step>
[[gnu::always_inline]] inline void WeighColors(KUInt8* __restrict pDst, const KUInt8* __restrict pRed,
                                               const KUInt8* __restrict pGreen,
                                               const KUInt8* __restrict pBlue, KInt32 count) {
  for (KInt32 x = 0; x < count; x++)
    pDst[x] = KUInt8((299u * pRed[x * step] + 587u * pGreen[x * step] + 114u * pBlue[x * step] + 500) / 1000);
}

template <KInt32 bits>
[[gnu::always_inline]] inline void UnpackBits(KUInt8* __restrict pDst, const KUInt8* __restrict pSrc,
                                              KInt32 count) {
  constexpr KInt32 perByte = 8 / bits, mask = (1 << bits) - 1;
  const auto value = [](KUInt8 byte, KInt32 i) { return KUInt8(byte >> (8 - bits * (i + 1)) & mask); };
  for (KInt32 x = 0; x < count / perByte; x++)
    for (KInt32 i = 0; i < perByte; i++) pDst[x * perByte + i] = value(pSrc[x], i);
  for (KInt32 x = count / perByte * perByte; x < count; x++) pDst[x] = value(pSrc[x / perByte], x % perByte);
}

template <KInt32 bits>
[[gnu::always_inline]] inline void PackBits(KUInt8* __restrict pDst, const KUInt8* __restrict pSrc,
                                            KInt32 count) {
  constexpr KInt32 perByte = 8 / bits;
  for (KInt32 x = 0; x < count / perByte; x++) {
    KUInt32 byte = 0;
    for (KInt32 i = 0; i < perByte; i++) byte = byte << bits | pSrc[x * perByte + i];
    pDst[x] = KUInt8(byte);
  }
  if (const KInt32 rest = count % perByte) {
    KUInt32 byte = 0;
    for (KInt32 i = 0; i < rest; i++) byte |= pSrc[count - rest + i] << (8 - bits * (i + 1));
    const KUInt8 last = KUInt8(byte);
    KCopyBits(pDst + count / perByte, 0, &last, 0, rest * bits);
  }
}

template <KInt32 pixelSize>
void LookUpPixels(KUInt8* pDst, const KUInt8* arIndices, const KUInt8* pTable, KInt32 count) {
  for (KInt32 x = 0; x < count; x++)
    std::memcpy(pDst + x * pixelSize, pTable + arIndices[x] * pixelSize, pixelSize);
}

void ShuffleOneByOne(KUInt8* pDst, const KUInt8* pSrc, const KByteShuffle& shuffle, KInt32 count) {
  for (; count > 0; count--, pSrc += shuffle.srcSize)
    for (KInt32 i = 0; i < shuffle.dstSize; i++)
      *pDst++ = (pSrc[shuffle.sources[i]] & shuffle.masks[i]) | shuffle.constants[i];
}

}  // namespace

K_VECTORISED void KShufflePixels(KUInt8* pDst, const KUInt8* pSrc, const KByteShuffle& shuffle,
                                 KInt32 count) {
  const KInt32 dstStep = shuffle.step * shuffle.dstSize, srcStep = shuffle.step * shuffle.srcSize;
  const KInt32 smallerSize = std::min(shuffle.dstSize, shuffle.srcSize);
  const KInt32 reach = (15 + smallerSize) / smallerSize;  // pixels that 16 bytes touch
  const Bytes16 sources = Load(shuffle.sources), masks = Load(shuffle.masks),
                constants = Load(shuffle.constants);
  for (; count >= reach; count -= shuffle.step, pDst += dstStep, pSrc += srcStep) {
    const Bytes16 pixels = (__builtin_shuffle(Load(pSrc), sources) & masks) | constants;
    std::memcpy(pDst, &pixels, 16);  // the next pixels overwrite what is too much
  }
  ShuffleOneByOne(pDst, pSrc, shuffle, count);
}

void KCopyChannel(void* pDst, KInt32 dstStep, const void* pSrc, KInt32 srcStep, KInt32 valueSize,
                  KInt32 count) {
  switch (valueSize) {
    case 1:
      return CopyValues<KUInt8>(pDst, dstStep, pSrc, srcStep, count);
    case 2:
      return CopyValues<KUInt16>(pDst, dstStep, pSrc, srcStep, count);
    case 4:
      return CopyValues<KUInt32>(pDst, dstStep, pSrc, srcStep, count);
    case 8:
      return CopyValues<KUInt64>(pDst, dstStep, pSrc, srcStep, count);
  }
}

K_VECTORISED void KWeighColors(KUInt8* pDst, const KUInt8* pRed, const KUInt8* pGreen, const KUInt8* pBlue,
                               KInt32 step, KInt32 count) {
  if (step == 1) return WeighColors<1>(pDst, pRed, pGreen, pBlue, count);
  if (pRed < pBlue) return WeighColors<3>(pDst, pRed, pRed + 1, pRed + 2, count);
  WeighColors<3>(pDst, pBlue + 2, pBlue + 1, pBlue, count);
}

K_VECTORISED void KUnpackBits(KUInt8* pDst, const KUInt8* pSrc, KInt32 bits, KInt32 count) {
  switch (bits) {
    case 1:
      return UnpackBits<1>(pDst, pSrc, count);
    case 2:
      return UnpackBits<2>(pDst, pSrc, count);
    case 4:
      return UnpackBits<4>(pDst, pSrc, count);
  }
}

K_VECTORISED void KPackBits(KUInt8* pDst, const KUInt8* pSrc, KInt32 bits, KInt32 count) {
  switch (bits) {
    case 1:
      return PackBits<1>(pDst, pSrc, count);
    case 2:
      return PackBits<2>(pDst, pSrc, count);
    case 4:
      return PackBits<4>(pDst, pSrc, count);
  }
}

void KLookUpPixels(KUInt8* pDst, const KUInt8* arIndices, const KUInt8* pTable, KInt32 pixelSize,
                   KInt32 count) {
  switch (pixelSize) {
    case 1:
      return LookUpPixels<1>(pDst, arIndices, pTable, count);
    case 2:
      return LookUpPixels<2>(pDst, arIndices, pTable, count);
    case 3:
      return LookUpPixels<3>(pDst, arIndices, pTable, count);
    case 4:
      return LookUpPixels<4>(pDst, arIndices, pTable, count);
  }
  for (KInt32 x = 0; x < count; x++)
    std::memcpy(pDst + x * pixelSize, pTable + arIndices[x] * pixelSize, pixelSize);
}
