#include "core/base/KBase64.h"

#include "tests/KTest.h"

static std::string Encode(std::string_view data, bool lines = false) {
  std::u16string text(data.size() * 2 + 4, u'?');
  KSizeType length = 0;
  EXPECT_EQ(KBase64EncodeToWide(data.data(), data.size(), lines, text.data(), &length), 0);
  EXPECT_EQ(text[length], u'?');
  return KToNarrow(text.substr(0, length));
}

TEST(KBase64Test, EncodesAndPads) {
  EXPECT_EQ(Encode(""), "");
  EXPECT_EQ(Encode("f"), "Zg==");
  EXPECT_EQ(Encode("fo"), "Zm8=");
  EXPECT_EQ(Encode("foobar"), "Zm9vYmFy");
  EXPECT_EQ(Encode("\xFB\xFF\xBE"), "+/++");
}

TEST(KBase64Test, BreaksLinesBetweenGroups) {
  const std::string line = Encode(std::string(57, 'x'), true);
  EXPECT_EQ(line.size(), 76u);
  EXPECT_EQ(Encode(std::string(58, 'x'), true), line + "\r\neA==");
  EXPECT_EQ(Encode(std::string(114, 'x'), true), line + "\r\n" + line);
}
