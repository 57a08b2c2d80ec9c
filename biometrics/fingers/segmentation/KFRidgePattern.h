// Where an image shows ridges: dark and bright lines side by side, whatever ink and light make of them.

#pragma once

#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "biometrics/fingers/segmentation/KSmoothExpo.h"

struct KFFloatMap {
  KInt32 width = 0, height = 0;
  KListOf<KSingle> values;  // row by row

  KSingle* operator[](KInt32 row) const { return values.begin() + KSSizeType(row) * width; }
  KResult Init(KInt32 mapWidth, KInt32 mapHeight) {  // with zeros
    width = mapWidth;
    height = mapHeight;
    K_TRY(values.Clear());
    return values.SetCount(width * height);
  }
  KResult Smooth(HKSmoothExpo hSmoothExpo) {
    return KSmoothExpoSmoothImage(hSmoothExpo, nullptr, width, height, values.begin());
  }
};

struct KFOrientationField {  // the direction across the ridges, as its cosine and sine; both 0: none
  KFFloatMap cosines, sines;
};
KResult KFSegmentComputeOrientations(const KFFloatMap& map, HKSmoothExpo hSmoothExpo,
                                     KFOrientationField* pField);

inline constexpr KUInt8 kfDarkRank = 255, kfBrightRank = 1;
// Marks the quarters of the pixels that are darkest and brightest among their neighbours; 0 for the others.
KResult KFSegmentComputeRanks(const KFFloatMap& map, KInt32 radius, KFWorkImage* pRanks);

// How regularly dark and bright ranks alternate across the ridges, 0 to 255. The pixels in squares of `step`
// share one value.
KResult KFSegmentComputeRegularity(const KFOrientationField& field, const KFWorkImage& ranks, KInt32 step,
                                   KInt32 halfLength, KFWorkImage* pRegularity);

// The value that lies in the middle between the means of what is below and above it.
KResult KFSegmentIsodataThreshold(const KFFloatMap& map, KSingle* pThreshold);
