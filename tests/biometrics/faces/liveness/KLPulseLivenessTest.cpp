#include "biometrics/faces/liveness/KLPulseLiveness.h"

#include <cmath>
#include <numbers>

#include "biometrics/faces/points/KLFaceWarp.h"
#include "examples/heads/KDrawnHead.h"
#include "media/image/KImageCopy.h"
#include "tests/KTest.h"

namespace {

enum class Beat { None, Skin, Light };  // what changes 72 times a minute

// By half a per cent: some pixels get one level lighter. The blood in the skin makes it greener.
void Pulsate(const KImage& image, Beat beat, KSingle time) {
  constexpr double strength = 0.005, beatsPerSecond = 1.2, faceRadius = 60;
  const double change = strength * (1 + std::sin(2 * std::numbers::pi * beatsPerSecond * time));
  KUInt32 random = 1;
  for (KUInt32 y = 0; y < image.height; y++)
    for (KUInt32 x = 0; x < image.width; x++)
      for (KUInt32 channel = 0; channel < 3; channel++) {
        random = random * 1664525 + 1013904223;
        const bool isBlood = channel == 1 && std::hypot(x - 150., y - 165.) < faceRadius;
        if (beat == Beat::None || (beat == Beat::Skin && !isBlood)) continue;
        KUInt8& value = image.Row(y)[3 * x + channel];
        value = KUInt8(std::min(value * (1 + change) + (random >> 8) * 0x1p-24, 255.));
      }
}

KSingle Judge(Beat beat) {  // the highest score in ten seconds
  constexpr KSingle frameTime = 0.04f, seconds = 10;
  constexpr KInt32 pointCount = FpHead::pointCount;
  KDrawnHead head;
  KLPulseLivenessState state;
  KLPlace points[pointCount], normalised[pointCount], groups[klgCount];
  EXPECT_GE(KDrawHead({.width = 300, .height = 320, .eyesX = 150, .eyesY = 140, .eyeDistance = 80}, &head),
            0);
  for (KInt32 i = 0; i < pointCount; i++) points[i] = {KSingle(head.points[i].x), KSingle(head.points[i].y)};
  EXPECT_EQ(KLLandmarkGroupCentres(points, groups), 0);
  KSingle highest = 0;
  for (KSingle time = 0; time < seconds; time += frameTime) {
    KRef<KImage> image, face;
    std::optional<KSingle> score;
    EXPECT_GE(KImageCrop(head.image, 0, 0, head.image->width, head.image->height, image.Out()), 0);
    Pulsate(*image, beat, time);
    EXPECT_GE(KLFaceNormalize(image, groups, points, normalised, face.Out()), 0);
    EXPECT_GE(KLPulseLivenessStep(&state, {image, face, {70, 85, 160, 160}, {150, 165}, frameTime}, &score),
              0);
    highest = std::max(highest, score.value_or(0));
  }
  return highest;
}

}  // namespace

TEST(KLPulseLivenessTest, OnlyLivingSkinBeats) {
  EXPECT_GT(Judge(Beat::Skin), 0.5f);
  EXPECT_EQ(Judge(Beat::None), 0);
  EXPECT_LT(Judge(Beat::Light), 0.1f);
}
