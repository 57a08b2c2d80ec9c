#include "core/services/KStream.h"

#include "core/object/KBuffer.h"
#include "core/services/KMemoryStream.h"
#include "tests/KTest.h"

TEST(KStreamTest, OperationsThatATypeLacksSaySo) {
  KStream stream;
  const std::string expected = "-5 Operation is not implemented";
  KInt32 byte = 7;
  K_FAILS(expected, KStreamReadByte(&stream, &byte));
  EXPECT_EQ(byte, 7);
  K_FAILS(expected, KStreamWrite(&stream, nullptr, 5));
  K_FAILS(expected, KStreamSeek(&stream, 0, KSeekOrigin(9)));
  K_FAILS("-11 hStream is NULL (hStream)", KStreamFlush(nullptr));
}

TEST(KStreamTest, TheNullStreamTakesAllAndHasNothing) {
  KRef<KStream> stream;
  K_OK(KStreamGetNull(stream.Out()));
  K_OK(KStreamWrite(stream, "abc", 3));
  K_OK(KStreamSetLength(stream, 100));
  K_OK(KStreamSeek(stream, 50, KSeekOrigin::Begin));
  KInt64 length = 7, position = 7;
  K_OK(KStreamGetLength(stream, &length));
  K_OK(KStreamGetPosition(stream, &position));
  EXPECT_EQ(length + position, 0);
  KInt32 byte;
  K_OK(KStreamReadByte(stream, &byte));
  EXPECT_EQ(byte, -1);
  char data[4];
  KSizeType read = 7;
  K_OK(KStreamRead(stream, data, sizeof data, &read));
  EXPECT_EQ(read, 0u);
}

TEST(KStreamTest, TellsHowFarItWent) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreate(stream.Out()));
  K_FAILS("-11 hBuffer is NULL (hBuffer)", KStreamWriteBuffer(nullptr, nullptr));
  KRef<KBuffer> buffer;
  K_OK(KBufferCreate(10, buffer.Out()));
  K_OK(KStreamWriteBuffer(stream, buffer));
  KSizeType size;
  K_OK(KStreamGetDistanceFrom(stream, 4, &size));
  EXPECT_EQ(size, 6u);
  K_FAILS("-10 Invalid argument", KStreamGetDistanceFrom(stream, 11, &size));
  EXPECT_EQ(size, 0u);
  K_OK(KStreamGetDistanceFrom(nullptr, 4, &size));
  K_OK(KStreamGetDistanceFrom(stream, -1, &size));
}
