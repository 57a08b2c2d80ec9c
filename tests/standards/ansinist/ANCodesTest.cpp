#include "standards/ansinist/ANDateTime.h"
#include "standards/ansinist/ANFrictionRidge.h"
#include "tests/KTest.h"

TEST(ANVersionTest, IsFourDigits) {
  KVersion version;
  KRef<KString> text;
  K_OK(ANVersionParse("0510", &version));
  EXPECT_EQ(version, KVersion(5, 10));
  K_OK(ANVersionToString(version, text.Out()));
  EXPECT_EQ(KTestText(text), "0510");
  K_FAILS("-13 The specified string is not a valid ANSI/NIST version value", ANVersionParse("050", &version));
}

TEST(ANDateTimeTest, ReadsWhatItWrites) {
  struct Case {
    const char* text;
    bool withTime, zoneOptional, twoDigitYear;
    const char* result;
  };
  const Case cases[] = {
      {"20240229", false, false, false, "20240229000000Z"},
      {"20230229", false, false, false, "-13 Date has invalid value"},
      {"991231", false, false, true, "19991231000000Z"},
      {"791231", false, false, true, "20791231000000Z"},
      {"791231", false, false, false, "-13 Date has incorrect length"},
      {"20240105102030Z", true, false, false, "20240105102030Z"},
      {"20240105102030", true, false, false, "-13 Date has incorrect length"},
      {"20240105102030", true, true, false, "20240105102030Z"},
      {"240105102030Z", true, false, true, "20240105102030Z"},
      {"20240105102030z", true, false, false, "-13 Date has invalid format"},
      {"2024010510203 Z", true, false, false, "-13 Date contains non-digit chars"},
  };
  for (const auto& [text, withTime, zoneOptional, twoDigitYear, expected] : cases) {
    KDateTime value;
    KRef<KString> written;
    const KResult result = ANDateTimeParse(text, withTime, zoneOptional, twoDigitYear, &value);
    if (result >= 0) K_OK(ANDateTimeToString(value, true, written.Out()));
    EXPECT_EQ(result < 0 ? KTestLastError() : KTestText(written), expected) << text;
  }
}

TEST(ANFrictionRidgeTest, CodesDependOnTheVersion) {
  EXPECT_TRUE(ANFBinaryImpressionTypeIsValidInVersion(4, an40));
  EXPECT_FALSE(ANFBinaryImpressionTypeIsValidInVersion(4, an50));
  EXPECT_EQ(ANFImpressionTypeGetMinimalVersion(9), KVersion());
  EXPECT_EQ(ANFImpressionTypeGetMinimalVersionEx(12, an50), an30);
  EXPECT_FALSE(ANFPositionIsAvailableInVersion(0, an20));
  EXPECT_TRUE(ANFMinutiaePositionIsValidInVersion(0, an20));
  EXPECT_EQ(ANFPositionGetMinimalVersion(15), an40);
  EXPECT_EQ(ANFPositionGetMinimalVersion(79), an50);
  EXPECT_FALSE(ANFPositionIsValidInVersion(39, an52));
  EXPECT_TRUE(ANFIsPositionValidForImpressionType(41, 1));  // a finger without contact
  EXPECT_FALSE(ANFIsPositionValidForImpressionType(41, 21));
  EXPECT_FALSE(ANFIsPositionValidForImpressionType(0, 21));
  EXPECT_TRUE(ANFIsPositionValidForImpressionType(10, 86));
}
