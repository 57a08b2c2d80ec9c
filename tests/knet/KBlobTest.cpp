#include "knet/KBlob.h"

#include "core/services/streams/KMemoryStream.h"
#include "knet/KBlobStorage.h"
#include "tests/KTest.h"

namespace {

// Numbers of any widths, one behind the other.
template <class... T>
std::string Stored(T... numbers) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
  return bytes;
}

KResult Load(std::string bytes, HKBlob* phBlob) {
  KRef<KMemoryStream> stream;
  KRef<KBinaryReader> reader;
  K_TRY(KMemoryStreamCreateFromMemory(bytes.data(), bytes.size(), KFileAccess::Read, false, stream.Out()));
  K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
  return KBlobLoadProc(reader, KUInt32(bytes.size()), phBlob);
}

std::string Save(HKBlob hBlob) {
  KRef<KMemoryStream> stream;
  KRef<KBinaryWriter> writer;
  EXPECT_GE(KMemoryStreamCreate(stream.Out()), 0);
  EXPECT_GE(KBinaryWriterCreate(stream, KByteOrder::LittleEndian, writer.Out()), 0);
  EXPECT_GE(KBlobWrite(hBlob, writer), 0) << KTestLastError();
  return {static_cast<const char*>(stream->buffer->ptr), KSizeType(stream->length)};
}

std::string Bins(KInt32 count) {
  std::string bytes;
  for (KInt32 i = 0; i < count; i++) bytes += Stored(KSingle(i) / 2);
  return bytes;
}

}  // namespace

TEST(KBlobTest, HasUpTo11Dimensions) {
  KRef<KBlob> blob;
  K_OK(KBlobCreate({}, blob.Out()));
  EXPECT_EQ(KBlobValues(blob).size(), 1u);
  K_OK(KBlobCreate({1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 3}, blob.Out()));
  EXPECT_TRUE(std::ranges::equal(KBlobValues(blob), std::vector<KSingle>(6)));
  K_FAILS("-1 Supports only 0D to 11D shapes", KBlobCreate({1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, blob.Out()));
  K_FAILS("-1 Supports only positive shape values", KBlobCreate({2, 0}, blob.Out()));
  K_FAILS("-8 Overflow occurred", KBlobCreate({0x10000, 0x10000, 2}, blob.Out()));
}

TEST(KBlobTest, IsLikeAllOfItsShape) {
  KRef<KBlob> blob, other;
  KRef<KObject> clone;
  K_OK(KBlobCreate({2, 3}, blob.Out()));
  K_OK(KBlobCreate({3, 2}, other.Out()));
  KBlobValues(blob)[5] = 1;
  K_OK(KObjectClone(blob, clone.Out()));
  EXPECT_TRUE(std::ranges::equal(KBlobValues(static_cast<HKBlob>(HKObject(clone))), std::vector<KSingle>(6)));
  EXPECT_TRUE(KMeansTheSame(blob, clone));
  EXPECT_FALSE(KMeansTheSame(blob, other));
}

TEST(KBlobTest, IsStoredInFewerBits) {
  const std::string ofThree = Stored(1, 3);
  const struct {
    std::string bytes;
    std::vector<KSingle> values;
    bool isSavedSo = true;
  } cases[] = {
      {ofThree + Stored(0, 1.f, -2.f, 0.5f), {1, -2, 0.5f}},
      {ofThree + Stored(1, 16) + Bins(16) + "\x3F\x20", {1.5f, 7.5f, 1}},
      {ofThree + Stored(1, 256) + Bins(256) + std::string("\xFF\0\2", 3), {127.5f, 0, 1}},
      {ofThree + Stored(2, KUInt16(0x3C00), KUInt16(0xC000), KUInt16(0x3800)), {1, -2, 0.5f}, false},
  };
  for (const auto& c : cases) {
    KRef<KBlob> blob;
    K_OK(Load(c.bytes, blob.Out()));
    EXPECT_TRUE(std::ranges::equal(KBlobValues(blob), c.values));
    if (c.isSavedSo) EXPECT_EQ(Save(blob), c.bytes);
    for (KSizeType size = 0; size < c.bytes.size(); size++)
      EXPECT_LT(Load(c.bytes.substr(0, size), blob.Out()), 0);
    (void)KTestLastError();
  }
}

TEST(KBlobTest, RefusesDamagedTensors) {
  const char* const wrongFormat = "-29 File or stream format is invalid";
  const struct {
    std::string bytes;
    const char* failure;
  } cases[] = {
      {Stored(1, 3, 3, 0, 0, 0), "-5 Operation is not implemented"},
      {Stored(1, 3, 1, 8) + Bins(8), "-5 Quantization into this number of bins is not implemented"},
      {Stored(1, 3, 0, 0, 0), wrongFormat},
      {Stored(1, 0x70000000, 0, 0, 0), wrongFormat},
      {Stored(-1, 0), wrongFormat},
      {Stored(0x10000000, 0), wrongFormat},
  };
  for (const auto& c : cases) {
    KRef<KBlob> blob;
    K_FAILS(c.failure, Load(c.bytes, blob.Out()));
  }
}
