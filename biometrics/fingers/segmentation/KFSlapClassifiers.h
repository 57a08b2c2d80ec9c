// What a picture of several fingers shows: which hand, or only the tips of its fingers.

#pragma once

#include "biometrics/fingers/segmentation/KFSegmentChecks.h"

inline constexpr KInt32 kfSlapResolution = 160;  // at which networks look at slaps

// The flags add to those that there are.
KResult KFSegmentClassifySlap(HKImage hImage, KFSegmentationFlags* pFlags);
KResult KFSegmentClassifyTips(HKImage hImage, KFSegmentationFlags* pFlags);

// The image with so many pixels per inch, in the middle of white paper when it is smaller than that.
KResult KFSlapOnPaper(HKImage hImage, KSingle resolution, KInt32 leastLength, HKImage* phPaper);
