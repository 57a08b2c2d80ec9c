#include "core/services/streams/KMemoryStream.h"

#include "tests/KTest.h"

namespace {

KSizeType Capacity(HKMemoryStream hStream) {
  KSizeType capacity = 0;
  EXPECT_EQ(KMemoryStreamGetCapacity(hStream, &capacity), 0);
  return capacity;
}

}  // namespace

TEST(KMemoryStreamTest, GrowsInSteps) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreate(stream.Out()));
  K_OK(KStreamWriteByte(stream, 1));
  EXPECT_EQ(Capacity(stream), 256u);
  const std::string text(300, 'x');
  K_OK(KStreamWrite(stream, text.data(), text.size()));
  EXPECT_EQ(Capacity(stream), 512u);
  K_OK(KStreamSetLength(stream, 1100));
  EXPECT_EQ(Capacity(stream), 1280u);
  const auto bytes = KBufferBytes(stream->buffer);
  EXPECT_EQ(bytes[300], 'x');
  for (int i = 301; i < 1100; i++) ASSERT_EQ(bytes[i], 0) << i;
  K_FAILS("-8 Overflow occurred", KStreamSetLength(stream, 1ll << 32));
  K_FAILS("-12 value is less than KMemoryStream length (value)", KMemoryStreamSetCapacity(stream, 1099));
  EXPECT_EQ(stream->length, 1100);
}

TEST(KMemoryStreamTest, ShortenedBytesDontComeBack) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreate(stream.Out()));
  K_OK(KStreamWrite(stream, "secret", 6));
  K_OK(KStreamSetLength(stream, 1));
  K_OK(KStreamSetLength(stream, 6));
  EXPECT_EQ(std::string(reinterpret_cast<char*>(KBufferBytes(stream->buffer).data()), 6),
            std::string("s\0\0\0\0\0", 6));
}

TEST(KMemoryStreamTest, BeyondTheEndThereIsNothing) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreate(stream.Out()));
  K_OK(KStreamWrite(stream, "abc", 3));
  K_OK(KStreamSeek(stream, 2, KSeekOrigin::End));
  EXPECT_EQ(stream->position, 5);
  char data[4];
  KSizeType read = 7;
  K_OK(KStreamRead(stream, data, sizeof data, &read));
  EXPECT_EQ(read, 0u);
  KInt32 byte;
  K_OK(KStreamReadByte(stream, &byte));
  EXPECT_EQ(byte, -1);
  K_FAILS("-14 Can not write beyond the end of the memory stream", KStreamWrite(stream, "d", 1));
  K_FAILS("-14 Can not write byte beyond the end of the memory stream", KStreamWriteByte(stream, 'd'));
  K_FAILS("-14 Can not seek before the start of the KMemoryStream",
          KStreamSeek(stream, -6, KSeekOrigin::Current));
  K_FAILS("-8 Overflow occurred",
          KStreamSeek(stream, std::numeric_limits<KInt64>::max(), KSeekOrigin::Current));
  K_FAILS("-16 origin is an invalid enum value (origin)", KStreamSeek(stream, 0, KSeekOrigin(3)));
  K_FAILS("-12 value is less than zero (value)", KStreamSetPosition(stream, -1));
  EXPECT_EQ(stream->position, 5);
}

TEST(KMemoryStreamTest, LeavesAHandedOutBufferAlone) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreateWithCapacity(3, stream.Out()));
  K_OK(KStreamWrite(stream, "abc", 3));
  KRef<KBuffer> buffer;
  K_OK(KMemoryStreamGetBuffer(stream, buffer.Out()));
  K_OK(KStreamWrite(stream, "def", 3));
  K_OK(KStreamSetPosition(stream, 0));
  K_OK(KStreamWrite(stream, "x", 1));
  stream = nullptr;
  EXPECT_EQ(std::string(static_cast<char*>(buffer->ptr), buffer->size), "abc");
}

TEST(KMemoryStreamTest, ACallersMemoryDoesntGrow) {
  char memory[] = "&abcdef";
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreateFromMemory(memory + 1, 6, KFileAccess::ReadWrite, false, stream.Out()));
  K_OK(KStreamSetPosition(stream, 4));
  K_FAILS("-7 KMemoryStream capacity can not be changed", KStreamWrite(stream, "xyz", 3));
  EXPECT_EQ(stream->position, 4);
  EXPECT_STREQ(memory + 1, "abcdef");
  K_OK(KStreamWrite(stream, "xy", 2));
  EXPECT_STREQ(memory + 1, "abcdxy");
  KRef<KBuffer> buffer;
  K_FAILS("-7 KMemoryStream buffer is not exposable", KMemoryStreamGetBuffer(stream, buffer.Out()));
  K_OK(KMemoryStreamSetPositionPtr(stream, memory + 2));
  EXPECT_EQ(stream->position, 1);
  K_FAILS("-14 Can not set position pointer before the start of the KMemoryStream",
          KMemoryStreamSetPositionPtr(stream, memory));

  K_OK(KMemoryStreamCreateFromMemory(memory, 6, KFileAccess::Read, false, stream.Out()));
  K_FAILS("-6 The specified stream does not support writing", KStreamWriteByte(stream, 1));
  K_OK(KMemoryStreamCreateFromMemory(memory, 6, KFileAccess::Write, false, stream.Out()));
  KInt32 byte;
  K_FAILS("-6 The specified stream does not support reading", KStreamReadByte(stream, &byte));
}
