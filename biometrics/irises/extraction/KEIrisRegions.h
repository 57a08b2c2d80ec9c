// The grey levels of an eye's parts: of the pupil, the iris beside it and beside the white, and the white.
// Their borders are left out, and what is covered.

#pragma once

#include <array>

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "media/image/KImage.h"

using KGreyHistogram = std::array<KUInt32, 256>;

struct KEIrisHistograms {
  KGreyHistogram pupil{}, innerIris{}, outerIris{}, sclera{};
};

// pUsable: how much of the iris is not covered, from 0 to 1.
KResult KEIrisRegionHistograms(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                               KEIrisHistograms* pHistograms, KSingle* pUsable);
KResult KEIrisMaskHistograms(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                             KEIrisHistograms* pHistograms);  // without reflections, but in the white

// Covers what reflects light in the inner part of a circle that fills the box.
KResult KEIrisMarkSpecular(const KRectF& box, HKImage hImage, KUInt8 value, HKImage hMask);

KInt32 KHistogramMedian(const KGreyHistogram& histogram);
KSingle KHistogramEntropy(const KGreyHistogram& histogram);        // in bits
KSingle KEIrisScleraContrast(const KEIrisHistograms& histograms);  // both from 0 to 1
KSingle KEIrisPupilContrast(const KEIrisHistograms& histograms);
