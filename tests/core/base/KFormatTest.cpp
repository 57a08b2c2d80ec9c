#include "core/base/KFormat.h"

#include "tests/KTest.h"

namespace {

template <class... A>
std::string Formatted(const KText& format, const A&... arguments) {
  KRef<KString> text;
  (void)KCoreInit();
  return KStringFormatW(text.Out(), format, arguments...) < 0 ? KTestLastError() : KTestText(text);
}

}  // namespace

TEST(KFormatTest, TakesEachArgumentAsItsPlaceholderSays) {
  const KRef<KString> none;
  KRef<KString> name;
  K_OK(KStringCreateA("gr\xC3\xBCn", -1, name.Out()));
  EXPECT_EQ(Formatted(u"{{X={US}, Y={US}}}", 3, 4), "{X=3, Y=4}");
  EXPECT_EQ(Formatted(u"{{{NS}}}|{S}|{AS}|{WS}", name, u"wide", "gr\xC3\xBCn", std::u16string(u"text")),
            "{gr\xC3\xBCn}|wide|gr\xC3\xBCn|text");
  EXPECT_EQ(Formatted(u"<{AS}{NS,2}{S}>", static_cast<const KAChar*>(nullptr), none, nullptr), "<  >");
  EXPECT_EQ(Formatted(u"{i} {UI:H8} {BT} {SB} {US} {SH}", -5, -1, 300, 200, -1, 65535),
            "-5 FFFFFFFF 44 -56 65535 -1");
  EXPECT_EQ(Formatted(u"{L} {UL} {ST} {SST}", -5000000000, ~KUInt64(0), KSizeType(5), KSSizeType(-5)),
            "-5000000000 18446744073709551615 5 -5");
  EXPECT_EQ(Formatted(u"{C}{AC} {B}{BL} {R}", u'\x20AC', 'a', KBoolean(true), false, KResult(keOverflow)),
            "\xE2\x82\xAC"
            "a TrueFalse -8");
  EXPECT_EQ(Formatted(u"{D} {D:F1~} {F} {P}", 1.5, 2.04, 0.1f, reinterpret_cast<void*>(0x1A2B)),
            "1.5 2 0.1 00001A2B");
  const KInt16 value = 10;
  EXPECT_EQ(Formatted(u"{V:B} {I}", KInt16TypeOf, &value, sizeof(value), 7), "1010 7");
  KRef<KObject> object;
  K_OK(KCreate(object.Out()));
  EXPECT_EQ(Formatted(u"{O}", object), "KObject");
  EXPECT_EQ(Formatted(u"{UI:H8<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<<}", 255), "000000FF");
  EXPECT_EQ(Formatted(nullptr), "");
}

TEST(KFormatTest, AlignsWithoutCutting) {
  EXPECT_EQ(Formatted(u"{I,5}|{I,-5}|{I,1}|{NS,+4}|{I,4:D2}", 42, 42, 123, KText(u"ab"), 7),
            "   42|42   |123|  ab|  07");
}

TEST(KFormatTest, RefusesWhatIsNoFormat) {
  EXPECT_EQ(Formatted(u"a}b"), "-13 Unexpected right brace found in format string");
  EXPECT_EQ(Formatted(u"{I{I}", 1), "-13 Unexpected left brace found in format string");
  for (const KWChar* format : {u"abc{", u"{I"})
    EXPECT_EQ(Formatted(format, 1), "-13 Enclosing right brace not found in format string");
  for (const KWChar* format : {u"{I,}", u"{I,x}", u"{I, 5}"})
    EXPECT_EQ(Formatted(format, 1), "-13 Alignment is not a valid integer in format string");
  for (const KWChar* format : {u"{}", u"{X}", u"{ I }", u"{:D}"})
    EXPECT_EQ(Formatted(format, 1), "-13 Invalid format type in format string");
  EXPECT_EQ(Formatted(u"{I:Q}", 1), "-13 Invalid number format character in format string");
}

TEST(KFormatTest, RefusesArgumentsThatDoNotFit) {
  const std::string wrongType = "-10 A format argument is not of the type that its placeholder takes";
  EXPECT_EQ(Formatted(u"{V}", KTypeOfProc(nullptr), &wrongType, 1),
            "-10 NULL KTypeOfProc in format arguments");
  EXPECT_EQ(Formatted(u"{I} {I}", 1), "-10 Too few format arguments");
  EXPECT_EQ(Formatted(u"{NS}", 1), wrongType);
  EXPECT_EQ(Formatted(u"{I}", u"text"), wrongType);
  EXPECT_EQ(Formatted(u"{I}", KInt64(1) << 40), "-8 Overflow occurred");
  K_FAILS("-11 phValue is NULL (phValue)", KStringFormatW(nullptr, u""));
}
