#include "biometrics/faces/enrolment/KLPortrait.h"

#include "tests/biometrics/faces/documents/KLTestPortraits.h"

namespace {

constexpr KInt32 width = 240, height = 320;

void AddOpacities(KFTestModels& models) {  // nobody is in the left quarter
  constexpr const char* id = "faces/detect-segments/background-uniformity";
  std::vector<KSingle> opacities(width * height);
  for (KInt32 i = 0; i < width * height; i++) opacities[KSizeType(i)] = i % width < width / 4 ? 0 : 1;
  models.Add(id, 0x100, NetThatSays({1, 4, height, width}, {1, 1, height, width}, opacities));
  models.Add(std::string(id) + "-mask", 0x100, KLTestMask(width, height));
}

}  // namespace

TEST(KLPortraitTest, IsCorrectedAsTheSettingsSay) {
  KLTestPortraitModels models;
  AddOpacities(models);
  const KRef<KLAttributes> photo = KLTestPortraitOf({.pupil = {205, 30, 70}});
  const auto redOf = [&](const KLIcaoParams& icao, KInt32 x, KInt32 y, KInt32* pOthers) {
    const KLParams params{.tokenImage = {.tokenImageWidth = width}, .icao = icao};
    KRef<KLAttributes> portrait;
    EXPECT_PRED_FORMAT1(KTestSucceeded, KLCreatePortrait(photo, &params, portrait.Out()));
    const KImage& image = *portrait->originalImage;
    EXPECT_EQ(image.width, KUInt32(width));
    *pOthers = image.Row(KUInt32(y), 1)[x] + image.Row(KUInt32(y), 2)[x];
    return KInt32(image.Row(KUInt32(y), 0)[x]);
  };
  constexpr KInt32 eyeX = 3 * width / 8, eyeY = 144, wallX = 10, wallY = 100;
  KInt32 others;
  EXPECT_GT(redOf({}, eyeX, eyeY, &others), others);
  EXPECT_LE(redOf({.icaoRemoveRedEye = true}, eyeX, eyeY, &others), others);
  EXPECT_GT(redOf({}, wallX, wallY, &others), 215);
  EXPECT_EQ(redOf({.icaoRemoveBackground = true, .icaoBackgroundColor = 120}, wallX, wallY, &others), 120);
}

TEST(KLPortraitTest, IsCheckedWhenAsked) {
  const KLTestPortraitModels models;
  const KRef<KLAttributes> photo = KLTestPortraitOf({.gazeYaw = 25});
  const KLParams params{.icao = {.checkIcaoCompliance = true}};
  KRef<KLAttributes> portrait;
  K_OK(KLCreatePortrait(photo, &params, portrait.Out()));
  EXPECT_TRUE(KHas(portrait->icaoWarnings, KIcaoWarnings::LookingAway));
}
