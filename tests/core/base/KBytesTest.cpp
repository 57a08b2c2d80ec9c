#include "core/base/KBytes.h"

#include "tests/KTest.h"

TEST(KBytesTest, TurnsBytesAndBitsAround) {
  KUInt64 wide = 0x1122334455667788;
  K_OK(KSwapByteOrderArray64(&wide, &wide, 1));
  EXPECT_EQ(wide, 0x8877665544332211u);
  KUInt16 words[] = {0x1122, 0x3344};
  K_OK(KSwapByteOrderArray16(words, words, 2));
  EXPECT_EQ(words[1], 0x4433);
  EXPECT_EQ(KSwapByteOrderDouble(0x000000000000F03F), 1.0);
  K_OK(KSwapByteOrderArray32(nullptr, nullptr, 0));
  K_FAILS("-12 length is less than zero (length)", KSwapByteOrderArray32(&wide, &wide, -1));
  K_FAILS("-11 pSrcArray is NULL (pSrcArray)", KSwapByteOrderArray32(nullptr, nullptr, 1));

  KUInt8 bytes[] = {0x01, 0x0F, 0xC8};
  K_OK(KByteReverseBitsBuffer(bytes, bytes, 3));
  EXPECT_EQ(bytes[0], 0x80);
  EXPECT_EQ(bytes[1], 0xF0);
  EXPECT_EQ(bytes[2], 0x13);
  K_OK(KBytesInvert(bytes, bytes, 2));
  EXPECT_EQ(bytes[0], 0x7F);
  EXPECT_EQ(bytes[1], 0x0F);
  K_OK(KBytesInvert(bytes, bytes, -1));
  EXPECT_EQ(bytes[0], 0x7F);
}
