#include "core/services/streams/KStream.h"

#include <unistd.h>

#include <filesystem>
#include <random>

#include "core/object/KBuffer.h"
#include "core/services/streams/KBufferedStream.h"
#include "core/services/streams/KCustomStream.h"
#include "core/services/streams/KFileStream.h"
#include "core/services/streams/KMemoryStream.h"
#include "tests/KTest.h"

namespace {

// Random operations on a stream and on bytes in memory: both must agree all the time.
class Comparison {
 public:
  explicit Comparison(HKStream h) : hStream(h) {}

  void Step() {
    const KSizeType size = KSizeType(Below(Below(4) ? 8 : 50));
    switch (Below(12)) {
      case 0:
      case 1:
      case 2:
      case 3:
        return Write(std::string(size, char('a' + Below(26))));
      case 4:
      case 5:
      case 6:
      case 7:
        return Read(size);
      case 8:
        return ReadByte();
      case 9:
      case 10:
        return Seek(KInt64(Below(int(bytes.size()) + 1)), Below(3));
      default:
        if (!Below(4)) SetLength(KSizeType(Below(200)));
    }
  }

  void Check() {
    KInt64 position, length;
    K_OK(KStreamGetPosition(hStream, &position));
    K_OK(KStreamGetLength(hStream, &length));
    EXPECT_EQ(position, KInt64(at));
    EXPECT_EQ(length, KInt64(bytes.size()));
  }

  std::string bytes;

 private:
  int Below(int limit) { return int(random() % unsigned(limit)); }

  void Write(const std::string& data) {
    K_OK(KStreamWrite(hStream, data.data(), data.size()));
    bytes.replace(at, data.size(), data);
    at += data.size();
  }
  void Read(KSizeType size) {
    std::string data(size, '?');
    KSizeType read;
    K_OK(KStreamRead(hStream, data.data(), size, &read));
    EXPECT_EQ(data.substr(0, read), bytes.substr(at, size));
    at += read;
  }
  void ReadByte() {
    KInt32 byte;
    K_OK(KStreamReadByte(hStream, &byte));
    EXPECT_EQ(byte, at < bytes.size() ? bytes[at] : -1);
    at += byte >= 0;
  }
  void Seek(KInt64 target, int origin) {
    const KInt64 starts[] = {0, KInt64(at), KInt64(bytes.size())};
    K_OK(KStreamSeek(hStream, target - starts[origin], KSeekOrigin(origin)));
    at = KSizeType(target);
  }
  void SetLength(KSizeType length) {
    K_OK(KStreamSetLength(hStream, KInt64(length)));
    bytes.resize(length);
    at = std::min(at, length);
    K_OK(KStreamSetPosition(hStream, KInt64(at)));
  }

  HKStream hStream;
  KSizeType at = 0;
  std::mt19937 random{1};
};

void CompareWithBytes(HKStream hStream, HKStream hInner) {
  Comparison comparison(hStream);
  for (int step = 0; step < 20000 && !testing::Test::HasFailure(); step++) {
    comparison.Step();
    comparison.Check();
  }
  K_OK(KStreamFlush(hStream));
  K_OK(KStreamSetPosition(hInner, 0));
  std::string behind(comparison.bytes.size() + 1, '?');
  KSizeType read;
  K_OK(KStreamRead(hInner, behind.data(), behind.size(), &read));
  EXPECT_EQ(behind.substr(0, read), comparison.bytes);
}

}  // namespace

TEST(KStreamTest, MemoryBehavesLikeBytes) {
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreate(stream.Out()));
  CompareWithBytes(stream, stream);
}

TEST(KStreamTest, ABufferedStreamBehavesLikeBytes) {
  KRef<KMemoryStream> inner;
  K_OK(KMemoryStreamCreate(inner.Out()));
  KRef<KBufferedStream> stream;
  K_OK(KBufferedStreamCreate(inner, 16, stream.Out()));
  CompareWithBytes(stream, inner);
}

TEST(KStreamTest, AFileBehavesLikeBytes) {
  const std::string path =
      std::filesystem::temp_directory_path() / ("k-stream-bytes-" + std::to_string(getpid()));
  KRef<KFileStream> stream, inner;
  K_OK(KFileStreamCreateEx(path, KFileMode::Create, KFileAccess::ReadWrite, KFileShare::ReadWrite, 16,
                           stream.Out()));
  K_OK(KFileStreamCreateWithShare(path, KFileMode::Open, KFileAccess::Read, KFileShare::ReadWrite,
                                  inner.Out()));
  CompareWithBytes(stream, inner);
  std::filesystem::remove(path);
}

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

namespace {

struct Meter {  // a custom stream that counts what is read
  KInt32 calls = 0;
};
KResult ReadMeter(HKStream, void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead, void* pParam) {
  static_cast<Meter*>(pParam)->calls++;
  std::memset(pBuffer, 'm', bufferSize);
  *pSizeRead = bufferSize;
  return 1;
}

}  // namespace

TEST(KStreamTest, ACustomStreamCallsItsOwner) {
  Meter meter;
  KCustomStreamCallbacks callbacks;
  K_OK(KCallbackCreate(ReadMeter, &meter, callbacks.read.Out()));
  callbacks.getLength = callbacks.read;
  KRef<KCustomStream> stream;
  K_OK(KCustomStreamCreate(true, false, false, callbacks, stream.Out()));
  char data[3];
  KSizeType read;
  EXPECT_EQ(KStreamRead(stream, data, 3, &read), 0);
  EXPECT_EQ(std::string(data, read), "mmm");
  KInt64 length;
  K_FAILS("-6 The specified stream does not support seeking", KStreamGetLength(stream, &length));
  K_FAILS("-6 The specified stream does not support writing", KStreamWrite(stream, data, 3));
  KInt32 byte;
  K_FAILS("-5 Operation is not implemented", KStreamReadByte(stream, &byte));
  EXPECT_EQ(meter.calls, 1);
}
