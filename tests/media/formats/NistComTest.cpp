#include "media/formats/NistCom.h"

#include "core/object/KObjectPart.h"
#include "core/services/streams/KObjectSaving.h"
#include "tests/KTest.h"

namespace {

KRef<NistCom> Read(const std::string& text, KSizeType* pSize = nullptr) {
  KRef<KBuffer> buffer;
  KRef<NistCom> nistCom;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KBufferCreateFromPtr(const_cast<char*>(text.data()), text.size(),
                                                           KMemoryType::None, buffer.Out()));
  (void)NistComCreateFromMemory(buffer, 0, pSize, nistCom.Out());
  return nistCom;
}

std::string TextOf(HNistCom hNistCom) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hNistCom, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

std::string ValueOf(HNistCom hNistCom, const char* key) {
  KRef<KString> value;
  EXPECT_PRED_FORMAT1(KTestSucceeded, NistComGetValueN(hNistCom, key, value.Out()));
  return value ? KTestText(value) : "none";
}

}  // namespace

TEST(NistComTest, CountsItsLines) {
  KRef<NistCom> nistCom;
  K_OK(NistComCreate(nistCom.Out()));
  EXPECT_EQ(TextOf(nistCom), "NIST_COM 1\n");
  K_OK(NistComAddValueN(nistCom, u"PPI", u"500"));
  K_OK(NistComAddValueN(nistCom, u"PPI", u"1000"));
  K_OK(NistComAddValueN(nistCom, u"SEX", nullptr));
  EXPECT_EQ(ValueOf(nistCom, "PPI"), "500");
  EXPECT_EQ(ValueOf(nistCom, "SEX"), "");
  EXPECT_EQ(ValueOf(nistCom, "ppi"), "none");
  K_OK(NistComSetValueN(nistCom, u"PPI", u"508"));
  K_OK(NistComSetValueN(nistCom, u"NIST_COM", u"9"));
  EXPECT_EQ(TextOf(nistCom), "NIST_COM 5\nPPI 508\nPPI 1000\nSEX \nNIST_COM 9\n");

  HKObject hClone;
  K_OK(KObjectClone(nistCom, &hClone));
  KRef<NistCom> clone;
  *clone.Out() = static_cast<HNistCom>(hClone);
  K_OK(NistComRemoveItemAt(nistCom, 1));
  EXPECT_EQ(TextOf(nistCom), "NIST_COM 4\nPPI 1000\nSEX \nNIST_COM 9\n");
  K_FAILS("-12 index is out of range (index)", NistComRemoveItemAt(nistCom, 0));
  K_OK(NistComClearItems(nistCom));
  K_OK(NistComClearItems(nistCom));
  EXPECT_EQ(TextOf(nistCom), "NIST_COM 1\n");
  EXPECT_EQ(clone->items.count, 5);
}

TEST(NistComTest, TakesNoTextThatWouldBreakItsLines) {
  KRef<NistCom> nistCom;
  K_OK(NistComCreate(nistCom.Out()));
  K_FAILS("-10 Key is empty", NistComAddValueN(nistCom, u"", u"a"));
  K_FAILS("-13 Key contains whitespace", NistComAddValueN(nistCom, u"A B\u00E9", u"a"));
  K_FAILS("-13 Non-ASCII char in Key", NistComAddValueN(nistCom, u"\u00E9 A", u"a\n"));
  K_FAILS("-13 Value contains whitespace", NistComSetValueN(nistCom, u"A", u"a\n"));
  K_FAILS("-13 Non-ASCII char in Value", NistComSetValueN(nistCom, u"A", u"\u00E9"));
  EXPECT_EQ(nistCom->items.count, 1);
}

TEST(NistComTest, ReadsWhatOthersWrote) {
  const std::pair<std::string, std::string> cases[] = {
      {"NIST_COM 2\nPPI 500\n", "NIST_COM 2\nPPI 500\n"},
      {"NIST_COM 5\r\n\r\n  PPI\t500 dots", "NIST_COM 2\nPPI 500\n"},
      {"NIST_COM 3\nPPI 500\n\nSEX\n", "NIST_COM 3\nPPI 500\nSEX \n"},
      {"NIST_COM 2\nPPI 500\n  \nSEX m\n", "NIST_COM 2\nPPI 500\n"},
  };
  for (const auto& [text, expected] : cases) {
    KSizeType size;
    const KRef<NistCom> nistCom = Read(text, &size);
    ASSERT_NE(nistCom, nullptr) << KTestLastError();
    EXPECT_EQ(TextOf(nistCom), expected);
    EXPECT_EQ(size, text.size());
  }
}

TEST(NistComTest, RefusesOtherTexts) {
  const std::pair<std::string, std::string> cases[] = {
      {"nist_com 2\nPPI 500\n", "-29 Invalid NIST_COM signature"},
      {"\n\n", "-29 Invalid NIST_COM signature"},
      {"NIST_COM\nPPI 500\n", "-29 NIST_COM signature has invalid number of items"},
      {"NIST_COM two\nPPI 500\n", "-29 NIST_COM signature has invalid number of items"},
      {"NIST_COM 3\nPPI 500\n  \nSEX m\n", "-15 Unexpected end of stream"},
  };
  for (const auto& [text, failure] : cases) {
    EXPECT_EQ(Read(text), nullptr);
    EXPECT_EQ(KTestLastError(), failure);
  }
}
