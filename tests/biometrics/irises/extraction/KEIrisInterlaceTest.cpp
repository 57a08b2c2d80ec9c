/*
 * Checks the score that tells combed images from still ones, the repair of such images, and the
 * box sums. Comb makes the fault on purpose by shifting the odd rows, and ScoreOf reads the score
 * before and after the repair.
 */
#include "biometrics/irises/extraction/KEIrisInterlace.h"

#include "media/image/KImageCopy.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

constexpr KUInt32 width = kEyeWidth;

// As a camera sees an eye that moves to the side between both halves of the rows.
KRef<KImage> Comb(HKImage hImage, KUInt32 shift) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, image.Out()), 0);
  // The copy is shorter by the shift, so it ends with the row; the first pixels keep their old
  // values.
  for (KUInt32 y = 1; y < image->height; y += 2)
    std::copy_n(hImage->Row(y), width - shift, image->Row(y) + shift);
  return image;
}

KUInt8 ScoreOf(HKImage hImage) {
  KUInt8 score = 0;
  EXPECT_EQ(KEIrisDeinterlaceScore(hImage, &score), 0);
  return score;
}

}  // namespace

TEST(KEIrisInterlaceTest, CombsShowThatTheEyeMoved) {
  const KRef<KImage> still = ImageOf(KDrawEye(3, KEyeLook{})).image, moved = Comb(still, 12);
  EXPECT_GE(ScoreOf(still), 75);
  EXPECT_LT(ScoreOf(moved), 40);
  K_OK(KImageDeinterlace(moved, 0));
  EXPECT_GE(ScoreOf(moved), 75);
  EXPECT_EQ(ScoreOf(ImageOf(std::vector<KUInt8>(28 * 40, 9), 40)), 0);  // too low to tell
  EXPECT_EQ(ScoreOf(ImageOf({1}, 1)), 0);
}

TEST(KEIrisInterlaceTest, RowsBetweenAreMadeAnew) {
  const KRef<KImage> image = ImageOf({10, 99, 13, 99, 20, 99}, 1);
  K_OK(KImageDeinterlace(image, 0));
  // Each odd row becomes the rounded mean of its neighbours: (10 + 13) / 2 = 11.5 gives 12, and
  // 16.5 gives 17. The last row has none below and stays.
  EXPECT_EQ(image->Row(1)[0], 12);
  EXPECT_EQ(image->Row(3)[0], 17);
  EXPECT_EQ(image->Row(5)[0], 99);
  K_FAILS("-12 startOnScanLine is out of range (startOnScanLine)", KImageDeinterlace(image, 2));
}

TEST(KEIrisInterlaceTest, SumsAtBordersAreAsLargeAsOthers) {
  const std::vector<KInt32> ones(5 * 4, 1);
  std::vector<KInt32> sums(ones.size());
  K_OK(KBoxSum(5, 4, ones.data(), sums.data(), 1));
  // A corner has only 4 of the 9 places, so its sum is scaled by 9 / 4.
  EXPECT_EQ(sums, std::vector<KInt32>(ones.size(), 9));
  std::vector<KInt32> one(ones.size());
  one[0] = 3;
  K_OK(KBoxSum(5, 4, one.data(), sums.data(), 1));
  EXPECT_EQ(sums[0], 7);  // 3 x 9 / 4, rounded
  EXPECT_EQ(sums[6], 3);
  EXPECT_EQ(sums[2], 0);
}
