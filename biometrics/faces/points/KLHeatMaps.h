// The 68 feature points of a face from a network that has a map for each, which is warm where the point is.

#pragma once

#include "biometrics/model/KLTypes.h"
#include "core/object/KRect.h"
#include "media/image/KImage.h"

// `roll` is in degrees. The points keep their codes.
KResult KleDetectFeaturePoints(HKImage hImage, const KRect* pFaceRect, KInt32 featurePointCount, KSingle roll,
                               KLFeaturePoint* pFeaturePts);
