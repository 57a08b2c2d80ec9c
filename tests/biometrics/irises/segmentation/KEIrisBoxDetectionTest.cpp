#include "biometrics/irises/segmentation/KEIrisBoxDetection.h"

#include "biometrics/irises/segmentation/KEIrisDetector.h"
#include "tests/biometrics/irises/IrisModels.h"

namespace {

KRef<KImage> Grey(KUInt32 width, KUInt32 height) {
  return ImageOf(std::vector<KUInt8>(width * height, 90), width);
}

void ExpectBox(const KRectF& box, const KRectF& expected) {
  EXPECT_NEAR(box.x, expected.x, 0.01);
  EXPECT_NEAR(box.y, expected.y, 0.01);
  EXPECT_NEAR(box.width, expected.width, 0.01);
  EXPECT_NEAR(box.height, expected.height, 0.01);
}

}  // namespace

TEST(KEIrisBoxDetectionTest, BoxesAreThoseOfTheRegion) {
  IrisModels models;
  KRectF box;
  const KRef<KImage> image = Grey(640, 480);
  K_FAILS("-10 Iris segmentation model file is missing",
          KEIrisDetectBox(image, {0, 0, 640, 480}, KEFpBBoxDetector::NN, &box));
  models.AddBox({48, 36, 12, 15, 0, 0});
  models.AddBox({0, 0, 24, 18, 48, 54}, 0x200);
  K_OK(KEIrisDetectBox(image, {0, 0, 640, 480}, KEFpBBoxDetector::NN, &box));
  ExpectBox(box, {240, 140, 160, 200});
  K_OK(KEIrisDetectBox(image, {100, -20, 192, 144}, KEFpBBoxDetector::NN, &box));
  ExpectBox(box, {172, 22, 48, 60});
  K_OK(KEIrisDetectBox(image, {100, -20, 192, 144}, KEFpBBoxDetector::NNv2, &box));
  ExpectBox(box, {148, 16, 48, 72});
}

TEST(KEIrisBoxDetectionTest, LooksCloserAndCloser) {
  EXPECT_EQ(KEIrisCropAroundBox({100, 100, 100, 80}, {640, 480}, 1.9f), KRect(36, 55, 228, 171));
  EXPECT_EQ(KEIrisCropAroundBox({0, 0, 640, 480}, {640, 480}, 1.9f), KRect(0, 0, 640, 480));

  IrisModels models;
  models.AddBox({48, 36, 24, 18, 0, 0});  // always the middle half
  KRectF box;
  K_OK(KEIrisDetectBoxRefined({}, Grey(640, 480), &box));
  // 320 x 240, whose crops are 640 x 480 (limited), 560 x 420 and 392 x 294.
  ExpectBox(box, {222, 166.5f, 196, 147});
  // An image that is too wide counts as one with margins above and below.
  K_OK(KEIrisDetectBoxRefined({}, Grey(960, 480), &box));
  EXPECT_NEAR(box.x + box.width / 2, 480, 1);
  EXPECT_NEAR(box.y + box.height / 2, 240, 1);
}

TEST(KEIrisBoxDetectionTest, BadAnswersAreNoEyes) {
  constexpr KSingle nothing = std::numeric_limits<KSingle>::quiet_NaN(),
                    endless = std::numeric_limits<KSingle>::infinity();
  const KRef<KImage> image = Grey(640, 480);
  KRectF box;
  for (const NetAnswer& answer : {NetAnswer{nothing, 36, 12, 15, 0, 0}, NetAnswer{48, 36, endless, 15, 0, 0},
                                  NetAnswer{48, 36, -12, 15, 0, 0}, NetAnswer{48, 36, 1e9f, 15, 0, 0},
                                  NetAnswer{1e20f, 36, 12, 15, 0, 0}, NetAnswer{0, 0, 0, 0, 0, 0}}) {
    IrisModels models;
    models.AddBox(answer);
    K_OK(KEIrisDetectBoxRefined({}, image, &box));
    EXPECT_FALSE(KEIrisBoxIsSound(box, image)) << answer[2];
  }
  IrisModels models;
  models.AddBox({48, 36, 12, 15, 0});
  K_FAILS("-1 The model gives other outputs than expected", KEIrisDetectBoxRefined({}, image, &box));
  K_FAILS("-10 pSegment is invalid (pSegment)",
          KEIrisDetectBoxRefined({.bBoxDetector = KEFpBBoxDetector(5)}, image, &box));
}
