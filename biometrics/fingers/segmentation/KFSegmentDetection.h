// Fingers as a network detects them in a slap: turned rectangles, of which many show the same finger.

#pragma once

#include "core/object/KRect.h"
#include "core/services/lists/KList.h"

struct KFSegmentDetection {
  KInt32 index = 0;               // in the order in which they were found
  KSingle left = 0, top = 0;      // before the rectangle is turned
  KSingle width = 0, height = 0;  // the height runs along the finger
  KSingle angle = 0;              // in degrees, counterclockwise: 90 points up
  KSingle score = 0;              // the probability that it is a finger
  KSingle centerX = 0, centerY = 0;
  KPoint corners[4];                            // after it is turned, clockwise from the top left one
  KSingle uprightLeft = 0, uprightCenterY = 0;  // as if the hand pointed up

  static KFSegmentDetection Create(KSingle centerX, KSingle centerY, KSingle width, KSingle height,
                                   KSingle angle, KSingle score);
};

// The best ones, of which none covers more than the threshold of another: intersection over union.
KResult KFSegmentSuppressOverlaps(const KListOf<KFSegmentDetection>& detections, KSingle threshold,
                                  KInt32 maxCount, KListOf<KFSegmentDetection>* pResult);

KSingle KFSegmentMeanAngle(std::span<const KFSegmentDetection> detections);  // 90 without any
void KFSegmentScaleDetections(std::span<KFSegmentDetection> detections, KSingle scaleX, KSingle scaleY);

// From left to right in a hand whose fingers point in the direction.
void KFSegmentOrderDetections(std::span<KFSegmentDetection> detections, KSingle handAngle);
