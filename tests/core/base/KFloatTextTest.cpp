#include "core/base/KFloatText.h"

#include <cmath>
#include <random>

#include "core/base/KDigits.h"
#include "tests/KTest.h"

namespace {

constexpr KDouble infinity = std::numeric_limits<KDouble>::infinity();

std::string Written(KDouble value, const KText& format = nullptr) {
  KRef<KString> text;
  (void)KCoreInit();
  return KDoubleToStringN(value, format, text.Out()) < 0 ? KTestLastError() : KTestText(text);
}

}  // namespace

TEST(KFloatTextTest, WritesByFormat) {
  constexpr struct {
    KDouble value;
    const KWChar* format;
    const char* text;
  } cases[] = {
      {1.5, u"G", "1.5"},
      {1.5, u"F", "1.50"},
      {1.5, u"D", "1.5"},
      {1.5, u"E", "1.500000000000000E+000"},
      {1.5, u"E2", "1.50E+000"},
      {1.5, u"e2", "1.50e+000"},
      {1.5, u"E2~", "1.5"},
      {1e20, u"G", "1E+20"},
      {1e20, u"D", "100000000000000000000"},
      {123456, u"G", "123456"},
      {1e15, u"G", "1E+15"},
      {0.0001, u"G", "0.0001"},
      {0.00001, u"G", "1E-5"},
      {0.00001, u"D", "0.00001"},
      {0.1234, u"P", "12.34%"},
      {0.1234, u"P0", "12%"},
      {-0.0, u"G", "0"},
      {0, u"P", "0.00%"},
      {-0.001, u"F2", "0.00"},
      {-0.006, u"F2", "-0.01"},
      {0.06, u"F0", "0"},
      {0.6, u"F0", "1"},
      {0.5, u"F0", "0"},
      {999.96, u"F1", "1000.0"},
      {1.25, u"F1", "1.2"},   // an exact half goes to the even digit,
      {1.251, u"F1", "1.3"},  // anything above it up
      {1.35, u"F1", "1.4"},
      {5, u"G+", "+5"},
      {0.1 + 0.2, u"", "0.3"},
      {9.95, u"", "9.95"},
      {5e-324, u"", "5E-324"},
      {1.7976931348623157e308, u"E3", "1.798E+308"},
      {7.6377461897661405, u"", "7.637746189766141"},  // by what it is, not by its shortest text
      {infinity, u"G!", "Infinity"},
      {infinity, u"G!+", "+Infinity"},
      {-infinity, u"P!", "-Infinity"},
      {std::numeric_limits<KDouble>::quiet_NaN(), u"G!+", "NaN"},
      {std::numeric_limits<KDouble>::quiet_NaN(), u"G", "-10 value is invalid (value)"},
      {infinity, u"G", "-10 value is invalid (value)"},
      {1, u"X", "-13 Invalid floating-point number format string (szFormat)"},
  };
  for (const auto& c : cases) EXPECT_EQ(Written(c.value, c.format), c.text);
  KRef<KString> text;
  K_OK(KSingleToStringN(0.1f, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "0.1");
  K_OK(KSingleToStringN(16777216.f, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "1.677722E+7");
}

TEST(KFloatTextTest, ReadsByFormat) {
  constexpr struct {
    const KWChar *text, *format;
    KDouble value;
  } cases[] = {
      {u" 1.5 ", u"", 1.5},
      {u"0.1", u"", 0.1},
      {u".5", u"D", 0.5},
      {u"5.", u"D", 5},
      {u"-3", u"D+", -3},
      {u"1.5e-3", u"E", 0.0015},
      {u"50%", u"P", 0.5},
      {u"50", u"P", 0.5},
      {u"-INFINITY", u"G!", -infinity},
      {u"1.7976931348623157e308", u"", 1.7976931348623157e308},
      {u"1e-325", u"", 0},
      {u"1e-310", u"", 1e-310},
      {u"99999999999999999", u"", 1e17},
      {u"00000000000000000000000000000000000000000000000001", u"", 1},
      // Just above the middle of two doubles, and the difference comes late.
      {u"9007199254740993.0000000000000000000000000000000000001", u"", 9007199254740994},
  };
  for (const auto& c : cases) {
    KDouble value;
    K_OK(KDoubleParseN(c.text, c.format, &value));
    EXPECT_EQ(value, c.value) << KToNarrow(c.text);
  }
  KDouble value;
  K_OK(KDoubleParseN(u"-nan", u"G!", &value));
  EXPECT_TRUE(KDoubleIsNaN(value) && !std::signbit(value));
  K_OK(KDoubleParseN(std::u16string(u"0.") + std::u16string(400, u'0') + u"1", nullptr, &value));
  EXPECT_EQ(value, 0);
}

TEST(KFloatTextTest, TellsWhatIsWrongWithAText) {
  constexpr struct {
    const KWChar *text, *format;
    const char* error;
  } cases[] = {
      {u" 1.5 ", u"D", "-13 Leading whitespace is not allowed"},
      {u"1.5 ", u"D", "-13 Trailing whitespace is not allowed"},
      {u"-3", u"D", "-13 Sign is not allowed"},
      {u"1e5", u"D", "-13 Number string ending either is not exponent or exponential form is not allowed"},
      {u"1e", u"G", "-13 Number exponent is not a valid integer string"},
      {u"1.2.3", u"", "-13 Unexpected period"},
      {u".", u"", "-13 No integer or fraction digits found in string"},
      {u"Inf", u"G!", "-13 No integer or fraction digits found in string"},
      {u"nan", u"G", "-13 NaN is not allowed"},
      {u"Infinity", u"G", "-13 Infinity is not allowed"},
      {u"1\xFF11", u"", "-13 Non-ASCII character inside string"},
      {u"1.8e308", u"", "-8 Value is either to small or to large"},
      {u"1e-326", u"", "-8 Value is either to small or to large"},
      {u"1e99999999999", u"", "-13 Number exponent is not a valid integer string"},
  };
  for (const auto& c : cases) {
    KDouble value = 1;
    KBoolean isRead = true;
    K_FAILS(c.error, KDoubleParseN(c.text, c.format, &value));
    K_OK(KDoubleTryParseN(c.text, c.format, &value, &isRead));
    EXPECT_FALSE(isRead);
    EXPECT_EQ(value, 0);
  }
  KSingle single;
  K_FAILS("-8 Value is either to small or to large", KSingleParseN(u"3.5e38", nullptr, &single));
  K_FAILS("-13 Invalid floating-point number parse format string (szFormat)",
          KSingleParseN(u"1", u"H", &single));
}

TEST(KFloatTextTest, ReadsWhatItHasWritten) {
  using Doubles = std::numeric_limits<KDouble>;
  for (const KDouble value : {Doubles::max(), 1.2345e308, Doubles::min(), Doubles::denorm_min()}) {
    KDouble read;
    K_OK(KDoubleParseN(Written(value), nullptr, &read));
    EXPECT_DOUBLE_EQ(read, value);
  }
  for (const KSingle value : {std::numeric_limits<KSingle>::max(), 3.0419e38f, 1.5e-45f}) {
    KRef<KString> text;
    KSingle read;
    K_OK(KSingleToStringN(value, nullptr, text.Out()));
    K_OK(KSingleParseN(text, nullptr, &read));
    EXPECT_NEAR(read, value, value * 1e-6) << KTestText(text);
  }
}

TEST(KFloatTextTest, TextsOfFifteenDigitsComeBackAsTyped) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 20000; i++) {
    std::string text = std::to_string(random() % 1000000000000000);
    text.insert(random() % text.size(), ".");
    while (text[0] == '0') text.erase(0, 1);
    while (text.back() == '0') text.pop_back();
    if (text.front() == '.') text.insert(0, "0");
    if (text.back() == '.') text.pop_back();
    KDouble value;
    K_OK(KDoubleParseN(text, nullptr, &value));
    ASSERT_EQ(value, std::strtod(text.c_str(), nullptr)) << text;
    ASSERT_EQ(Written(value, u"D"), text);
  }
}

TEST(KFloatTextTest, RoundsDigits) {
  const auto rounded = [](std::vector<KUInt8> digits, KInt32 exponent, KInt32 position) {
    EXPECT_EQ(KDigitsRound(digits.data(), KInt32(digits.size()), &exponent, position), 0);
    std::string text;
    for (const KUInt8 digit : digits) text += char('0' + digit);
    return text + " " + std::to_string(exponent);
  };
  EXPECT_EQ(rounded({1, 2, 5}, 0, 1), "120 0");
  EXPECT_EQ(rounded({1, 3, 5}, 0, 1), "140 0");
  EXPECT_EQ(rounded({1, 2, 5, 1}, 0, 1), "1300 0");
  EXPECT_EQ(rounded({9, 9, 6}, 0, 1), "100 1");
  EXPECT_EQ(rounded({0, 0, 4}, 0, 0), "000 0");
  EXPECT_EQ(rounded({6}, 0, -1), "1 1");
  EXPECT_EQ(rounded({5}, 0, -1), "0 0");
  EXPECT_EQ(rounded({9}, 0, -2), "0 0");
  EXPECT_EQ(rounded({0, 4, 2}, 3, 5), "420 2");
  KInt32 exponent = 0;
  K_FAILS("-11 arDigits is NULL (arDigits)", KDigitsRound(nullptr, 1, &exponent, 0));
}

TEST(KFloatTextTest, GivesAndTakesDigits) {
  KUInt8 digits[18];
  KBoolean isNegative;
  KInt32 exponent;
  K_OK(KDoubleGetDigits(-0.05, digits, 18, &isNegative, &exponent));
  EXPECT_TRUE(isNegative);
  EXPECT_EQ(exponent, -2);
  EXPECT_EQ(digits[0], 5);
  KDouble value;
  K_OK(KDoubleFromDigits(digits, 18, exponent + 1, isNegative, &value));
  EXPECT_EQ(value, -0.05);
  K_FAILS("-12 digitsLength is to small", KDoubleGetDigits(1, digits, 15, &isNegative, &exponent));
  K_FAILS("-8 Value is either to small or to large", KDoubleFromDigits(digits, 1, 309, false, &value));
  K_OK(KDoubleFromDigits(digits, 1, std::numeric_limits<KInt32>::min(), false, &value));
  EXPECT_EQ(value, 0);
  const KUInt8 zeros[20] = {};
  K_OK(KDoubleFromDigits(zeros, 20, 3, false, &value));
  EXPECT_EQ(value, 0);
}
