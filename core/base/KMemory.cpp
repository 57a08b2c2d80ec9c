#include "core/base/KMemory.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "core/object/KError.h"
#include "platform/System.h"

namespace {

struct AlignedHeader {  // stands right below an aligned block
  KSizeType size;
  void* raw;
};

using Allocator = void* (*)(KSizeType size);

void* Fresh(void* block, KSizeType size) {
  constexpr KSizeType largeSize = 4 << 20;
  if (block && size >= largeSize) platform::PreferLargePages(block, size);
  return block;
}
void* AllocatePlain(KSizeType size) { return Fresh(std::malloc(size), size); }
void* AllocateZeroed(KSizeType size) { return Fresh(std::calloc(1, size), size); }

inline KResult Allocate(Allocator allocate, KSizeType size, void** ppBlock) {
  K_NOT_NULL(ppBlock);
  *ppBlock = nullptr;
  if (size > K_MAX_BLOCK_SIZE) return KErrorReportW(keOverflow);
  *ppBlock = allocate(size);
  return *ppBlock || size == 0 ? KResult(0) : KErrorReportW(keOutOfMemory);
}

KResult AllocateAligned(Allocator allocate, KSizeType size, KSizeType alignment, KSizeType offset,
                        void** ppBlock) {
  K_NOT_NULL(ppBlock);
  *ppBlock = nullptr;
  if (alignment & (alignment - 1)) return KErrorReportW(keArgument, u"alignment must be power of 2");
  K_VALID(offset <= size, offset);
  constexpr KSizeType minAlignment = 4;
  if (alignment < minAlignment) alignment = minAlignment;
  if (size > K_MAX_BLOCK_SIZE || alignment > K_MAX_BLOCK_SIZE ||
      size + alignment + sizeof(AlignedHeader) > K_MAX_BLOCK_SIZE)
    return KErrorReportW(keOverflow);
  void* raw = allocate(size + alignment + sizeof(AlignedHeader));
  if (!raw) return KErrorReportW(keOutOfMemory);
  const auto first = reinterpret_cast<std::uintptr_t>(raw) + sizeof(AlignedHeader) + offset;
  const auto aligned = (first + alignment - 1) & ~(alignment - 1);
  *ppBlock = static_cast<char*>(raw) + sizeof(AlignedHeader) + (aligned - first);
  const AlignedHeader header{size, raw};
  std::memcpy(static_cast<char*>(*ppBlock) - sizeof header, &header, sizeof header);
  return 0;
}

AlignedHeader HeaderOf(const void* pBlock) {
  AlignedHeader header;
  std::memcpy(&header, static_cast<const char*>(pBlock) - sizeof header, sizeof header);
  return header;
}

KResult MeasureArray(KSizeType elementSize, KInt32 length, KInt32 offset, KSizeType* pSize,
                     KSizeType* pOffset) {
  K_TRY(KArraySize(elementSize, length, pSize));
  K_NOT_NEGATIVE(offset);
  return KArraySize(elementSize, offset, pOffset);
}

}  // namespace

KResult KArraySize(KSizeType elementSize, KInt64 length, KSizeType* pSize) {
  K_NOT_ZERO(elementSize);
  K_NOT_NEGATIVE(length);
  if (KSizeType(length) > K_MAX_BLOCK_SIZE / elementSize) return KErrorReportW(keOverflow);
  *pSize = elementSize * KSizeType(length);
  return 0;
}

KResult KMemoryAlloc(KSizeType size, void** ppBlock) { return Allocate(AllocatePlain, size, ppBlock); }

KResult KMemoryAllocZeroed(KSizeType size, void** ppBlock) { return Allocate(AllocateZeroed, size, ppBlock); }

KResult KMemoryAllocArray(KSizeType elementSize, KInt32 length, void** ppBlock) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  return KMemoryAlloc(size, ppBlock);
}

KResult KMemoryAllocArrayZeroed(KSizeType elementSize, KInt32 length, void** ppBlock) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  return KMemoryAllocZeroed(size, ppBlock);
}

KResult KMemoryRealloc(void** ppBlock, KSizeType size) {
  K_NOT_NULL(ppBlock);
  if (size > K_MAX_BLOCK_SIZE) return KErrorReportW(keOverflow);
  if (size == 0) {
    std::free(*ppBlock);
    *ppBlock = nullptr;
    return 0;
  }
  void* pBlock = *ppBlock ? std::realloc(*ppBlock, size) : AllocatePlain(size);
  if (!pBlock) return KErrorReportW(keOutOfMemory);
  *ppBlock = pBlock;
  return 0;
}

KResult KMemoryReallocArray(KSizeType elementSize, void** ppBlock, KInt32 length) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  return KMemoryRealloc(ppBlock, size);
}

void KMemoryFree(void* pBlock) { std::free(pBlock); }

void KMemoryFreeByKind(void* pBlock, KMemoryType memoryType) {
  if (memoryType == KMemoryType::Aligned)
    KMemoryAlignedFree(pBlock);
  else if (KMemoryTypeIsValid(memoryType))  // the system's own allocators are one with the library's
    KMemoryFree(pBlock);
}

KResult KMemoryAlignedAlloc(KSizeType size, KSizeType alignment, KSizeType offset, void** ppBlock) {
  return AllocateAligned(AllocatePlain, size, alignment, offset, ppBlock);
}

KResult KMemoryAlignedAllocZeroed(KSizeType size, KSizeType alignment, KSizeType offset, void** ppBlock) {
  return AllocateAligned(AllocateZeroed, size, alignment, offset, ppBlock);
}

KResult KMemoryAlignedAllocArray(KSizeType elementSize, KInt32 length, KSizeType alignment, KInt32 offset,
                                 void** ppBlock) {
  KSizeType size, offsetSize;
  K_TRY(MeasureArray(elementSize, length, offset, &size, &offsetSize));
  return KMemoryAlignedAlloc(size, alignment, offsetSize, ppBlock);
}

KResult KMemoryAlignedAllocArrayZeroed(KSizeType elementSize, KInt32 length, KSizeType alignment,
                                       KInt32 offset, void** ppBlock) {
  KSizeType size, offsetSize;
  K_TRY(MeasureArray(elementSize, length, offset, &size, &offsetSize));
  return KMemoryAlignedAllocZeroed(size, alignment, offsetSize, ppBlock);
}

KResult KMemoryAlignedRealloc(void** ppBlock, KSizeType size, KSizeType alignment, KSizeType offset) {
  K_NOT_NULL(ppBlock);
  void* pBlock = nullptr;
  if (size > 0) K_TRY(KMemoryAlignedAlloc(size, alignment, offset, &pBlock));
  if (*ppBlock && pBlock) {
    const KSizeType oldSize = HeaderOf(*ppBlock).size;
    std::memcpy(pBlock, *ppBlock, oldSize < size ? oldSize : size);
  }
  KMemoryAlignedFree(*ppBlock);
  *ppBlock = pBlock;
  return 0;
}

KResult KMemoryAlignedReallocArray(KSizeType elementSize, void** ppBlock, KInt32 length, KSizeType alignment,
                                   KInt32 offset) {
  KSizeType size, offsetSize;
  K_TRY(MeasureArray(elementSize, length, offset, &size, &offsetSize));
  return KMemoryAlignedRealloc(ppBlock, size, alignment, offsetSize);
}

void KMemoryAlignedFree(void* pBlock) {
  if (pBlock) std::free(HeaderOf(pBlock).raw);
}

KResult KMemoryMoveBytes(void* pDstBlock, const void* pSrcBlock, KSizeType size) {
  if (size == 0) return 0;
  K_NOT_NULL(pDstBlock);
  K_NOT_NULL(pSrcBlock);
  std::memmove(pDstBlock, pSrcBlock, size);
  return 0;
}

KResult KMemoryMove(KSizeType elementSize, void* pDstBlock, const void* pSrcBlock, KInt32 length) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  return KMemoryMoveBytes(pDstBlock, pSrcBlock, size);
}

KResult KMemoryCopy(void* pDstBlock, const void* pSrcBlock, KSizeType size) {
  return KMemoryMoveBytes(pDstBlock, pSrcBlock, size);
}

KResult KMemoryCopyArray(KSizeType elementSize, void* pDstBlock, const void* pSrcBlock, KInt32 length) {
  return KMemoryMove(elementSize, pDstBlock, pSrcBlock, length);
}

KResult KMemoryFill(void* pBlock, KInt32 value, KSizeType size) {
  if (size == 0) return 0;
  K_NOT_NULL(pBlock);
  std::memset(pBlock, value, size);
  return 0;
}

KResult KMemoryClearArray(KSizeType elementSize, void* pBlock, KInt32 length) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  return KMemoryFill(pBlock, 0, size);
}

KResult KMemoryCompare(const void* pBlock1, const void* pBlock2, KSizeType size, KInt32* pResult) {
  K_NOT_NULL(pResult);
  *pResult = 0;
  if (size == 0) return 0;
  K_NOT_NULL(pBlock1);
  K_NOT_NULL(pBlock2);
  const int order = std::memcmp(pBlock1, pBlock2, size);
  *pResult = (order > 0) - (order < 0);
  return 0;
}

KResult KMemoryCopyValues(KSizeType elementSize, KCopyValueProc pCopyValue, const void* pSrcValues,
                          KInt32 srcLength, void** ppDstValues, KInt32* pDstLength, KBoolean allocate) {
  K_NOT_NEGATIVE(srcLength);
  if (srcLength > 0) K_NOT_NULL(pSrcValues);
  KSizeType size;
  K_TRY(KArraySize(elementSize, srcLength, &size));
  K_NOT_NULL(ppDstValues);
  void* pValues = nullptr;
  if (allocate) {
    K_TRY(KMemoryAlloc(size, &pValues));
  } else {
    K_NOT_NULL(pDstLength);
    const KInt32 dstLength = *pDstLength;
    K_NOT_NEGATIVE(dstLength);
    if (!*ppDstValues) return srcLength;
    K_ARGUMENT(dstLength >= srcLength, dstLength, keArgument, "is insufficient");
    pValues = *ppDstValues;
  }
  if (!pCopyValue) {
    if (size) std::memmove(pValues, pSrcValues, size);
  } else if (pValues == pSrcValues && srcLength > 0) {
    return KErrorReportW(keNotSupported, u"Disposable row move is not supported");
  } else {
    for (KSizeType at = 0; at < size; at += elementSize)
      if (const KResult result =
              pCopyValue(static_cast<const char*>(pSrcValues) + at, static_cast<char*>(pValues) + at);
          result < 0) {
        if (allocate) std::free(pValues);
        return result;
      }
  }
  if (allocate) {
    *ppDstValues = pValues;
    if (pDstLength) *pDstLength = srcLength;
  }
  return srcLength;
}

KResult KMemoryCopyValuesAlloc(KSizeType elementSize, KCopyValueProc pCopyValue, const void* pSrcValues,
                               KInt32 srcLength, void** ppDstValues, KInt32* pDstLength) {
  return KMemoryCopyValues(elementSize, pCopyValue, pSrcValues, srcLength, ppDstValues, pDstLength, true);
}

KResult KMemoryCopyValuesTo(KSizeType elementSize, KCopyValueProc pCopyValue, const void* pSrcValues,
                            KInt32 srcLength, void* pDstValues, KInt32 dstLength) {
  return KMemoryCopyValues(elementSize, pCopyValue, pSrcValues, srcLength, &pDstValues, &dstLength, false);
}

KResult KMemoryFreeArrayDisposing(KSizeType elementSize, KDisposeValueProc pDisposeValue, void* pValues,
                                  KInt32 length) {
  KSizeType size;
  K_TRY(KArraySize(elementSize, length, &size));
  K_NOT_NULL(pValues);
  K_NOT_NULL(pDisposeValue);
  for (KSizeType at = 0; at < size; at += elementSize) K_TRY(pDisposeValue(static_cast<char*>(pValues) + at));
  std::free(pValues);
  return 0;
}

KResult KMemoryVirtualAlloc(KSizeType size, void** ppMem) {
  K_NOT_NULL(ppMem);
  *ppMem = nullptr;
  if (const auto error = platform::AllocatePages(size, ppMem))
    return KErrorReportWin32W(error, nullptr, nullptr, u"   at VirtualAlloc\r\n");
  return 0;
}

KResult KMemoryVirtualFree(void* pMem, KSizeType size) {
  K_NOT_NULL(pMem);
  const KSizeType regionSize = platform::SizeOfPages(pMem);
  if (regionSize == 0 || regionSize < size) return KErrorReportW(keFailed);
  if (const auto error = platform::FreePages(pMem))
    return KErrorReportWin32W(error, nullptr, nullptr, u"   at VirtualFree\r\n");
  return 0;
}
