/*
 * Looks up the runtime type descriptors of small biometric structs and uses them to turn values
 * into text and to compare them. The texts show how special values are written, and the comparison
 * shows that bytes outside the fields do not count.
 */
#include "biometrics/model/KFTypes.h"

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KLTypes.h"
#include "core/object/KType.h"
#include "tests/KTest.h"

template <class T>
static std::string TextOf(const T& value) {
  HKType hType;
  KRef<KString> text;
  EXPECT_EQ(KTypeLink<T>::typeOf(&hType), 0);
  EXPECT_EQ(KTypeValueToString(hType, &value, sizeof value, nullptr, text.Out()), 0);
  return KTestText(text);
}

TEST(KFTypesTest, HaveTexts) {
  // A full turn has 256 angle steps, so 64 is 64 * 360 / 256 = 90 degrees, and the 1 below is
  // 1.40625, shown as 1.4.
  EXPECT_EQ(TextOf(KFMinutia{1, 2, KFMinutiaType::Bifurcation, 64, 80, 3, 4}),
            "{X=1, Y=2, Type=Bifurcation, Angle=90\u00B0, Quality=80%, Curvature=3, G=4}");
  // A quality above 100 is no percentage, so 150 is written without the sign.
  EXPECT_EQ(TextOf(KFMinutia{.type = KFMinutiaType::End, .angle = 1, .quality = 150}),
            "{X=0, Y=0, Type=End, Angle=1.4\u00B0, Quality=150, Curvature=255, G=255}");
  EXPECT_EQ(TextOf(KFMinutiaNeighbor{}), "{Index=-1, RidgeCount=255}");
  EXPECT_EQ(TextOf(KFCore{1, 2, -1}), "{X=1, Y=2, Angle=None}");
  // Angles that do not fit the 256 steps stay plain numbers, as 300 does, while -1 reads None.
  EXPECT_EQ(TextOf(KFDelta{1, 2, 0, 300, -1}), "{X=1, Y=2, Angle1=0\u00B0, Angle2=300, Angle3=None}");
  EXPECT_EQ(TextOf(KFDoubleCore{65535, 2}), "{X=65535, Y=2}");
  EXPECT_EQ(TextOf(KBiometricQualityBlock{255, 1, 2}),
            "{QualityScore=255, QualityAlgorithmVendorId=1, QualityAlgorithmId=2}");
  EXPECT_EQ(TextOf(KLFeaturePoint{1, 2, 3, 254}), "{Code=1, X=2, Y=3, Confidence=Unknown}");
  EXPECT_EQ(TextOf(KLFeaturePoint{1, 2, 3, 255}), "{Code=1, X=2, Y=3, Confidence=Failed}");
}

TEST(KFTypesTest, CompareByTheirFields) {
  HKType hType;
  K_OK(KFMinutiaNeighborTypeOf(&hType));
  KFMinutiaNeighbor a{3, 4}, b{3, 4};
  reinterpret_cast<KUInt8*>(&b)[6] = 99;  // between the fields
  KBoolean areEqual;
  K_OK(KTypeValueEquals(hType, &a, sizeof a, &b, sizeof b, &areEqual));
  EXPECT_TRUE(areEqual);
  b.ridgeCount = 5;
  K_OK(KTypeValueEquals(hType, &a, sizeof a, &b, sizeof b, &areEqual));
  EXPECT_FALSE(areEqual);
  // Five bytes would cover the two fields, but a size other than that of the struct is refused.
  EXPECT_EQ(KTypeValueEquals(hType, &a, 5, &b, sizeof b, &areEqual), keArgument);
}
