// Moves the curves of an eye to the edges that its image has near them.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/segmentation/KEIrisBoundaryModel.h"
#include "media/image/KImage.h"

// The curves stay as they are where no edges lead them to a sound pair.
KResult KEIrisRefineBoundaryCurves(HKImage hImage, KEIrisBoundaryCurves* pCurves);
KResult KEIrisRefineCurvesOnImage(const KFloatImage& image, KEIrisBoundaryCurves* pCurves);
KResult KEIrisActiveContours(const KFloatImage& image, KEIrisBoundaryModel* pModel, bool* pHasConverged);
