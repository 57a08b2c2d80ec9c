/*
 * Checks the cutting of token images, from two eye positions in a photo to an upright picture of
 * fixed proportions. Flat grey photos make the expected region, filling and fading computable by
 * hand, while drawn heads show that image and feature points turn together. Further tests cover
 * the stretching of lightness and the replacing of the background, which needs a network and its
 * mask. Most tests share one pair of eyes, 64 pixels apart, so their regions are the same.
 */
#include "biometrics/faces/documents/KleTokenImage.h"

#include "biometrics/faces/documents/KleBackground.h"
#include "tests/biometrics/faces/documents/KLTestPortraits.h"

namespace {

// Writes whole strides, padding included, so each channel of a packed or planar format gets the
// value. It counts the same stride and height for each plane.
KRef<KImage> ImageOf(KPixelFormat format, KUInt32 width, KUInt32 height, KUInt8 value) {
  KRef<KImage> image;
  EXPECT_GE(KImageCreate(format, width, height, 0, 0, image.Out()), 0);
  for (KInt32 plane = 0; plane < image->planeCount; plane++)
    std::fill_n(image->Row(0, plane), image->stride * height, value);
  return image;
}

// Midway between them is (132, 200). The region is four eye distances wide, 256 pixels, and its
// centre lies 16 pixels below the eyes.
constexpr KPoint first{100, 200}, second{164, 200};

}  // namespace

TEST(KleTokenImageTest, HasItsSizeAndTellsWhatItShows) {
  const KRef<KImage> photo = ImageOf(kpfGrayscale8U, 300, 400, 90);
  // The height is 4/3 of the width, rounded: 241 gives 321.3 and so 321. The region is in pixels
  // of the photo and must not change with the size of the token.
  for (const auto& [width, height] : {std::pair(480, 640), {240, 320}, {241, 321}}) {
    const KLTokenImageParams params{.tokenImageWidth = width};
    KRef<KImage> token;
    KleTokenRegion region;
    K_OK(KleCreateTokenFaceImage(&params, photo, &first, &second, false, &region, token.Out()));
    EXPECT_EQ(KInt32(token->width), width);
    EXPECT_EQ(KInt32(token->height), height);
    EXPECT_EQ(token->planeCount, 3);
    EXPECT_EQ(region.angle, 0);
    EXPECT_EQ(region.center, (KPoint{132, 216}));
    EXPECT_EQ(region.halfSize, (KSize{128, 171}));
  }
  KRef<KLAttributes> face;
  K_OK(KLAttributesCreate(face.Out()));
  face->rightEyeCenter = {450, 100, 200, 100};
  face->leftEyeCenter = {449, 164, 200, 100};
  face->blinkConfidence = 40;
  K_OK(KleSetTokenImageRect(face));
  // The same region as a corner and a size: 132 - 128 = 4 and 216 - 171 = 45. Setting it must
  // leave other attributes alone, which the blink confidence shows.
  EXPECT_EQ(face->tokenImageRect, (KRect{4, 45, 256, 341}));
  EXPECT_EQ(face->blinkConfidence, 40);
}

TEST(KleTokenImageTest, SetsFacesUpright) {
  KHeadPicture picture{
      .width = 700, .height = 800, .eyesX = 350, .eyesY = 350, .eyeDistance = 90, .noise = 0};
  // Each turned head is compared with this one, so its token has to show the same points at the
  // same places whatever the roll was.
  const KRef<KLAttributes> upright = KLTestPortraitOf(picture);
  for (const double roll : {-35., 20., 90., 180.}) {
    picture.roll = roll;
    const KRef<KLAttributes> turned = KLTestPortraitOf(picture);
    for (const KLTokenImageParams& params : {KLTokenImageParams(), KLTokenImageParams{.dliaBlik = true}}) {
      KRef<KLAttributes> expected, token;
      K_OK(KleCreateTokenAttributes(&params, upright, false, expected.Out()));
      K_OK(KleCreateTokenAttributes(&params, turned, false, token.Out()));
      // A plain token is 480 wide with eyes a quarter of that apart, at 240 - 60 and 240 + 60. The
      // oval kind is 266 wide and has them 266 / 3.68 = 72.3 apart, at about 97 and 169.
      const double eyeLine = params.dliaBlik ? 160 : 288, middle = params.dliaBlik ? 133 : 240,
                   half = params.dliaBlik ? 266 / 3.68 / 2 : 60;
      EXPECT_NEAR(token->rightEyeCenter.x, middle - half, 2) << roll;
      EXPECT_NEAR(token->leftEyeCenter.x, middle + half, 2) << roll;
      EXPECT_NEAR(token->rightEyeCenter.y, eyeLine, 4) << roll;
      EXPECT_NEAR(token->leftEyeCenter.y, eyeLine, 4) << roll;
      for (KInt32 i = 0; i < FpHead::pointCount; i++) {
        EXPECT_NEAR(token->featurePoints[i].x, expected->featurePoints[i].x, 3) << roll << ", " << i;
        EXPECT_NEAR(token->featurePoints[i].y, expected->featurePoints[i].y, 3) << roll << ", " << i;
      }
      // The pupils are dark, so this shows that the pixels were turned as well and not just the
      // coordinates.
      for (const KLFeaturePoint& eye : {token->rightEyeCenter, token->leftEyeCenter})
        EXPECT_LT(token->grayImage->Row(eye.y)[eye.x], 70) << roll;
    }
  }
}

TEST(KleTokenImageTest, FillsWhatThePhotoDoesNotShow) {
  // The region reaches down to about row 386 but the photo ends at 220, so the lower part of the
  // token has nothing to show.
  const KRef<KImage> photo = ImageOf(kpfRgb8U, 300, 220, 90);
  const auto cornerOf = [&](const KLTokenImageParams& params, bool removeBackground) {
    KRef<KImage> token;
    EXPECT_GE(
        KleCreateTokenFaceImage(&params, photo, &first, &second, removeBackground, nullptr, token.Out()), 0);
    // The last row lies well outside the photo, so its first pixel tells what was filled in.
    return KInt32(token->Row(token->height - 1, 2)[0]);
  };
  EXPECT_EQ(cornerOf({}, false), 255);
  EXPECT_EQ(cornerOf({.tokenImageExtrapolationColor = 7}, false), 7);
  // A value of -1 carries on the grey of the photo instead of painting a colour. Removing the
  // background does the same, even though the colour is left at its default.
  EXPECT_EQ(cornerOf({.tokenImageExtrapolationColor = -1}, false), 90);
  EXPECT_EQ(cornerOf({}, true), 90);
}

TEST(KleTokenImageTest, RefusesWhatCannotBeCutOut) {
  const KRef<KImage> photo = ImageOf(kpfGrayscale8U, 300, 400, 90);
  const KLTokenImageParams params;
  KRef<KImage> token;
  const auto create = [&](const KLTokenImageParams& p, KPoint a, KPoint b) {
    return KleCreateTokenFaceImage(&p, photo, &a, &b, false, nullptr, token.Out());
  };
  // The outermost pixels still count as inside; one step further, 300 or -1, is refused. The eyes
  // may also be in any order and far apart.
  K_OK(create(params, {299, 399}, {0, 0}));
  K_FAILS("-12 firstEye is out of range (firstEye)", create(params, {300, 5}, {0, 0}));
  K_FAILS("-12 firstEye is out of range (firstEye)", create(params, {-1, 5}, {0, 0}));
  K_FAILS("-12 secondEye is out of range (secondEye)", create(params, first, {5, 400}));
  K_FAILS("-10 Both eyes are at the same place", create(params, first, first));
  K_FAILS("-10 blikHeight is invalid (blikHeight)",
          create({.dliaBlik = true, .blikHeight = 319}, first, second));
  // The least height depends on the width of the oval: at the default width 319 is too low and 320
  // will do, while a width of 1 is content with 2.
  K_OK(create({.dliaBlik = true, .blikHeight = 320}, first, second));
  K_OK(create({.dliaBlik = true, .blikWidth = 1, .blikHeight = 2, .blikBlendWidth = 1}, first, second));
  K_FAILS("-12 tokenImageWidth is out of range (tokenImageWidth)",
          create({.tokenImageWidth = 0}, first, second));
}

TEST(KleTokenImageTest, FadesToWhiteAroundAnOval) {
  const KRef<KImage> photo = ImageOf(kpfGrayscale8U, 300, 400, 90);
  for (const KDouble blendWidth : {0., 0.5}) {
    const KLTokenImageParams params{
        .tokenImageNormalizeLightness = true, .dliaBlik = true, .blikBlendWidth = blendWidth};
    KRef<KImage> token;
    K_OK(KleCreateTokenFaceImage(&params, photo, &first, &second, false, nullptr, token.Out()));
    ASSERT_EQ(token->width, 266u);
    ASSERT_EQ(token->height, 355u);
    // The middle row, from the centre outwards: 133 and 43 are inside the oval, 29 is near its
    // edge and 16 is outside.
    const KUInt8* const pMiddle = token->Row(177);
    EXPECT_EQ(pMiddle[133], 90);  // one grey can't be stretched
    EXPECT_EQ(pMiddle[43], 90);
    EXPECT_EQ(pMiddle[16], 255);
    EXPECT_EQ(token->Row(8)[133], 255);
    EXPECT_EQ(token->Row(20)[40], 255);
    // Halfway through the fade the grey is mixed evenly with white, (90 + 255) / 2 = 172.5.
    // Without a fade this pixel is still fully inside.
    EXPECT_NEAR(pMiddle[29], blendWidth > 0 ? 172 : 90, 5);
  }
}

TEST(KleTokenImageTest, SpreadsTheLightness) {
  KRef<KImage> image;
  K_OK(KImageCreate(KPixelFormat(0x10303003), 3, 1, 0, 0, image.Out()));
  const auto paint = [&](const KUInt8(&pixels)[3][3]) {
    for (KInt32 x = 0; x < 3; x++)
      for (KInt32 plane = 0; plane < 3; plane++) image->Row(0, plane)[x] = pixels[x][plane];
  };
  const auto pixelAt = [&](KInt32 x) {
    return std::array<KInt32, 3>{image->Row(0, 0)[x], image->Row(0, 1)[x], image->Row(0, 2)[x]};
  };
  paint({{50, 50, 50}, {100, 150, 100}, {200, 200, 200}});
  K_OK(KleNormalizeTokenLightness(image));
  EXPECT_EQ(pixelAt(0), (std::array{0, 0, 0}));
  // Stretching each channel alone would give 85 and 170. Here the lightness, (100 + 150) / 2 =
  // 125, moves from midway between 50 and 200 to 127.5, and the saturation stays 50 / 250 = 0.2,
  // so the channels are 127.5 - 25.5 and 127.5 + 25.5.
  EXPECT_EQ(pixelAt(1), (std::array{102, 153, 102}));
  EXPECT_EQ(pixelAt(2), (std::array{255, 255, 255}));
  // With a single lightness there is no range to stretch, and the pixels must stay as they are.
  paint({{80, 80, 80}, {80, 80, 80}, {80, 80, 80}});
  K_OK(KleNormalizeTokenLightness(image));
  EXPECT_EQ(pixelAt(1), (std::array{80, 80, 80}));
}

TEST(KleTokenImageTest, GetsAnotherBackground) {
  constexpr KInt32 width = 240, height = 320;
  constexpr const char* id = "faces/detect-segments/background-uniformity";
  const KLTokenImageParams params;
  const KRef<KLAttributes> photo = KLTestPortraitOf({});
  KRef<KLAttributes> token;
  K_OK(KleCreateTokenAttributes(&params, photo, true, token.Out()));
  // Read before the background is replaced, to compare with afterwards.
  const KUInt8 face = token->originalImage->Row(400, 1)[240];

  KFTestModels models;
  K_FAILS("-21 Required background uniformity model file is missing", KleRemoveBackground(token, 209));
  std::vector<KSingle> opacities(width * height);
  // The left quarter is background and the rest is person. The token is twice as wide as this map,
  // so its column 50 falls on column 25, which is below 60, and column 240 on 120.
  for (KInt32 i = 0; i < width * height; i++) opacities[KSizeType(i)] = i % width < width / 4 ? 0 : 1;
  models.Add(id, 0x100, NetThatSays({1, 4, height, width}, {1, 1, height, width}, opacities));
  models.Add(std::string(id) + "-mask", 0x100, KLTestMask(width, height));
  K_OK(KleRemoveBackground(token, 209));
  for (KInt32 plane = 0; plane < 3; plane++) EXPECT_EQ(token->originalImage->Row(300, plane)[50], 209);
  EXPECT_EQ(token->originalImage->Row(400, 1)[240], face);
  EXPECT_EQ(token->grayImage->Row(300)[50], 209);
}
