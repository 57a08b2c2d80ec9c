// A second look at the direction of the ridges, once the image is binary.

#pragma once

#include "biometrics/fingers/extraction/KFSingularPoints.h"
#include "biometrics/fingers/pixels/KFRidgeFlow.h"

// How often KFSmoothByCode smooths a pixel stands in the low 3 bits of the density image: the more often the
// less clear the direction, and not at all close to singular points.
struct KFRefinement {
  KInt32 radius = 12, ceiling = 255, floor = 245, base = 0, steps = 4, margin = 16;
};
inline constexpr KUInt8 kfSmoothingCount = 7;
KResult KFRefineOrientation(const KFWorkImage& image, const KFSingularPoints& points,
                            const KFRefinement& refinement, KFWorkImage& orientation, KFWorkImage& density);
