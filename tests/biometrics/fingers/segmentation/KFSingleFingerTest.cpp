#include "biometrics/fingers/segmentation/KFSingleFinger.h"

#include <cmath>

#include "biometrics/fingers/segmentation/KFRidgePattern.h"
#include "core/object/KType.h"
#include "media/image/KImageResample.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

constexpr KInt32 width = 800, height = 750;

struct Scene {  // a finger off the centre, and a smudge
  KInt32 left = 380, top = 40;
  KInt32 smudgeX = 130, smudgeY = 600, smudgeRadius = 45;

  KRect FindFinger() const {
    const KDrawnPrint& print = KFTestPrint();
    KInt32 right = 0, bottom = 0;
    KRect box{KDrawnPrint::width, KDrawnPrint::height, 0, 0};
    for (KInt32 y = 0; y < KDrawnPrint::height; y++)
      for (KInt32 x = 0; x < KDrawnPrint::width; x++) {
        if (print.orientation[KSizeType(y * KDrawnPrint::width + x)] & kfBackground) continue;
        box.x = std::min(box.x, x);
        box.y = std::min(box.y, y);
        right = std::max(right, x + 1);
        bottom = std::max(bottom, y + 1);
      }
    return {left + box.x, top + box.y, right - box.x, bottom - box.y};
  }

  KRef<KImage> Draw() const {
    KRef<KImage> image;
    EXPECT_EQ(KImageCreate(kpfGrayscale8U, width, height, 0, 0, image.Out()), 0);
    EXPECT_EQ(KImageSetHorzResolution(image, 500), 0);
    EXPECT_EQ(KImageSetVertResolution(image, 500), 0);
    const KFWorkImage noise = KFTestNoise(width, height), print = KFTestImageOf(KFTestPrint().pixels);
    for (KInt32 y = 0; y < height; y++)
      for (KInt32 x = 0; x < width; x++) {
        const KInt32 paper = 236 + noise[y][x] / 32, column = x - left, row = y - top;
        const bool isInPrint =
            column >= 0 && row >= 0 && column < KDrawnPrint::width && row < KDrawnPrint::height;
        const double distance = std::hypot(x - smudgeX, y - smudgeY) / smudgeRadius;
        const KInt32 ink = distance < 1 ? KInt32(150 * (1 - distance * distance)) : 0;
        image->Row(KUInt32(y))[x] =
            KUInt8(std::min(paper - ink, isInPrint ? KInt32(print[row][column]) : 255));
      }
    return image;
  }
};

}  // namespace

TEST(KFSingleFingerTest, CutsOutAFingerOffTheCentre) {
  const Scene scene;
  const KRef<KImage> image = scene.Draw();
  const KRect finger = scene.FindFinger();
  for (const KInt32 resolution : {500, 1000, 300}) {  // of the source
    KRef<KImage> source;
    KRef<KFSegment> segment;
    const double scale = resolution / 500.0;
    K_OK(KImageResample(image, 0, 0, width, height, KInt32(width * scale), KInt32(height * scale),
                        KInterpolationMode::Bilinear, source.Out()));
    K_OK(KCreate(segment.Out()));
    K_OK(KFSegmentSingleFinger(image, source, segment));
    ASSERT_TRUE(segment->image) << resolution;
    const KPoint first = segment->corners[0], end = segment->corners[2];
    const auto isAround = [&](KInt32 start, KInt32 stop, KInt32 fingerStart, KInt32 fingerLength) {
      const double before = fingerStart - start / scale, behind = stop / scale - fingerStart - fingerLength;
      return before > 0 && before < 60 && behind > 0 && behind < 60;
    };
    EXPECT_TRUE(isAround(first.x, end.x, finger.x, finger.width));
    EXPECT_TRUE(isAround(first.y, end.y, finger.y, finger.height));
    EXPECT_EQ(KInt32(segment->image->width), end.x - first.x);
    EXPECT_EQ(segment->image->horzResolution, source->horzResolution);
    EXPECT_NEAR(segment->center.x, (first.x + end.x) / 2, 8 * scale);

    // The middle is the source's, the corners are white.
    const KInt32 x = (end.x - first.x) / 2, y = (end.y - first.y) / 2;
    EXPECT_EQ(segment->image->Row(KUInt32(y))[x], source->Row(KUInt32(first.y + y))[first.x + x]);
    EXPECT_EQ(segment->image->Row(0)[0], 255);
  }
}

TEST(KFSingleFingerTest, FindsNothingOnPaper) {
  for (const KUInt32 side : {1u, 15u, 16u, 300u}) {
    KRef<KImage> paper;
    KRef<KFSegment> segment;
    K_OK(KImageCreate(kpfGrayscale8U, side, side, 0, 0, paper.Out()));
    K_FAILS("-10 hSource is invalid (hSource)", KFSegmentSingleFinger(paper, paper, segment));
    K_OK(KImageSetHorzResolution(paper, 500));
    K_OK(KImageSetVertResolution(paper, 500));
    K_OK(KCreate(segment.Out()));
    K_OK(KFSegmentSingleFinger(paper, paper, segment));
    EXPECT_FALSE(segment->image);
  }
}

TEST(KFSingleFingerTest, ThresholdsLieBetweenTwoKindsOfValues) {
  KFFloatMap map;
  K_OK(map.Init(20, 10));
  KSingle threshold;
  K_OK(KFSegmentIsodataThreshold(map, &threshold));
  EXPECT_EQ(threshold, 0);
  for (KInt32 i = 0; i < 200; i++)
    map.values[i] = KSingle(i < 150 ? 10 + i % 10 : i < 154 ? 50 : 90 + i % 11);
  K_OK(KFSegmentIsodataThreshold(map, &threshold));
  EXPECT_NEAR(threshold, 50, 1);
}

TEST(KFSingleFingerTest, RidgesAreRegularAcrossTheirDirection) {
  // Stripes 9 pixels wide at the left, noise at the right.
  const KFWorkImage noise = KFTestNoise(120, 60);
  KFFloatMap map;
  K_OK(map.Init(120, 60));
  for (KInt32 y = 0; y < 60; y++)
    for (KInt32 x = 0; x < 120; x++)
      map[y][x] = x < 60 ? KSingle(100 + 80 * std::sin((x + y) * 2 * M_PI / 7)) : noise[y][x];
  KRef<KSmoothExpo> smooth;
  K_OK(KSmoothExpoCreate(smooth.Out()));
  K_OK(KSmoothExpoSetSigma(smooth, 4));
  KFOrientationField field;
  KFWorkImage ranks, regularity;
  K_OK(KFSegmentComputeOrientations(map, smooth, &field));
  K_OK(KFSegmentComputeRanks(map, 2, &ranks));
  K_OK(KFSegmentComputeRegularity(field, ranks, 2, 4, &regularity));
  EXPECT_NEAR(field.cosines[30][30], std::sqrt(0.5), 0.05);
  EXPECT_NEAR(field.sines[30][30], std::sqrt(0.5), 0.05);
  const auto meanOf = [&](KInt32 left) {
    KInt32 sum = 0;
    for (KInt32 y = 10; y < 50; y++)
      for (KInt32 x = left; x < left + 40; x++) sum += regularity[y][x];
    return sum / 1600;
  };
  EXPECT_GT(meanOf(10), 2 * meanOf(70));
}
