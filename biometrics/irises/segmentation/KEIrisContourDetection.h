// Finds the edges of pupil and iris in a box, and how the eye is turned.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"
#include "media/image/KImage.h"

// Looks several times, each time from the middle and in the size that it saw last. Without a sound edge:
// pIsFound is false.
KResult KEIrisRefineContour(const KEIrisDetectorParams& params, HKImage hImage, const KRectF& box,
                            KEIrisEye* pEye, bool* pIsFound);
// Once. The centre moves to that of the pupil.
KResult KEIrisDetectContour(HKImage hImage, const KRectF& box, KSingle scale, KPointF* pCentre,
                            KEIrisEye* pEye, bool* pIsFound);

KResult KEIrisDetectAngle(HKImage hImage, const KRectF& box, KSingle* pAngle);  // in degrees
KSingle KEIrisAngleOfScores(std::span<const KSingle> scores);                   // of equal parts of the turn
