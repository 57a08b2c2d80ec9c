#include "core/base/KCharacters.h"

#include <clocale>

#include "core/base/KNames.h"
#include "tests/KTest.h"

TEST(KCharactersTest, KnowsLettersOfAllScriptsInEveryLocale) {
  std::setlocale(LC_ALL, "C");
  EXPECT_TRUE(KWCharIsLetter(u'ж') && KWCharIsLower(u'ж') && KWCharIsUpper(u'Ж') && !KWCharIsUpper(u'ж'));
  EXPECT_EQ(KWCharToUpper(u'é'), u'É');
  EXPECT_EQ(KWCharToLower(u'Ω'), u'ω');
  EXPECT_EQ(KWCharToUpper(u'['), u'[');
  EXPECT_TRUE(KWCharIsWhiteSpace(u'\x2003') && KWCharIsWhiteSpace(u'\t') && !KWCharIsWhiteSpace(u'_'));
  EXPECT_FALSE(KACharIsLetter('\xE9'));
  EXPECT_EQ(KACharToUpper('z'), 'Z');
}

TEST(KCharactersTest, ConvertsDigits) {
  EXPECT_EQ(KCharFromHexDigit(11, true), 'b');
  EXPECT_EQ(KCharFromHexDigit(11, false), 'B');
  EXPECT_EQ(KCharFromHexDigit(16, false), '\0');
  EXPECT_EQ(KACharToHexDigit('g'), -1);
  EXPECT_EQ(KWCharToHexDigit(u'F'), 15);
  EXPECT_EQ(KWCharToHexDigit(u'\x10'), -1);
  EXPECT_FALSE(KWCharIsDigit(u'\xFF11'));
  EXPECT_EQ(KWCharToBinaryDigit(u'2'), -1);
}

TEST(KNamesTest, BooleansAndCharactersReadAndPrint) {
  KRef<KString> text;
  KBoolean boolean, isRead;
  K_OK(KBooleanToStringN(true, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "True");
  K_OK(KBooleanParseN(text, nullptr, &boolean));
  EXPECT_TRUE(boolean);
  K_OK(KBooleanTryParseN(u"yes", nullptr, &boolean, &isRead));
  EXPECT_FALSE(boolean || isRead);
  KWChar character;
  K_OK(KWCharParseN("\xE2\x82\xAC", nullptr, &character));
  EXPECT_EQ(character, u'€');
  K_FAILS("-13 The string is not a single character", KWCharParseN(u"ab", nullptr, &character));
}
