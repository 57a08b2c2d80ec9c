#include "core/base/KBytes.h"

#include <algorithm>
#include <cstring>

namespace {

template <class T>
KResult SwapArray(void* pDstArray, const void* pSrcArray, KInt32 length) {
  K_NOT_NEGATIVE(length);
  if (length == 0) return 0;
  K_NOT_NULL(pSrcArray);
  K_NOT_NULL(pDstArray);
  for (KSizeType i = 0; i < KSizeType(length) * sizeof(T); i += sizeof(T)) {  // they may stand anywhere
    T value;
    std::memcpy(&value, static_cast<const char*>(pSrcArray) + i, sizeof(T));
    value = KSwapByteOrder(value);
    std::memcpy(static_cast<char*>(pDstArray) + i, &value, sizeof(T));
  }
  return 0;
}

template <class Change>
KResult ChangeBytes(void* pDstBuffer, const void* pSrcBuffer, KSizeType length, Change change) {
  const auto source = static_cast<const KUInt8*>(pSrcBuffer);
  std::transform(source, source + length, static_cast<KUInt8*>(pDstBuffer), change);
  return 0;
}

}  // namespace

KResult KSwapByteOrderArray16(void* pDstArray, const void* pSrcArray, KInt32 length) {
  return SwapArray<KUInt16>(pDstArray, pSrcArray, length);
}

KResult KSwapByteOrderArray32(void* pDstArray, const void* pSrcArray, KInt32 length) {
  return SwapArray<KUInt32>(pDstArray, pSrcArray, length);
}

KResult KSwapByteOrderArray64(void* pDstArray, const void* pSrcArray, KInt32 length) {
  return SwapArray<KUInt64>(pDstArray, pSrcArray, length);
}

KResult KByteReverseBitsBuffer(void* pDstBuffer, const void* pSrcBuffer, KSizeType length) {
  if (length == 0) return 0;
  K_NOT_NULL(pSrcBuffer);
  K_NOT_NULL(pDstBuffer);
  return ChangeBytes(pDstBuffer, pSrcBuffer, length, KByteReverseBits);
}

KResult KBytesInvert(void* pDstBuffer, const void* pSrcBuffer, KInt32 length) {
  if (length == 0) return 0;
  K_NOT_NULL(pSrcBuffer);
  K_NOT_NULL(pDstBuffer);
  return ChangeBytes(pDstBuffer, pSrcBuffer, KSizeType(std::max(length, 0)),
                     [](KUInt8 byte) { return KUInt8(~byte); });
}
