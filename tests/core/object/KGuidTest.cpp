#include "core/object/KGuid.h"

#include "tests/KTest.h"

TEST(KGuidTest, PrintsAndReadsItsForms) {
  const KGuid guid{0x00112233, 0x4455, 0x6677, 0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  const struct {
    const KWChar* format;
    const char* text;
  } cases[] = {
      {nullptr, "00112233-4455-6677-8899-AABBCCDDEEFF"}, {u"D", "00112233-4455-6677-8899-AABBCCDDEEFF"},
      {u"n", "00112233445566778899aabbccddeeff"},        {u"B", "{00112233-4455-6677-8899-AABBCCDDEEFF}"},
      {u"p", "(00112233-4455-6677-8899-aabbccddeeff)"},
  };
  for (const auto& c : cases) {
    KRef<KString> text;
    K_OK(KGuidToString(&guid, c.format, text.Out()));
    EXPECT_EQ(KTestText(text), c.text);
    KGuid read;
    K_OK(KGuidParse(text, &read));
    EXPECT_EQ(read, guid);
  }
  KRef<KString> text;
  K_FAILS("-13 KGuid format string length is greater than one", KGuidToString(&guid, u"DD", text.Out()));
  K_FAILS("-13 Invalid KGuid format character in format string", KGuidToString(&guid, u"x", text.Out()));
  K_FAILS("-11 pValue is NULL (pValue)", KGuidToString(nullptr, nullptr, text.Out()));
}

TEST(KGuidTest, SaysWhyATextIsNone) {
  const struct {
    std::string text;
    const char* error;
  } cases[] = {
      {"", "-13 Invalid GUID length"},
      {"{00000000000000000000000000000000}", "-13 Invalid GUID length"},
      {"{00000000-0000-0000-0000-000000000000)", "-13 Invalid GUID length"},
      {"00000000-0000-0000-0000-00000000000", "-13 Invalid GUID length"},
      {"0000000-00000-0000-0000-000000000000",
       "-13 Dashes are not found or placed in invalid positions in GUID"},
      {"00000000-0000-0000-0000-00000000-000", "-13 Non hex character inside GUID"},
      {"0000000000000000000000000000000g", "-13 Non hex character inside GUID"},
      {std::string(32, '\0'), "-13 NULL character inside string"},
  };
  for (const auto& c : cases) {
    KGuid guid{1};
    K_FAILS(c.error, KGuidParse(c.text, &guid));
    KBoolean isRead = true;
    K_OK(KGuidTryParse(c.text, &guid, &isRead));
    EXPECT_FALSE(isRead) << c.text;
    EXPECT_EQ(guid, KGuid());
  }
}
