#include "core/object/KKeyValuePair.h"

#include "tests/KTest.h"

TEST(KKeyValuePairTest, OwnsItsValuesAndComparesWhatTheyHold) {
  KRef<KValue> tag, same, text;
  K_OK(KValueFromUInt16(305, KAttributes::None, tag.Out()));
  K_OK(KValueFromUInt16(305, KAttributes::None, same.Out()));
  K_OK(KValueFromString(u"scanner", KAttributes::None, text.Out()));
  const KKeyValuePair pair{tag, text}, equal{same, text}, other{text, tag};
  HKType hType;
  KBoolean result;
  K_OK(KKeyValuePairTypeOf(&hType));
  K_OK(KTypeValueEquals(hType, &pair, sizeof pair, &equal, sizeof equal, &result));
  EXPECT_TRUE(result);
  K_OK(KTypeValueEquals(hType, &pair, sizeof pair, &other, sizeof other, &result));
  EXPECT_FALSE(result);
  alignas(KKeyValuePair) char raw[sizeof(KKeyValuePair)];
  K_OK(KTypeCopyValue(hType, &pair, sizeof pair, raw, sizeof raw));
  EXPECT_EQ(tag->refCount, 4);
  K_OK(KTypeDisposeValue(hType, raw, sizeof raw));
  EXPECT_EQ(tag->refCount, 3);
}
