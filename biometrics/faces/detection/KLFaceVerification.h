// A closer look at what may be faces: whether they are, their points and how the heads are turned.

#pragma once

#include "biometrics/faces/detection/KDetectedFace.h"
#include "biometrics/faces/points/KLParams.h"
#include "knet/KBlob.h"
#include "media/image/KImage.h"

// Keeps those that are faces of the size and pose that the parameters ask for. `quarterTurns` tells how far
// the image has been turned clockwise from where it stands upright: poses are asked for there, and given as
// they are in the image.
KResult KleVerifyDetectedFaces(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                               KListOf<KDetectedFace>* pFaces);

// The image as the networks of detection get it, which must be a 24-bit RGB one.
KResult KleCreateDetectionInput(HKImage hImage, HKBlob* phBlob);
