#include "core/base/KMemory.h"

#include <cstring>

#include "tests/KTest.h"

TEST(KMemoryTest, AlignedBlocksStandWhereAsked) {
  struct Case {
    KSizeType size, alignment, offset;
  };
  for (const Case& c :
       {Case{100, 16, 0}, Case{100, 16, 4}, Case{64, 64, 64}, Case{10, 4096, 7}, Case{0, 8, 0}}) {
    void* pBlock;
    K_OK(KMemoryAlignedAllocZeroed(c.size, c.alignment, c.offset, &pBlock));
    EXPECT_EQ((reinterpret_cast<std::uintptr_t>(pBlock) + c.offset) % c.alignment, 0u);
    std::memset(pBlock, 0xAB, c.size);
    KMemoryAlignedFree(pBlock);
  }
  void* pBlock;
  K_FAILS("-10 alignment must be power of 2", KMemoryAlignedAlloc(8, 3, 0, &pBlock));
  K_FAILS("-10 offset is invalid (offset)", KMemoryAlignedAlloc(8, 4, 9, &pBlock));
  K_FAILS("-8 Overflow occurred", KMemoryAlignedAlloc(K_UINT_MAX - 8, 16, 0, &pBlock));
}

TEST(KMemoryTest, AFailedReallocationKeepsTheBlock) {
  void* pBlock;
  K_OK(KMemoryAlignedAlloc(4, 16, 0, &pBlock));
  std::memcpy(pBlock, "kept", 4);
  K_FAILS("-8 Overflow occurred", KMemoryAlignedRealloc(&pBlock, K_UINT_MAX, 16, 0));
  EXPECT_EQ(std::memcmp(pBlock, "kept", 4), 0);
  K_OK(KMemoryAlignedRealloc(&pBlock, 2, 16, 0));
  EXPECT_EQ(std::memcmp(pBlock, "ke", 2), 0);
  K_OK(KMemoryAlignedRealloc(&pBlock, 0, 16, 0));
  EXPECT_EQ(pBlock, nullptr);
}

TEST(KMemoryTest, ArraySizesAreChecked) {
  void* pBlock = nullptr;
  K_FAILS("-12 elementSize is zero (elementSize)", KMemoryAllocArray(0, -1, &pBlock));
  K_FAILS("-12 length is less than zero (length)", KMemoryAllocArray(4, -1, &pBlock));
  K_FAILS("-8 Overflow occurred", KMemoryAllocArray(4, 0x40000000, &pBlock));
  K_FAILS("-8 Overflow occurred", KMemoryAlloc(K_MAX_BLOCK_SIZE + 1, &pBlock));
  K_FAILS("-11 ppBlock is NULL (ppBlock)", KMemoryAllocArray(4, 1, nullptr));
}

TEST(KMemoryTest, ComparesUnsignedBytes) {
  KInt32 order;
  K_OK(KMemoryCompare("abcd", "abce", 4, &order));
  EXPECT_EQ(order, -1);
  K_OK(KMemoryCompare("\x80", "\x7F", 1, &order));
  EXPECT_EQ(order, 1);
  K_OK(KMemoryCompare(nullptr, nullptr, 0, &order));
  EXPECT_EQ(order, 0);
}

TEST(KMemoryTest, ValuesAreCopiedAllOrNot) {
  const KInt32 source[] = {1, 2, 3};
  KInt32 target[3] = {};
  EXPECT_EQ(KMemoryCopyValuesTo(4, nullptr, source, 3, nullptr, 0), 3);  // only asked how many
  EXPECT_EQ(KMemoryCopyValuesTo(4, nullptr, source, 3, target, 3), 3);
  EXPECT_EQ(target[2], 3);
  K_FAILS("-10 dstLength is insufficient (dstLength)", KMemoryCopyValuesTo(4, nullptr, source, 3, target, 2));
  const KCopyValueProc failOnTwo = [](const void* pSource, void* pTarget) -> KResult {
    std::memcpy(pTarget, pSource, 4);
    return *static_cast<const KInt32*>(pSource) == 2 ? keFailed : 0;
  };
  void* pValues = nullptr;
  EXPECT_EQ(KMemoryCopyValuesAlloc(4, failOnTwo, source, 3, &pValues, nullptr), keFailed);
  EXPECT_EQ(pValues, nullptr);
  K_FAILS("-6 Disposable row move is not supported", KMemoryCopyValuesTo(4, failOnTwo, target, 3, target, 3));
}

TEST(KMemoryTest, PagesAreFreedByTheirBaseOnly) {
  void* pMem;
  K_OK(KMemoryVirtualAlloc(100000, &pMem));
  static_cast<char*>(pMem)[99999] = 1;
  K_FAILS("-1 Operation failed", KMemoryVirtualFree(static_cast<char*>(pMem) + 4096, 1));
  K_FAILS("-1 Operation failed", KMemoryVirtualFree(pMem, 100001));
  K_OK(KMemoryVirtualFree(pMem, 100000));
}
