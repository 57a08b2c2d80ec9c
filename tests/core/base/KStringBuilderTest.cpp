#include "core/base/KStringBuilder.h"

#include "tests/KTest.h"

TEST(KStringBuilderTest, GrowsPastItsOwnRoom) {
  KStringBuilder builder;
  std::u16string expected;
  for (int i = 0; i < 500; i++) {
    K_OK(builder.Append(u"wide "));
    K_OK(builder.Append("narrow gr\xC3\xBCn"));
    K_OK(builder.Append(u'!', i));
    K_OK(builder.Insert(1, u'-', 2));
    expected = u"w--" + (expected + u"wide narrow grün" + std::u16string(KSizeType(i), u'!')).substr(1);
    ASSERT_EQ(builder.View(), expected);
  }
  KRef<KString> text;
  K_OK(KStringBuilderToString(&builder, text.Out()));
  EXPECT_EQ(KStringViewW(text), expected);
  builder.Dispose();
  K_OK(builder.Append(u"again"));
  EXPECT_EQ(builder.View(), u"again");
}

TEST(KStringBuilderTest, HandsItsTextOver) {
  KStringBuilder builder;
  KAChar* arValue;
  KInt32 length;
  K_OK(KStringBuilderAppend(&builder, u"grün"));
  K_OK(KStringBuilderDetachA(&builder, true, &arValue, &length));
  EXPECT_STREQ(arValue, "gr\xC3\xBCn");
  EXPECT_EQ(length, 5);
  KMemoryFree(arValue);
  EXPECT_EQ(builder.Length(), 0);
  K_FAILS("-11 parValue is NULL (parValue)", KStringBuilderDetachA(&builder, true, nullptr, nullptr));
}
