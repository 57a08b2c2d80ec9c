#include "core/services/streams/KHash.h"

#include <numeric>
#include <vector>

#include "core/services/streams/KCrc32.h"
#include "core/services/streams/KCrc32C.h"
#include "core/services/streams/KMd5.h"
#include "core/services/system/KProcessorInfo.h"
#include "tests/KTest.h"

namespace {

KUInt32 HashOf(KInt32 type, std::initializer_list<std::string_view> parts) {
  KHashContext context;
  KUInt32 result = 0;
  EXPECT_EQ(KHashInit(&context, type, nullptr, 0), 0);
  for (const auto part : parts) EXPECT_EQ(KHashUpdate(&context, part.data(), part.size()), 0);
  EXPECT_EQ(KHashFinish(&context, &result, type == khtCrc16 ? 2 : 4), 0);
  return result;
}

std::vector<KUInt8> Pattern(KSizeType size) {
  std::vector<KUInt8> bytes(size);
  KUInt32 state = 1;
  for (KUInt8& byte : bytes) byte = KUInt8((state = state * 1664525 + 1013904223) >> 24);
  return bytes;
}

std::string Decoded(const char* text) {  // the bytes, or the error
  KRef<KBuffer> buffer;
  (void)KCoreInit();
  if (KHashBase64Decode(text, buffer.Out()) < 0) return KTestLastError();
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST(KHashTest, GivesThePublishedCheckValues) {
  const struct {
    KInt32 type;
    KUInt32 check;
  } cases[] = {{khtCrc16, 0x29B1}, {khtCrc32, 0xCBF43926}, {khtCrc32C, 0xE3069283}};
  for (const auto& c : cases) {
    EXPECT_EQ(HashOf(c.type, {"123456789"}), c.check) << c.type;
    EXPECT_EQ(HashOf(c.type, {"1", {}, "2345", "6789"}), c.check) << c.type;
  }
  KInt32 crc;
  K_OK(KHashBufferCrc16("123456789", 9, &crc));
  EXPECT_EQ(crc, 0x29B1);
  EXPECT_EQ(KCrc32Compute("123456789", 9), 0xCBF43926);
  EXPECT_EQ(KCrc32Compute("123456789", 0), 0u);
  EXPECT_EQ(KCrc32Compute(nullptr, 9), 0u);
}

TEST(KHashTest, Md5GivesThePublishedHashes) {
  EXPECT_EQ(KMd5ToText(""), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(KMd5ToText("message digest"), "f96b697d7cb7938d525a2f31aaf161d0");
  const std::string digits =
      "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
  EXPECT_EQ(KMd5ToText(digits), "57edf4a22be3c955ac49da2e2107b67a");
}

TEST(KHashTest, Murmur2PassesItsAuthorsVerification) {  // hashes of all lengths, hashed again
  std::vector<KUInt8> key(256);
  std::iota(key.begin(), key.end(), 0);
  std::vector<KUInt32> hashes(256);
  for (KUInt32 i = 0; i < 256; i++) K_OK(KHashBufferMurmur2(key.data(), i, 256 - i, &hashes[i]));
  KUInt32 result;
  K_OK(KHashBufferMurmur2(hashes.data(), 1024, 0, &result));
  EXPECT_EQ(result, 0x27864C1Eu);
}

TEST(KHashTest, TheProcessorAndTheTableAgree) {
  KBoolean isSupported;
  K_OK(KProcessorInfoIsSupported(kpfCrc32, &isSupported));
  if (!isSupported) GTEST_SKIP();
  const auto bytes = Pattern(30000);
  for (KSizeType size = 0; size < 29000; size += size < 40 ? 1 : 397)
    for (KSizeType start = 0; start < 9; start++) {
      const KUInt32 expected = KCrc32CByTable(0x12345678, &bytes[start], size);
      ASSERT_EQ(KProcessorCrc32CUpdate(0x12345678, &bytes[start], size), expected) << start << ' ' << size;
      ASSERT_EQ(KCrc32C(0x12345678, &bytes[start], size), expected);
    }
}

TEST(KHashTest, ContextsAreCheckedAndEnd) {
  KHashContext context;
  KUInt32 value = 0xFFFFFFFF, result;
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KHashUpdate(&context, &value, 4));
  K_FAILS("-16 type is an invalid enum value (type)", KHashInit(&context, 4, nullptr, 0));
  K_FAILS("-12 seedSize is out of range (seedSize)", KHashInit(&context, khtCrc16, &value, 4));
  K_OK(KHashInit(&context, khtCrc32, &value, 4));
  K_OK(KHashUpdate(&context, "123456789", 9));
  K_FAILS("-12 resultSize is out of range (resultSize)", KHashFinish(&context, &result, 5));
  K_OK(KHashFinish(&context, &result, 4));
  EXPECT_EQ(result, 0xCBF43926);
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KHashFinish(&context, &result, 4));
}

TEST(KHashTest, DecodesBase64) {
  const struct {
    const char *text, *expected;
  } cases[] = {
      {"QQ==", "A"},
      {"QUI=", "AB"},
      {"QUJD", "ABC"},
      {" Q\r\nUJ\tDRA= \r\n= \n", "ABCD"},
      {" ", ""},
      {"", "-10 hBase64Hash is NULL or an empty string (hBase64Hash)"},
      {"QQ", "-13 Bad Base64 char array length"},
      {"QQ=", "-13 Bad Base64 char array length"},
      {"QUI==", "-13 Bad Base64 char array length"},
      {"QQ=Q", "-13 Bad Base64 char"},
      {"QQ==QUJD", "-13 Bad Base64 char"},
      {"Q===", "-13 Invalid padding calculation"},
      {"QU*D", "-13 Invalid char found"},
      {"QUJ\xC3\xB6", "-13 Invalid char found"},
  };
  for (const auto& c : cases) EXPECT_EQ(Decoded(c.text), c.expected) << c.text;
  KRef<KBuffer> buffer;
  KRef<KString> text;
  K_OK(KHashBase64Decode(u"+/8=", buffer.Out()));
  K_OK(KHashBase64Encode(buffer, text.Out()));
  EXPECT_EQ(KTestText(text), "+/8=");
  KUInt8 bytes[2];
  KInt32 length;
  K_OK(KHashBase64DecodeCharsW(u"QUJD", 4, bytes, 2, &length));
  EXPECT_EQ(length, -1);
}
