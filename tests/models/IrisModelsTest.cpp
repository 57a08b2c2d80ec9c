// What the models make of new drawn eyes, and of what is none.

#include "biometrics/irises/extraction/KEIrisExtraction.h"
#include "biometrics/irises/matching/KemMatching.h"
#include "biometrics/irises/segmentation/KEIrisSegmentation.h"
#include "examples/eyes/KEyeImage.h"
#include "tests/KTest.h"

namespace {

using Status = KBiometricStatus;

KRef<KImage> ImageOf(const KDrawnEye& drawn) {
  KEyeImage eye;
  EXPECT_EQ(KEyeImageCreate(drawn, &eye), 0);
  return std::move(eye.image);
}

KRef<KEAttributes> Enrol(const KDrawnEye& drawn) {  // with default settings
  KRef<KIris> iris;
  KRef<KEAttributes> attributes;
  EXPECT_EQ(KIrisCreate(iris.Out()), 0);
  EXPECT_EQ(KIrisSetImage(iris, ImageOf(drawn)), 0);
  EXPECT_EQ(KEIrisExtractSample({}, {}, iris), 0);
  EXPECT_EQ(KIrisGetObject(iris, 0, attributes.Out()), 0);
  return attributes;
}

double MeanError(const auto& found, const KEyeRing& drawn) {  // in pixels
  double sum = 0, count = 0;
  for (const auto& p : found) {
    const double x = p.x - drawn.x, y = p.y - drawn.y;
    sum += std::abs(std::hypot(x, y) - drawn.RadiusAt(std::atan2(y, x)));
    count++;
  }
  return sum / count;
}

double MaskedPart(const KImage& mask, const KEyeRing& iris) {
  double count = 0, maskedCount = 0;
  for (KUInt32 y = 0; y < mask.height; y++)
    for (KUInt32 x = 0; x < mask.width; x++) {
      if (std::hypot(x - iris.x, y - iris.y) >= iris.radius) continue;
      count++;
      maskedCount += mask.Row(y)[x] != 0;
    }
  return maskedCount / count;
}

constexpr KUInt64 newEyes = 7000000;  // networks have seen others
constexpr double mostError = 3;

}  // namespace

TEST(IrisModelsTest, EyesAreEnrolledFromTheirPicturesAlone) {
  constexpr KUInt64 eyeCount = 6, pictureCount = 2;
  std::vector<std::pair<KUInt64, KRef<KERecord>>> records;
  double errors = 0;
  for (KUInt64 eye = newEyes; eye < newEyes + eyeCount; eye++)
    for (KUInt64 picture = 0; picture < pictureCount; picture++) {
      const KEyeLook look = KChooseEyeLook(eye, picture, {.wear = 0});
      const KEyeShape shape(eye, look);
      const KRef<KEAttributes> found = Enrol(KDrawEye(eye, look));
      if (found->status != Status::Ok) continue;
      for (const double error :
           {MeanError(found->inner.points, shape.pupil), MeanError(found->outer.points, shape.iris)}) {
        EXPECT_LT(error, mostError) << eye;
        errors += error;
      }
      records.emplace_back(eye, found->record);
    }
  EXPECT_GE(records.size(), eyeCount * pictureCount - 1);
  EXPECT_LT(errors / double(2 * records.size()), 0.7);
  for (const auto& [eye, probe] : records) {
    KemMatcherData data;
    K_OK(KemPrepareProbe(&data, *probe, {}));
    for (const auto& [otherEye, record] : records) {
      KemScore score;
      K_OK(KemMatchRecords(data, *record, {}, &score));
      EXPECT_EQ(score.final >= 48, eye == otherEye) << eye << ' ' << otherEye << ' ' << score.final;
    }
  }
}

TEST(IrisModelsTest, HeadsMayLeanAnyhow) {
  for (const double turns : {-0.28, -0.22, -0.08, 0.0, 0.05, 0.1, 0.25}) {
    KEyeLook look{.seed = 3, .turns = turns};
    const KRef<KImage> image = ImageOf(KDrawEye(newEyes, look));
    const KEIrisSegmentParams params;
    Status status;
    KEIrisEye eye;
    KEIrisQualityAttributes quality;
    K_OK(KEIrisSegmentImage(&params, image, &status, &eye, nullptr, &quality));
    EXPECT_EQ(status, Status::Ok) << turns;
    EXPECT_LT(std::abs(std::remainder(eye.angle - turns * 360, 360)), 12) << turns;
  }
}

TEST(IrisModelsTest, EyesThatAreHeldOpenAreSeenWhole) {
  constexpr KUInt64 eyeCount = 12;
  KUInt64 wholeCount = 0;
  for (KUInt64 seed = newEyes; seed < newEyes + eyeCount; seed++) {
    const KEyeLook look = KChooseEyeLook(seed, 0, {.wear = 0, .heldOpen = 1});
    const KEyeShape shape(seed, look);
    const KEIrisSegmentParams params;
    Status status;
    KEIrisEye eye;
    KEIrisQualityAttributes quality;
    KRef<KImage> mask;
    K_OK(KEIrisSegmentImage(&params, ImageOf(KDrawEye(seed, look)), &status, &eye, mask.Out(), &quality));
    wholeCount += status == Status::Ok && MeanError(eye.outer, shape.iris) < mostError &&
                  MaskedPart(*mask, shape.iris) < 0.02;
  }
  EXPECT_GE(wholeCount, eyeCount - 2);
}

TEST(IrisModelsTest, WhatShowsNoIrisIsRefused) {
  for (KUInt64 seed = newEyes; seed < newEyes + 6; seed++) {
    const KEyeLook shut = KChooseEyeLook(seed, 0, {.isShut = true});
    EXPECT_NE(Enrol(KDrawEye(seed, shut))->status, Status::Ok) << seed;
    KDrawingRandom random(seed);
    const KDrawingNoise clouds(random, kEyeWidth, kEyeHeight, random.Between(10, 150));
    KDrawnEye none{.width = kEyeWidth, .height = kEyeHeight};
    none.covered.resize(kEyeWidth * kEyeHeight);
    for (KInt32 i = 0; i < kEyeWidth * kEyeHeight; i++)
      none.pixels.push_back(
          KUInt8(128 + 90 * clouds.At(i % kEyeWidth, i / kEyeWidth) + random.Around(0, 20)));
    EXPECT_NE(Enrol(none)->status, Status::Ok) << seed;
  }
}
