// Filters of the engine's extraction, over the box of an area: their windows end at the box, and their means
// are those of columns.

#pragma once

#include "biometrics/fingers/pixels/KFBinarization.h"
#include "biometrics/fingers/pixels/KFContrast.h"

inline KResult KRowImageBoxMean(KFWorkImage& image, KInt32 radius, const KRowImageArea& area) {
  return KFBoxMean(area.Of(image), radius, KFMeans::OfColumns);
}
inline KResult KRowImageMean3x3(KFWorkImage& image, const KRowImageArea& area) {  // but for this one
  return KFMean3x3(area.Of(image));
}
inline KResult KRowImageNormalizeContrast(const KFWorkImage& image, KFWorkImage& reference, KInt32 radius,
                                          const KRowImageArea& area) {
  return KFNormalizeContrast(area.Of(image), area.Of(reference), radius, KFMeans::OfColumns);
}
inline KResult KRowImageBinarize(KFWorkImage& image, KInt32 radius, const KRowImageArea& area) {
  return KFBinarize(area.Of(image), radius, KFMeans::OfColumns);
}
inline KResult KRowImageBinarizeAdaptive(KFWorkImage& image, const KFWorkImage& guide,
                                         const KFAdaptiveWindows& windows, const KRowImageArea& area) {
  return KFBinarizeAdaptive(area.Of(image), area.Of(guide), windows, KFMeans::OfColumns);
}
inline KResult KRowImageEdgeDensity(KFWorkImage& image, const KFWorkImage& direction, KInt32 radius,
                                    const KRowImageArea& area) {
  return KFEdgeDensity(area.Of(image), area.Of(direction), radius, KFRim::Counted);
}

void KRowImageInvert(const KFWorkImage& source, KFWorkImage& target);  // which may be the source

// Marks as background what two ways to make an image binary do not agree on: where 255 less the share of
// such pixels in the window, in 256ths, falls below the limit. `other` is used up.
KResult KRowImageMarkDisagreement(const KFWorkImage& image, KFWorkImage& other, KFWorkImage& mask,
                                  KInt32 radius, KInt32 limit, const KRowImageArea& area);
