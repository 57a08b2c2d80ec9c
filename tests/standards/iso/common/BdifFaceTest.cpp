#include "standards/iso/common/BdifFace.h"

#include "tests/KTest.h"

using enum BdifFaceExpression;
using Bits = BdifFaceExpressionBitMask;

TEST(BdifFaceTest, CarriesExpressionsBetweenEditions) {
  constexpr KVersion v10{1, 0}, v30{3, 0};
  const struct {
    BdifExpression old, recent;
    bool goesBack = true;
  } cases[] = {
      {{Neutral}, {Unspecified, Bits(3)}},
      {{Smile}, {Unspecified, Bits(5)}},
      {{SmileOpenedJaw}, {Unspecified, Bits(5)}, false},
      {{Frowning}, {Unspecified, Bits(0x41)}},
      {{Vendor, Bits(0), 0x8123}, {Unspecified, Bits(0x8001), 0x8123}},
      {{}, {}},
  };
  for (const auto& [old, recent, goesBack] : cases) {
    BdifExpression result;
    K_OK(BdifFaceExpressionConvert(v10, old, BdifStandard::Iso, v30, &result));
    EXPECT_EQ(result, recent);
    if (!goesBack) continue;
    K_OK(BdifFaceExpressionConvert(v30, recent, BdifStandard::Iso, v10, &result));
    EXPECT_EQ(result, old);
  }
  BdifExpression result;
  K_FAILS("-12 srcFaceExpression is out of range (srcFaceExpression)",
          BdifFaceExpressionConvert(v30, {Smile}, BdifStandard::Iso, v10, &result));
  K_FAILS("-5 Ansi standard is not supported in version 2.0.",
          BdifFaceExpressionConvert(v10, {Smile}, BdifStandard::Ansi, v30, &result));
}

TEST(BdifFaceTest, StoresAnglesInSteps) {
  const std::tuple<KUInt8, KSingle> cases[] = {{1, 0}, {2, 2}, {91, 180}, {92, -178}, {180, -2}};
  for (const auto& [code, degrees] : cases) {
    KSingle result;
    K_OK(BdifPoseAngleToDegrees(code, &result));
    EXPECT_EQ(result, degrees);
    if (degrees == 0) continue;
    KUInt8 back;
    K_OK(BdifPoseAngleFromDegrees(degrees, &back));
    EXPECT_EQ(back, code);
  }
  KUInt8 code;
  K_FAILS("-12 degrees is out of range (degrees)", BdifPoseAngleFromDegrees(1e9f, &code));
}

TEST(BdifFaceTest, KnowsTheSystemsFeaturePoints) {
  BdifFaceFeaturePoint point;
  KLFeaturePoint back;
  KBoolean isConverted;
  for (const KUInt16 code : {799, 804, 835}) {
    K_OK(BdifFaceFeaturePointFromKLFeaturePoint({code, 3, 4, 90}, &point, &isConverted));
    EXPECT_TRUE(isConverted);
    K_OK(BdifFaceFeaturePointToKLFeaturePoint(point, &back, &isConverted));
    EXPECT_EQ(back, (KLFeaturePoint{code, 3, 4, 50}));
  }
  K_OK(BdifFaceFeaturePointFromKLFeaturePoint({800, 3, 4, 90}, &point, &isConverted));
  EXPECT_FALSE(isConverted);
}
