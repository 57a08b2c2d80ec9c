// The portrait of a face in a photo or film, as the settings want it for a document.
//
//   KRef<KLAttributes> portrait;
//   K_TRY(KLCreatePortrait(hAttributes, &params, portrait.Out()));
//   ...  // portrait->originalImage is the picture

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

// Cuts it out by the eyes; then, as asked, takes the flash out of them, puts the person in front of an even
// grey, and checks the result.
KResult KLCreatePortrait(HKLAttributes hAttributes, const KLParams* pParams, HKLAttributes* phPortrait);

// A small one becomes the thumbnail of hDst, which may be the same face, when the settings ask for it. There
// is none where the image doesn't show both eyes.
KResult KLSetThumbnail(HKLAttributes hDst, HKLAttributes hSrc, const KLParams* pParams);
