// Finds a face again that has moved a little since the last image, without looking at the whole image.

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

// From where the bounding rectangle is to where the face is now. Something is always found: who follows a
// face has to judge whether it is one.
KResult KleTrackFace(const KLStreamParams* pParams, HKLAttributes hAttributes);
