#include "core/base/KStringOperations.h"

#include "tests/KTest.h"

namespace {

constexpr KInt32 all = K_INT_MAX;

std::string Joined(const KText& text, const KText& separators, KInt32 maxCount, KUInt32 flags) {
  HKString* arhParts;
  KInt32 count;
  EXPECT_EQ(KStringSplit(text, separators, maxCount, flags, &arhParts, &count), 0);
  KRef<KString> result;
  EXPECT_EQ(KStringJoin(u"/", arhParts, count, result.Out()), 0);
  KStringFreeArray(arhParts, count);
  return KTestText(result) + " " + std::to_string(count);
}

}  // namespace

TEST(KStringOperationsTest, ComparesWithAndWithoutCase) {
  const auto is = [](auto operation, const KText& text, const KText& value, bool ignoreCase) {
    KBoolean result = false;
    EXPECT_EQ(operation(text, value, ignoreCase, &result), 0);
    return bool(result);
  };
  EXPECT_TRUE(is(KStringEquals, nullptr, u"", false));
  EXPECT_TRUE(is(KStringEqualsW, u"größe", u"GRÖßE", true));
  EXPECT_FALSE(is(KStringEqualsA, "a", "A", false));
  EXPECT_FALSE(is(KStringEquals, u"a", u"ab", true));
  EXPECT_TRUE(is(KStringStartsWithW, u"Core/Error", u"core", true));
  EXPECT_FALSE(is(KStringStartsWithW, u"Co", u"Core", false));
  EXPECT_TRUE(is(KStringEndsWithW, u"image.PNG", u".png", true));
  EXPECT_FALSE(is(KStringEndsWithW, u"g", u".png", true));
}

TEST(KStringOperationsTest, Finds) {
  KInt32 index;
  K_OK(KStringIndexOf(u"abcabc", u"bc", 2, &index));
  EXPECT_EQ(index, 4);
  K_OK(KStringIndexOfW(u"xÄbc", u"äB", true, &index));
  EXPECT_EQ(index, 1);
  K_OK(KStringIndexOfA("abc", "d", true, &index));
  EXPECT_EQ(index, -1);
  K_OK(KStringIndexOfCharFrom(u"a.b.c", u'.', 5, &index));
  EXPECT_EQ(index, -1);
  K_FAILS("-12 startIndex is less than zero (startIndex)", KStringIndexOfCharFrom(u"a", u'a', -1, &index));
  K_FAILS("-12 startIndex is greater than instance length (startIndex)",
          KStringIndexOfCharFrom(u"a", u'a', 2, &index));
}

TEST(KStringOperationsTest, TakesApartAndPutsTogether) {
  EXPECT_EQ(Joined(u"a|b,,c", u"|,", all, 0), "a/b//c 4");
  EXPECT_EQ(Joined(u"||a||b|", u"|", all, kssDropEmpty), "a/b 2");
  EXPECT_EQ(Joined(u"a|b|c", u"|", 2, 0), "a/b|c 2");
  EXPECT_EQ(Joined(u"", u"|", all, 0), " 1");
  EXPECT_EQ(Joined(u"|", u"|", all, kssDropEmpty), " 0");
  EXPECT_EQ(Joined(std::string("a\0b", 3), std::string("\0", 1), all, 0), "a/b 2");

  KRef<KString> text;
  K_OK(KStringSubstring(u"abcdef", 2, 3, text.Out()));
  EXPECT_EQ(KTestText(text), "cde");
  K_OK(KStringSubstringFrom(u"abc", 3, text.Out()));
  EXPECT_EQ(KTestText(text), "");
  K_FAILS("-12 length is out of range (length)", KStringSubstring(u"abc", 2, 2, text.Out()));
  K_OK(KStringReplace(u"aXXbXX", u"XX", u"-", text.Out()));
  EXPECT_EQ(KTestText(text), "a-b-");
  K_FAILS("-10 oldValue is invalid (oldValue)", KStringReplace(u"a", nullptr, u"-", text.Out()));
  K_OK(KStringReplaceChar(u"a,b", u',', u';', text.Out()));
  EXPECT_EQ(KTestText(text), "a;b");
  K_OK(KStringPadLeft(u"7", 3, u'0', text.Out()));
  EXPECT_EQ(KTestText(text), "007");
  K_OK(KStringPadRight(u"abcd", 3, u' ', text.Out()));
  EXPECT_EQ(KTestText(text), "abcd");
  K_OK(KStringCreateRepeatedW(u'=', 200, text.Out()));
  EXPECT_EQ(KTestText(text), std::string(200, '='));
}
