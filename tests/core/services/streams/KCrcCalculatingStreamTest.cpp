#include "core/services/streams/KCrcCalculatingStream.h"

#include "core/services/streams/KMemoryStream.h"
#include "tests/KTest.h"

TEST(KCrcCalculatingStreamTest, CountsWhatIsSkipped) {
  std::string text = "123456789";
  const auto expected = [&](KSizeType length) {
    KHashContext hash;
    KUInt32 value = 0;
    EXPECT_EQ(KHashInit(&hash, khtCrc32, nullptr, 0), 0);
    EXPECT_EQ(KHashUpdate(&hash, text.data(), length), 0);
    EXPECT_EQ(KHashFinish(&hash, &value, sizeof value), 0);
    return value;
  };
  KRef<KMemoryStream> inner;
  KRef<CrcCalculatingStream> stream;
  K_OK(KMemoryStreamCreateFromMemory(text.data(), text.size(), KFileAccess::Read, false, inner.Out()));
  K_OK(KCrcCalculatingStreamCreate(inner, stream.Out(), khtCrc32));
  const auto check = [&](KSizeType length) {
    KUInt32 value;
    K_OK(KCrcCalculatingStreamGetResult(stream, &value));
    EXPECT_EQ(value, expected(length)) << length;
  };
  KInt32 byte;
  K_OK(KStreamReadByte(stream, &byte));
  EXPECT_EQ(byte, '1');
  check(1);
  K_OK(KStreamSeek(stream, 3, KSeekOrigin::Begin));
  K_OK(KStreamSeek(stream, 1, KSeekOrigin::Current));
  check(4);
  K_FAILS("-7 Only forward seeking is supported", KStreamSetPosition(stream, 3));
  K_FAILS("-7 Only forward seeking is supported", KStreamSeek(stream, -1, KSeekOrigin::Current));
  K_FAILS("-7 Only forward seeking is supported", KStreamSeek(stream, -6, KSeekOrigin::End));
  check(4);
  K_OK(KStreamSeek(stream, -1, KSeekOrigin::End));
  K_OK(KStreamReadByte(stream, &byte));
  EXPECT_EQ(byte, '9');
  check(9);
  KUInt32 value;
  K_OK(KCrcCalculatingStreamGetResult(stream, &value));
  EXPECT_EQ(value, 0xCBF43926);
  K_FAILS("-15 Unexpected end of stream", KStreamSeek(stream, KInt64(1) << 60, KSeekOrigin::Current));
}

TEST(KCrcCalculatingStreamTest, NeedsSomethingToRead) {
  char memory[1];
  KRef<KMemoryStream> inner;
  K_OK(KMemoryStreamCreateFromMemory(memory, 1, KFileAccess::Write, false, inner.Out()));
  KRef<CrcCalculatingStream> stream;
  K_FAILS("-10 InnerStream must be readable (hInnerStream)",
          KCrcCalculatingStreamCreate(inner, stream.Out(), khtCrc32));
}
