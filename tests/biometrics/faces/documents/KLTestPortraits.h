// Drawn portraits with all that is known of the face, and models for what an ICAO check asks of them.

#pragma once

#include <cstring>

#include "biometrics/samples/KLAttributes.h"
#include "examples/heads/KDrawnHead.h"
#include "tests/biometrics/faces/liveness/EyePointModel.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

// What the network for traits says of somebody who does nothing.
inline const std::vector<KSingle> kltNoTraits = {-3, 0, 5, -8, -8, -8, -3, 8, 0};

// Four KInt32 come first, height before width, and width * height zeros of type KSingle follow:
// 120 by 160 gives 16 + 76800 bytes.
inline std::string KLTestMask(KInt32 width, KInt32 height) {  // that says nothing
  const KInt32 header[] = {2, height, width, 0};
  std::string mask(sizeof header + KSizeType(width * height) * sizeof(KSingle), 0);
  std::memcpy(mask.data(), header, sizeof header);
  return mask;
}

// The models that a check asks for, in this order; the first ones also serve templates without a check.
enum KLTestPortraitModel {
  kltTraits,
  kltQuality,
  kltTemplate,
  kltBackground,
  kltBackgroundMask,
  kltEyePoints,
  kltPortraitModelCount,
};
// Adds one model, and nothing for a number outside the enum. Only kltTraits reads the traits, and
// their count also sets the length of that network's output.
inline void KLTestAddPortraitModel(KFTestModels& models, KInt32 model,
                                   const std::vector<KSingle>& traits = kltNoTraits) {
  const std::string id = "faces/detect-segments/";
  switch (model) {
    case kltTraits:
      return models.Add(id + "attributes", 0x300,
                        NetThatSays({1, 3, 160, 128}, {1, KInt32(traits.size())}, traits));
    case kltQuality:
      return models.Add("faces/create-template/quality", 0x200,
                        NetThatSays({1, 3, 96, 96}, {1, 6}, {0, 0, 0, 0, 0, 0}));
    case kltTemplate:
      return models.Add("faces/create-template/medium", 0x600,
                        NetThatSays({1, 3, 112, 112}, {1, 512}, std::vector<KSingle>(512, 1)));
    case kltBackground:
      return models.Add(id + "background-uniformity", 0, NetThatSays({1, 4, 160, 120}, {1, 1}, {0.9f}));
    case kltBackgroundMask:
      // Has the size of the input of the network above, 160 rows of 120, and has to change
      // together with it.
      return models.Add(id + "background-uniformity-mask", 0, KLTestMask(120, 160));
    case kltEyePoints:
      return models.Add(id + "liveness/eye", 0x100, EyePointModel());
  }
}

struct KLTestPortraitModels : KFTestModels {
  explicit KLTestPortraitModels(const std::vector<KSingle>& traits = kltNoTraits) {
    for (KInt32 i = 0; i < kltPortraitModelCount; i++) KLTestAddPortraitModel(*this, i, traits);
  }
};

// Fills in by hand what would otherwise have to be found in the image, so tests need no detection.
// The angles are those the head was drawn with, not measured ones.
inline KRef<KLAttributes> KLTestPortraitOf(const KHeadPicture& picture) {
  KDrawnHead head;
  KRef<KLAttributes> face;
  EXPECT_GE(KDrawHead(picture, &head), 0);
  EXPECT_GE(KLAttributesCreate(face.Out()), 0);
  EXPECT_GE(KLAttributesSetOriginalImage(face, head.image, nullptr), 0);
  // The mean of the listed points: x of 100 and 120 add up as 50 + 60 = 110. A single index gives
  // that point itself.
  const auto pointAt = [&](KUInt16 code, std::initializer_list<KSizeType> indexes) {
    double x = 0, y = 0;
    for (const KSizeType i : indexes) {
      x += head.points[i].x / double(indexes.size());
      y += head.points[i].y / double(indexes.size());
    }
    return KLFeaturePoint{code, KLFeaturePointCoordinate(x), KLFeaturePointCoordinate(y), 100};
  };
  // Codes count up from 1024 in the order of the points, so featurePoints[i] is point i of the
  // drawn head. Tests that pick an eye by index depend on this.
  for (KUInt16 i = 0; i < FpHead::pointCount; i++)
    EXPECT_GE(face->featurePoints.Add(pointAt(KUInt16(1024 + i), {i})), 0);
  face->rightEyeCenter = pointAt(450, {36, 39});
  face->leftEyeCenter = pointAt(449, {42, 45});
  // The mean of the same four points, and so midway between the two centres above.
  face->bothEyesCenter = pointAt(1092, {36, 39, 42, 45});
  face->noseTip = pointAt(403, {30});
  face->mouthCenter = pointAt(615, {48, 54});
  face->yaw = KSingle(picture.yaw);
  face->pitch = KSingle(picture.pitch);
  face->roll = KSingle(picture.roll);
  return face;
}
