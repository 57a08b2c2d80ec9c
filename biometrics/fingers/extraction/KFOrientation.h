// The direction of the ridges, and how clearly they have one, from the gradients around each pixel.

#pragma once

#include "biometrics/fingers/extraction/KFSingularPoints.h"

// For each whole block, from the blocks around it. Both images have a pixel for each block.
KResult KFBlockOrientation(const KFWorkImage& image, KInt32 energyThreshold, KFWorkImage& orientation,
                           KFWorkImage& coherence);

// For each pixel; windows have a radius of at most 14. The coherence, 0 to 255, replaces the image.
KResult KFPixelOrientation(KFWorkImage& image, KInt32 radius, KInt32 energyThreshold,
                           KFWorkImage& orientation);
KResult KFOrientationOnly(const KFWorkImage& image, KInt32 radius, KFWorkImage& orientation);

// How often KFSmoothByCode smooths a pixel stands in the low 3 bits of the density image: the more often the
// less clear the direction, and not at all close to singular points.
struct KFRefinement {
  KInt32 radius = 12, ceiling = 255, floor = 245, base = 0, steps = 4, margin = 16;
};
inline constexpr KUInt8 kfSmoothingCount = 7;
KResult KFRefineOrientation(const KFWorkImage& image, const KFSingularPoints& points,
                            const KFRefinement& refinement, KFWorkImage& orientation, KFWorkImage& density);
