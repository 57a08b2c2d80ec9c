// Finds the fingers of a slap with a network that detects turned rectangles, and cuts them out.

#pragma once

#include "biometrics/fingers/segmentation/KFSegmentChecks.h"

// The segments are those of the fingers that are expected, from left to right. What isn't found gets no
// image. The flags add to those that there are.
KResult KFSegmentRunSegmenterModel(HKImage hImage, KFPosition position, std::span<const HKFSegment> segments,
                                   KSingle scoreThreshold, KSingle nmsThreshold, bool* pTooMany,
                                   KFSegmentationFlags* pFlags);
