// The words of face recognition, and the feature points of a face.

#pragma once

#include "core/base/KEnum.h"

K_ENUM(KGender, "KG", Unspecified = 0, Male = 1, Female = 2, Unknown = 255);
K_ENUM(KLExpression, "KLE", Unspecified = 0, Neutral = 1, Smile = 2, SmileOpenedJaw = 3, RaisedBrows = 4,
       EyesAway = 5, Squinting = 6, Frowning = 7, Unknown = 65535);
K_ENUM_SET(KLProperties, "KLP", NotSpecified = 0, Specified = 1, Glasses = 2, Mustache = 4, Beard = 8,
           TeethVisible = 16, Blink = 32, MouthOpen = 64, LeftEyePatch = 128, RightEyePatch = 0x100,
           BothEyePatch = 0x200, DarkGlasses = 0x400, DistortingCondition = 0x800, Hat = 0x1000000,
           Scarf = 0x2000000, NoEar = 0x4000000);
K_ENUM_SET(KIcaoWarnings, "KIW", None = 0, FaceNotDetected = 1, RollLeft = 2, RollRight = 4, YawLeft = 8,
           YawRight = 16, PitchUp = 32, PitchDown = 64, TooNear = 128, TooFar = 0x100, TooNorth = 0x200,
           TooSouth = 0x400, TooEast = 0x800, TooWest = 0x1000, Sharpness = 0x2000,
           BackgroundUniformity = 0x4000, GrayscaleDensity = 0x8000, Saturation = 0x10000,
           Expression = 0x20000, DarkGlasses = 0x40000, Blink = 0x80000, MouthOpen = 0x100000,
           LookingAway = 0x200000, RedEye = 0x400000, FaceDarkness = 0x800000, UnnaturalSkinTone = 0x1000000,
           WashedOut = 0x2000000, Pixelation = 0x4000000, SkinReflection = 0x8000000,
           GlassesReflection = 0x10000000);
K_ENUM_SET(KLivenessAction, "KLA", None = 0, KeepStill = 1, Blink = 2, RotateYaw = 4, KeepRotatingYaw = 8,
           TurnToCenter = 16, TurnLeft = 32, TurnRight = 64, TurnUp = 128, TurnDown = 0x100);
K_ENUM(KLivenessMode, "KLM", None = 0, Passive = 1, Active = 2, PassiveAndActive = 3, Simple = 4, Custom = 5);

struct KLFeaturePoint {
  KUInt16 code = 0, x = 0, y = 0;
  KUInt8 confidence = 0;  // a quality byte

  bool operator==(const KLFeaturePoint&) const = default;
};
static_assert(sizeof(KLFeaturePoint) == 8);
K_DECLARE_TYPE(KLFeaturePoint);

// The nearest coordinate that a feature point can have. What is no number counts as 0.
constexpr KUInt16 KLFeaturePointCoordinate(KDouble value) {
  constexpr KDouble highest = 0xFFFF;
  return KUInt16(value > 0 ? (value < highest ? value + 0.5 : highest) : 0);
}
