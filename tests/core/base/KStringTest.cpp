#include "core/base/KString.h"

#include <thread>
#include <vector>

#include "tests/KTest.h"

TEST(KStringTest, KeepsOneTextInBothWidths) {
  KRef<KString> string;
  K_OK(KStringCreateA("gr\xC3\xBC\xC3\x9F \xF0\x9F\x91\x8D", -1, string.Out()));
  EXPECT_FALSE(KStringHasBufferW(string));
  EXPECT_EQ(KStringViewW(string), u"grüß \U0001F44D");
  KInt32 length;
  K_OK(KStringGetLengthA(string, &length));
  EXPECT_EQ(length, 11);
  K_OK(KStringGetLengthW(string, &length));
  EXPECT_EQ(length, 7);
}

TEST(KStringTest, AReferenceToACallersHeaderIsACopy) {
  KString header;
  HKString hString;
  KWChar text[] = u"text";
  K_OK(KStringInitHeaderW(text, -1, &header, &hString));
  KRef<KString> copy(hString);
  EXPECT_NE(copy, hString);
  text[0] = u'n';
  KStringUnref(hString);
  EXPECT_EQ(KStringViewW(copy), u"text");
  K_FAILS("-10 Value is not NULL terminated", KStringInitHeaderA("abc", 2, &header, &hString));
  K_OK(KStringInitHeaderW(nullptr, 0, &header, &hString));
  EXPECT_EQ(hString, nullptr);
}

TEST(KStringTest, TakesBuffersOver) {
  const auto buffer = [](const char* text) {
    void* pBlock = nullptr;
    EXPECT_EQ(KMemoryAlloc(std::strlen(text) + 1, &pBlock), 0);
    return static_cast<KAChar*>(std::memcpy(pBlock, text, std::strlen(text) + 1));
  };
  KRef<KString> string;
  K_OK(KStringAttachA(buffer("abc"), 3, KMemoryType::Default, string.Out()));
  EXPECT_EQ(KTestText(string), "abc");
  K_OK(KStringAttachA(buffer(""), 0, KMemoryType::Default, string.Out()));  // nothing to keep: freed at once
  EXPECT_TRUE(KStringIsNullOrEmpty(string));
  KAChar* pRefused = buffer("abc");
  K_FAILS("-16 memoryType is an invalid enum value (memoryType)",
          KStringAttachA(pRefused, 3, KMemoryType::Custom, string.Out()));
  KMemoryFree(pRefused);
}

TEST(KStringTest, HashesAndNuls) {
  KInt32 hash;
  K_OK(KStringGetHashCode(nullptr, &hash));
  EXPECT_EQ(hash, 0x162A16FE);
  K_OK(KStringGetHashCode(KText(u"ab"), &hash));
  const KUInt32 a = (5381 ^ 'a') + 5381 * 32, b = (5381 ^ 'b') + 5381 * 32;
  EXPECT_EQ(KUInt32(hash), a + b * 1566083941u);
  KRef<KString> string;
  K_OK(KStringCreateW(u"a\0b", 3, string.Out()));
  KBoolean holdsNul;
  K_OK(KStringContainsNullChar(string, &holdsNul));
  EXPECT_TRUE(holdsNul);
  EXPECT_EQ(KStringViewA(string).size(), 3u);
}

TEST(KStringTest, AParameterTakesAnyText) {
  const std::string_view narrow = "für immer";
  const std::u16string_view wide = u"für immer";
  const auto both = [](const KText& text) { return std::pair(KStringViewA(text), KStringViewW(text)); };
  const std::pair expected(std::string_view("für"), std::u16string_view(u"für"));
  EXPECT_EQ(both(narrow.substr(0, 4)), expected);
  EXPECT_EQ(both(wide.substr(0, 3)), expected);
  EXPECT_EQ(both(std::string("für")), expected);
  EXPECT_EQ(both(u"für"), expected);
  EXPECT_NE(HKString(KText(std::string_view())), nullptr);  // given, though empty
}

TEST(KStringTest, ThreadsMakeAndReplaceTextsTogether) {
  for (int round = 0; round < 200; round++) {
    KRef<KString> string, other;
    K_OK(KStringCreateW(u"wide\0 text", 10, string.Out()));
    K_OK(KStringCreateA("other", -1, other.Out()));
    HKString hShared = KRef<KString>(string).Detach();
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++)
      threads.emplace_back([&, i] {
        EXPECT_EQ(KStringViewA(string), std::string_view("wide\0 text", 10));
        EXPECT_EQ(KStringSetAtomic(i % 2 ? string : other, &hShared), 0);
        KRef<KString> taken;
        EXPECT_EQ(KStringGetAtomic(&hShared, taken.Out()), 0);
        EXPECT_TRUE(taken == string || taken == other);
      });
    for (std::thread& thread : threads) thread.join();
    KStringUnref(hShared);
    EXPECT_EQ(string->refCount, 1);
    EXPECT_EQ(other->refCount, 1);
  }
}
