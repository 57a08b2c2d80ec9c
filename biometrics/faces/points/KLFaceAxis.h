// The line from between the eyes to the mouth, by which faces are cut out of images upright.

#pragma once

#include "biometrics/faces/points/KLTrackingParams.h"

struct KLFaceAxis {
  KLPlace eyes, mouth;
  KSingle length, angle;  // radians, from the right towards the bottom; 0 for a face that stands upright

  KLFaceAxis(KLPlace eyes, KLPlace mouth);
  explicit KLFaceAxis(const KLPlace* arPoints);  // all 68
};
