// Faces as detection finds them in an image.

#pragma once

#include "core/object/KRect.h"
#include "core/services/lists/KList.h"

enum KDetectedPointIndex : KInt32 {
  kdpRightEye,
  kdpBothEyes,  // between them
  kdpLeftEye,
  kdpNoseTip,
  kdpMouth = 5,
  kdpCount = 7,
};

struct KDetectedFace {
  struct Point {
    KSingle x = 0, y = 0;
  };

  KSingle x = 0, y = 0, width = 0, height = 0;  // pixels
  KSingle confidence = 0;                       // mostly from 0 to 1
  KSingle roll = 0, yaw = 0, pitch = 0;         // degrees
  bool pointPresent[kdpCount] = {};
  Point points[kdpCount];
  bool fromDetector = false;  // else somebody said where it is
  KSingle priority = 0;       // among others in the image
  KSingle faceMaskScore = 0;

  KSingle Area() const { return width * height; }
  KInt32 EstimateEyeDistance() const;  // in pixels, by its size
  bool IsPlausible() const;            // a box of a size that pixels can be counted in
};
K_DECLARE_TYPE(KDetectedFace);

struct KleRotation {  // degrees
  KInt16 yaw = 0, pitch = 0, roll = 0;
};
K_DECLARE_TYPE(KleRotation);

// Of faces that share more than this part of what they cover together, the most certain one remains. They
// come to lie in this order.
constexpr KSingle kleMaximalOverlap = 0.3f;
void KleSuppressOverlappingFaces(KSingle iouThreshold, KListOf<KDetectedFace>* pFaces);

// Brings large, certain faces in the middle of the image to the front, or just large ones.
void KleRankDetectedFaces(KSize imageSize, bool favorLargestFace, KListOf<KDetectedFace>* pFaces);
