#include "biometrics/fingers/enrolment/KFingerExaminer.h"

#include "core/base/KMemory.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

template <class F>
KRef<KImage> NewImage(KUInt32 width, KUInt32 height, F isRidge) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, width, height, 0, 0, image.Out()), 0);
  EXPECT_EQ(KImageSetHorzResolution(image, 500), 0);
  for (KUInt32 y = 0; y < height; y++)
    for (KUInt32 x = 0; x < width; x++) image->Row(y)[x] = isRidge(KInt32(x), KInt32(y)) ? 0 : 255;
  return image;
}

template <class F>
KRef<KFingerExaminer> NewExaminer(KUInt32 width, KUInt32 height, F isRidge) {
  KRef<KFingerExaminer> examiner;
  EXPECT_EQ(KFingerExaminerCreate(examiner.Out()), 0);
  EXPECT_EQ(KFingerExaminerSetBinarizedImage(examiner, NewImage(width, height, isRidge)), 0);
  return examiner;
}

std::vector<KPoint> PointsOn(HKFingerExaminer hExaminer, KPoint from, KPoint to) {
  KPoint* pPoints = nullptr;
  KInt32 count = 0, countAlone = -1;
  EXPECT_EQ(KFingerExaminerGetLinePoints(hExaminer, from.x, from.y, to.x, to.y, &pPoints, &count), 0);
  EXPECT_EQ(KFingerExaminerGetLinePoints(hExaminer, from.x, from.y, to.x, to.y, nullptr, &countAlone), 0);
  EXPECT_EQ(count, countAlone);
  const std::vector<KPoint> points(pPoints, pPoints + count);
  KMemoryFree(pPoints);
  return points;
}

}  // namespace

TEST(KFingerExaminerTest, FindsTheRidgesOnALine) {
  // Stripes 4 pixels wide, 10 apart, and a hair between the first two.
  const auto isStripe = [](KInt32 position) { return position % 10 < 4 || position == 6; };
  const auto upright = NewExaminer(60, 60, [&](KInt32 x, KInt32) { return x < 20 && isStripe(x); });
  const auto flat = NewExaminer(60, 60, [&](KInt32, KInt32 y) { return y < 20 && isStripe(y); });
  using Points = std::vector<KPoint>;
  EXPECT_EQ(PointsOn(upright, {5, 30}, {40, 30}), (Points{{11, 30}}));
  EXPECT_EQ(PointsOn(upright, {40, 30}, {-9, 30}), (Points{{2, 30}, {11, 30}}));
  EXPECT_EQ(PointsOn(upright, {5, 30}, {13, 30}), (Points{{11, 30}}));  // ends on the ridge
  EXPECT_EQ(PointsOn(upright, {5, 30}, {5, 30}), Points());
  EXPECT_EQ(PointsOn(flat, {30, 40}, {30, 5}), (Points{{30, 11}}));  // as across any other ridge
  EXPECT_EQ(PointsOn(flat, {30, -9}, {31, 40}), (Points{{30, 2}, {30, 11}}));
}

TEST(KFingerExaminerTest, DrawsTheSkeleton) {
  const auto examiner = NewExaminer(60, 40, [](KInt32, KInt32 y) { return y >= 19 && y <= 21; });
  KRef<KImage> skeleton;
  K_OK(KFingerExaminerGetSkeletonImage(examiner, skeleton.Out()));
  EXPECT_EQ(skeleton->horzResolution, 500);
  for (KUInt32 x = 5; x < 55; x++)
    for (KUInt32 y = 0; y < 40; y++) EXPECT_EQ(skeleton->Row(y)[x], y == 20 ? 0 : 255);

  const auto narrow = NewExaminer(20, 400, [](KInt32 x, KInt32) { return x < 9; });
  K_OK(KFingerExaminerGetSkeletonImage(narrow, skeleton.Out()));
  EXPECT_EQ(skeleton->Row(200)[4], 0);  // as it was
}

TEST(KFingerExaminerTest, WantsABinaryImage) {
  KRef<KFingerExaminer> examiner;
  KRef<KImage> colour, skeleton;
  KInt32 count;
  K_OK(KFingerExaminerCreate(examiner.Out()));
  K_FAILS("-7 Not initialized with image",
          KFingerExaminerGetLinePoints(examiner, 0, 0, 9, 9, nullptr, &count));
  K_FAILS("-7 Not initialized with image", KFingerExaminerGetSkeletonImage(examiner, skeleton.Out()));
  const KRef<KImage> grey = NewImage(10, 10, [](KInt32, KInt32) { return true; });
  grey->Row(9)[9] = 128;
  K_FAILS("-10 The binarized image should contain only black or white pixels.",
          KFingerExaminerSetBinarizedImage(examiner, grey));
  K_OK(KImageCreate(kpfRgb8U, 10, 10, 0, 0, colour.Out()));
  K_FAILS("-10 The binarized image should be grayscale 8-bit image.",
          KFingerExaminerSetBinarizedImage(examiner, colour));
}
