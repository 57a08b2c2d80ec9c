#include "core/base/KIntegerText.h"

#include <climits>

#include "tests/KTest.h"

namespace {

template <class T>
std::string Written(const KValueText& text, T value, const KText& format = nullptr) {
  KRef<KString> result;
  (void)KCoreInit();
  return text.ToString(&value, format, result.Out()) < 0 ? KTestLastError() : KTestText(result);
}

template <class T>
std::string Read(const KValueText& type, const KText& text, const KText& format = nullptr) {
  T value, tried;
  KBoolean isRead;
  (void)KCoreInit();
  const KResult result = type.Parse(text, format, false, &value, nullptr);
  const std::string error = result < 0 ? KTestLastError() : "";
  EXPECT_EQ(type.Parse(text, format, true, &tried, &isRead), 0);
  EXPECT_EQ(isRead, result >= 0);
  EXPECT_EQ(tried, result < 0 ? T() : value);
  return result < 0 ? error : std::to_string(value);
}

}  // namespace

TEST(KIntegerTextTest, WritesByFormat) {
  EXPECT_EQ(Written(KInt32Text, INT_MIN), "-2147483648");
  EXPECT_EQ(Written(KInt32Text, INT_MIN, u"D12"), "-002147483648");
  EXPECT_EQ(Written(KInt32Text, 5, u"D+"), "+5");
  EXPECT_EQ(Written(KInt64Text, LLONG_MIN), "-9223372036854775808");
  EXPECT_EQ(Written(KUInt64Text, ~0ull), "18446744073709551615");
  EXPECT_EQ(Written(KInt16Text, KInt16(-1), u"X"), "FFFF");
  EXPECT_EQ(Written(KInt16Text, KInt16(-1), u"x8"), "0000ffff");
  EXPECT_EQ(Written(KInt16Text, KInt16(-1), u"B+"), std::string(16, '1'));
  EXPECT_EQ(Written(KUInt8Text, KUInt8(0), u"B"), "0");
  EXPECT_EQ(Written(KUInt8Text, KUInt8(9), u"O"), "11");
  EXPECT_EQ(Written(KInt32Text, 0x34333231, u"C"), "1234");
  EXPECT_EQ(Written(KInt32Text, 0x34333231, u"C^"), "4321");
  EXPECT_EQ(Written(KInt32Text, 0x1234, u"C"), "00001234");
  EXPECT_EQ(Written(KUInt16Text, KUInt16(0x41), u"C"), "0041");
  EXPECT_EQ(Written(KInt8Text, KInt8(0), u"C"), "00");
  EXPECT_EQ(Written(KPointerText, KUInt64(0x1A2B)), "00001A2B");
  EXPECT_EQ(Written(KPointerText, KUInt64(0x1A2B), u"g"), "00001a2b");
  EXPECT_EQ(Written(KPointerText, KUInt64(0x1A2B), u"X"), "1A2B");
  EXPECT_EQ(Written(KPointerText, ~KUInt64(0), u"D"), "-1");
  EXPECT_EQ(Written(KInt32Text, 5, u"E"), "-13 Invalid integer number format string (szFormat)");
  EXPECT_EQ(Written(KInt32Text, 5, u"D123"), "-13 Invalid number format modifier character in format string");
}

TEST(KIntegerTextTest, ReadsByFormat) {
  EXPECT_EQ(Read<KInt32>(KInt32Text, u" 42\t"), "42");
  EXPECT_EQ(Read<KInt32>(KInt32Text, "-2147483648"), "-2147483648");
  EXPECT_EQ(Read<KInt64>(KInt64Text, u"-9223372036854775808"), "-9223372036854775808");
  EXPECT_EQ(Read<KInt32>(KInt32Text, u" 42 ", u"D<>"), "42");
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"+7", u"D+"), "7");
  EXPECT_EQ(Read<KUInt32>(KUInt32Text, u"4294967295"), "4294967295");
  EXPECT_EQ(Read<KInt8>(KInt8Text, u"FF", u"X"), "-1");
  EXPECT_EQ(Read<KInt8>(KInt8Text, u"-80", u"X+"), "-128");
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"FFFFFFFF", u"X"), "-1");
  EXPECT_EQ(Read<KUInt8>(KUInt8Text, u"377", u"O"), "255");
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"RGB3", u"C"), std::to_string(0x33424752));
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"3BGR", u"C^"), std::to_string(0x33424752));
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"1234", u"C"), std::to_string(0x34333231));
  EXPECT_EQ(Read<KInt32>(KInt32Text, u"00001234", u"C"), std::to_string(0x1234));
  EXPECT_EQ(Read<KUInt64>(KPointerText, u"1A2B"), std::to_string(0x1A2B));
}

TEST(KIntegerTextTest, TellsWhatIsWrongWithAText) {
  constexpr struct {
    const KValueText& type;
    const KWChar *text, *format;
    const char* error;
  } cases[] = {
      {KInt32Text, u" 42", u"D", "-13 Leading whitespace is not allowed"},
      {KInt32Text, u"42 ", u"D", "-13 Trailing whitespace is not allowed"},
      {KInt32Text, u"1 2", u"", "-13 Unexpected non-whitespace"},
      {KInt32Text, u"+ 2", u"", "-13 Unexpected non-whitespace"},
      {KInt32Text, u"12a", u"", "-13 Unexpected non-digit character"},
      {KInt32Text, u"--1", u"", "-13 Unexpected non-digit character"},
      {KInt32Text, u"0x10", u"X", "-13 Unexpected non-digit character"},
      {KInt32Text, u"+7", u"D", "-13 Sign is not allowed"},
      {KInt32Text, u"", u"", "-13 No digits found in string"},
      {KInt32Text, u" - ", u"", "-13 No digits found in string"},
      {KInt32Text, u"\xFF11", u"", "-13 Non-ASCII character inside string"},
      {KInt32Text, u"2147483648", u"", "-8 Overflow occurred"},
      {KInt32Text, u"-2147483649", u"", "-8 Overflow occurred"},
      {KInt32Text, u"100000000", u"X", "-8 Overflow occurred"},
      {KInt32Text, u"HI", u"C", "-13 Invalid CC in string"},
      {KInt32Text, u"HELLO", u"C", "-13 Unexpected non-digit character"},
      {KUInt8Text, u"400", u"O", "-8 Overflow occurred"},
      {KUInt32Text, u"-1", u"", "-13 Negative sign character is not allowed"},
      {KUInt32Text, u"4294967296", u"", "-8 Overflow occurred"},
      {KInt64Text, u"9223372036854775808", u"", "-8 Overflow occurred"},
      {KUInt64Text, u"18446744073709551616", u"", "-8 Overflow occurred"},
      {KPointerText, u"-1", u"", "-13 Sign is not allowed"},
  };
  for (const auto& c : cases) {
    KUInt64 value = 1;
    KBoolean isRead = true;
    K_FAILS(c.error, c.type.Parse(c.text, c.format, false, &value, nullptr));
    K_OK(c.type.Parse(c.text, c.format, true, &value, &isRead));
    EXPECT_FALSE(isRead);
    EXPECT_EQ(value, 0u);
  }
}

TEST(KIntegerTextTest, WorksOnBuffersOfTheCaller) {
  KWChar buffer[12] = u"...........";
  EXPECT_EQ(KInt32ToStringW(-123, nullptr, nullptr, 0), 4);
  EXPECT_EQ(KInt32ToStringW(-123, nullptr, buffer, 4), 4);
  EXPECT_STREQ(KToNarrow(buffer).c_str(), "-123.......");
  KAChar narrow[3] = "..";
  K_FAILS("-10 valueLength is insufficient (valueLength)", KInt32ToStringA(-123, nullptr, narrow, 3));
  EXPECT_STREQ(narrow, "..");

  KInt32 value;
  KBoolean isRead;
  K_FAILS("-13 NULL character inside string", KInt32ParseW(u"12", 3, nullptr, &value));
  K_OK(KInt32TryParseA("12", -1, nullptr, &value, &isRead));
  EXPECT_EQ(value, 12);
  K_FAILS("-12 valueLength is less than minus one (valueLength)", KInt32ParseW(u"12", -2, nullptr, &value));
  K_FAILS("-11 arValue is NULL (arValue)", KInt32ParseW(nullptr, 3, nullptr, &value));
  K_FAILS("-13 No digits found in string", KInt32ParseW(nullptr, -1, nullptr, &value));
  K_FAILS("-11 pValue is NULL (pValue)", KInt32ParseN(u"1", nullptr, nullptr));
  K_FAILS("-11 pResult is NULL (pResult)", KInt32TryParseN(u"1", nullptr, &value, nullptr));
  K_FAILS("-13 Invalid integer number parse format string (szFormat)",
          KInt32TryParseN(u"1", u"E", &value, &isRead));
}
