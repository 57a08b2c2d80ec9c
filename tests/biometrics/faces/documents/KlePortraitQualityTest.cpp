/*
 * Checks how measures of a portrait become qualities from 0 to 100, and how the lowest quality
 * decides the score. Two synthetic crops stand for the extremes, one without any detail and one in
 * which neighbouring pixels differ widely. The busy crop also goes through the evening out of
 * light, where wrong sizes and an empty choice of steps must be refused.
 */
#include "biometrics/faces/documents/KlePortraitQuality.h"

#include "tests/KTest.h"

namespace {

// Takes a plain function pointer, so only lambdas without captures fit.
KRef<KImage> CropOf(KUInt8 (*getPixel)(KUInt32 x, KUInt32 y)) {
  KRef<KImage> crop;
  EXPECT_GE(KImageCreate(kpfGrayscale8U, 151, 226, 0, 0, crop.Out()), 0);
  for (KUInt32 y = 0; y < crop->height; y++)
    for (KUInt32 x = 0; x < crop->width; x++) crop->Row(y)[x] = getPixel(x, y);
  return crop;
}

}  // namespace

TEST(KlePortraitQualityTest, TurnsMeasuresIntoQualities) {
  struct Case {
    KleMeasure measure;
    KDouble value;
    KUInt8 quality;
  };
  using enum KleMeasure;
  // The first measure lowers the quality, here by half a point each: 100 - 50 / 2 = 75. The second
  // raises it, but not along a straight line from 30 to 255, which would give 53 for 150.
  constexpr Case cases[] = {
      {FlatNeighborhoodCount, 0, 100}, {FlatNeighborhoodCount, 50, 75}, {FlatNeighborhoodCount, 200, 0},
      {GrayLevelCount, 30, 0},         {GrayLevelCount, 255, 100},      {GrayLevelCount, 150, 52},
  };
  for (const auto& [measure, value, quality] : cases)
    EXPECT_EQ(KleQualityFromMeasure(value, measure), quality) << KInt32(measure) << ": " << value;
}

TEST(KlePortraitQualityTest, MeasuresFaces) {
  KleFaceQualityDetails d;
  const KRef<KImage> flat = CropOf([](KUInt32, KUInt32) { return KUInt8(90); });
  K_OK(KleGetFaceQualityDetails(flat, flat, &d));
  EXPECT_EQ(d.grayscaleDensity, 0);
  EXPECT_EQ(d.saturation, 0);
  EXPECT_EQ(d.sharpness, 0);
  EXPECT_EQ(d.contrast, 0);
  EXPECT_EQ(d.noise, 0);
  EXPECT_EQ(d.overall, 0);

  // The cast wraps at 256: x = 3 and y = 2 give 111 + 202 + 6 = 319, stored as 63.
  const KRef<KImage> busy = CropOf([](KUInt32 x, KUInt32 y) { return KUInt8(x * 37 + y * 101 + x * y); });
  K_OK(KleGetFaceQualityDetails(busy, busy, &d));
  EXPECT_EQ(d.grayscaleDensity, 100);
  EXPECT_EQ(d.saturation, 100);
  EXPECT_EQ(d.sharpness, 100);
  EXPECT_GE(d.contrast, 99);

  KRef<KImage> evenlyLit, small;
  K_OK(KImageCreate(kpfGrayscale8U, 151, 226, 0, 0, evenlyLit.Out()));
  K_OK(KleNormalizeFaceIllumination(busy, evenlyLit, {}));
  K_OK(KleNormalizeFaceIllumination(busy, evenlyLit, {.selfQuotientWindow = 0, .average = false}));
  K_FAILS("-5 Operation is not implemented", KleNormalizeFaceIllumination(busy, evenlyLit, {0, 0, 0}));
  K_OK(KImageCreate(kpfGrayscale8U, 150, 226, 0, 0, small.Out()));
  K_FAILS("-10 Source and destination images must have the same width and height",
          KleNormalizeFaceIllumination(busy, small, {}));
  K_FAILS("-10 Invalid argument", KleGetFaceQualityDetails(small, busy, &d));
}

TEST(KlePortraitQualityTest, ScoresByTheWorst) {
  KlePortraitQuality quality;
  quality.sharpness = 80;
  quality.backgroundUniformity = 70;
  quality.grayscaleDensity = 90;
  quality.saturation = 65;
  quality.contrast = 75;
  quality.noise = 85;
  // Saturation is the lowest with 65. It is the score as long as it reaches the threshold; against
  // 70 the score falls to 0.
  EXPECT_EQ(quality.ScoreBy(60), 65);
  EXPECT_EQ(quality.ScoreBy(70), 0);
}
