#include "core/object/KBuffer.h"

#include <cstring>

#include "tests/KTest.h"

namespace {

KRef<KBuffer> BufferOf(std::string_view text) {
  KRef<KBuffer> buffer;
  EXPECT_EQ(KBufferCreate(text.size(), buffer.Out()), 0);
  EXPECT_EQ(KBufferCopyFrom(buffer, 0, text.data(), text.size()), 0);
  return buffer;
}

std::string TextOf(HKBuffer hBuffer) {
  const auto bytes = KBufferBytes(hBuffer);
  return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST(KBufferTest, APartSharesTheBytesAndKeepsThem) {
  KRef<KBuffer> whole = BufferOf("fingerprint"), part, inner;
  K_OK(KBufferCreateSubBuffer(whole, 6, 5, part.Out()));
  K_OK(KBufferCreateSubBuffer(part, 1, 4, inner.Out()));
  K_OK(KBufferCopyFrom(whole, 7, "a", 1));
  K_FAILS("-7 KBuffer is in use by others", KBufferSetSize(whole, 20));
  whole = part = nullptr;
  EXPECT_EQ(TextOf(inner), "aint");
  K_OK(KBufferSetSize(inner, 2));
  K_FAILS("-7 KBuffer can not grow", KBufferSetSize(inner, 3));
  EXPECT_EQ(TextOf(inner), "ai");
}

TEST(KBufferTest, FreesWhatItWasGiven) {  // the address sanitizer sees what is freed twice or never
  for (const KMemoryType memoryType : {KMemoryType::Default, KMemoryType::Aligned, KMemoryType::None}) {
    char own[16];
    void* ptr = own;
    if (memoryType == KMemoryType::Default) K_OK(KMemoryAlloc(16, &ptr));
    if (memoryType == KMemoryType::Aligned) K_OK(KMemoryAlignedAlloc(16, 64, 0, &ptr));
    KRef<KBuffer> buffer;
    K_FAILS("-16 memoryType is an invalid enum value (memoryType)",
            KBufferCreateFromPtr(ptr, 16, KMemoryType::Custom, buffer.Out()));
    K_OK(KBufferCreateFromPtr(ptr, 16, memoryType, buffer.Out()));
    EXPECT_EQ(buffer->ptr, ptr);
  }
}

TEST(KBufferTest, ResizesAndClones) {
  KRef<KBuffer> buffer = BufferOf("palm");
  KRef<KObject> clone;
  K_OK(KObjectClone(buffer, clone.Out()));
  K_OK(KBufferSetSize(buffer, 100000));
  EXPECT_EQ(TextOf(buffer).substr(0, 4), "palm");
  K_OK(KBufferSetSize(buffer, 0));
  K_OK(KBufferSetSize(buffer, 3));
  EXPECT_EQ(TextOf(static_cast<HKBuffer>(HKObject(clone))), "palm");
}

TEST(KBufferTest, NothingLeavesItsBounds) {
  const char* outside = "-10 offset plus size is greater than KBuffer size";
  KRef<KBuffer> buffer = BufferOf("01234567"), empty, part;
  K_OK(KBufferGetEmpty(empty.Out()));
  char bytes[8];
  K_OK(KBufferCopy(buffer, 0, buffer, 2, 6));  // overlaps
  EXPECT_EQ(TextOf(buffer), "01012345");
  K_FAILS(outside, KBufferCopy(buffer, 3, buffer, 0, 6));
  K_FAILS(outside, KBufferCopy(buffer, 0, buffer, 3, 6));
  K_FAILS(outside, KBufferCopyFrom(buffer, 8, bytes, 1));
  K_FAILS(outside, KBufferCreateSubBuffer(buffer, 2, KSizeType(-1), part.Out()));
  K_FAILS("-10 dstSize is insufficient (dstSize)", KBufferCopyTo(buffer, bytes, 7));
  K_OK(KBufferCopyTo(buffer, bytes, 8));
  EXPECT_EQ(std::memcmp(bytes, "01012345", 8), 0);
  K_OK(KBufferCopyTo(empty, nullptr, 0));
  K_OK(KBufferCopy(empty, 0, buffer, 8, 0));
  K_OK(KBufferCreateSubBuffer(empty, 0, 0, part.Out()));
  K_FAILS("-8 Overflow occurred", KBufferCreate(K_MAX_BLOCK_SIZE + 1, part.Out()));
}
