// Bytes and bits in the other order, for files that a machine of another kind wrote. Source and destination
// may be the same.

#pragma once

#include <bit>

#include "core/base/KTypeLink.h"

KResult KTypesTypeOf(HKType* phType);  // the name that groups these operations

template <class T>
constexpr T KSwapByteOrder(T value) {
  if constexpr (sizeof(T) == 2)
    return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<KUInt16>(value)));
  else if constexpr (sizeof(T) == 4)
    return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<KUInt32>(value)));
  else
    return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<KUInt64>(value)));
}
constexpr KSingle KSwapByteOrderSingle(KUInt32 value) {
  return std::bit_cast<KSingle>(KSwapByteOrder(value));
}
constexpr KDouble KSwapByteOrderDouble(KUInt64 value) {
  return std::bit_cast<KDouble>(KSwapByteOrder(value));
}

KResult KSwapByteOrderArray16(void* pDstArray, const void* pSrcArray, KInt32 length);
KResult KSwapByteOrderArray32(void* pDstArray, const void* pSrcArray, KInt32 length);
KResult KSwapByteOrderArray64(void* pDstArray, const void* pSrcArray, KInt32 length);
inline constexpr auto& KSwapByteOrderArraySingle = KSwapByteOrderArray32;
inline constexpr auto& KSwapByteOrderArrayDouble = KSwapByteOrderArray64;

constexpr KUInt8 KByteReverseBits(KUInt8 value) {  // the first bit becomes the last
  value = KUInt8((value & 0x0F) << 4 | value >> 4);
  value = KUInt8((value & 0x33) << 2 | (value >> 2 & 0x33));
  return KUInt8((value & 0x55) << 1 | (value >> 1 & 0x55));
}
KResult KByteReverseBitsBuffer(void* pDstBuffer, const void* pSrcBuffer, KSizeType length);
inline constexpr auto& KByteReverseBitsArray = KByteReverseBitsBuffer;
KResult KBytesInvert(void* pDstBuffer, const void* pSrcBuffer, KInt32 length);
