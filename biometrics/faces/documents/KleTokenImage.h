// Face images cut out for documents: upright, and with the eyes always at the same places.
//
//   KRef<KLAttributes> token;  // with the image, and all points of the face where it shows them
//   K_TRY(KleCreateTokenAttributes(&params.tokenImage, hAttributes, false, token.Out()));

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

struct KleTokenRegion {  // of the photo, which the token image shows
  KDouble angle = 0;     // radians, from the right towards the bottom
  KPoint center;
  KSize halfSize;
};

// In colours, with a plane for each; or, in the "DliaBlik" style, grey, with surroundings that fade to white.
// The first eye is the one on the image's left. An image whose background will be removed has none of its own
// outside the photo. pRegion may be NULL.
KResult KleCreateTokenFaceImage(const KLTokenImageParams* pCreate, HKImage hImage, const KPoint* pFirstEye,
                                const KPoint* pSecondEye, KBoolean removeBackground, KleTokenRegion* pRegion,
                                HKImage* phTokenFaceImage);

// Whether it can be cut out: the image shows both eyes.
bool KleHasTokenImage(const KLAttributes& attributes);

// The image with what is known of the face, at its new places: what it looks like is yet to be found.
KResult KleCreateTokenAttributes(const KLTokenImageParams* pCreate, HKLAttributes hAttributes,
                                 KBoolean removeBackground, HKLAttributes* phTokenAttributes);

// What a token image in colours would show of the photo, but for its turn.
KResult KleSetTokenImageRect(HKLAttributes hAttributes);

KLFeaturePoint KleMapPointToTokenImage(const KLFeaturePoint& point, const KleTokenRegion& region,
                                       KUInt32 tokenWidth, KUInt32 tokenHeight);
void KleTokenFaceRect(KRect* pRect, const KLFeaturePoint& firstEye, const KLFeaturePoint& secondEye,
                      KDouble yaw);

// Spreads the lightness of an image with three planes over the whole range, and keeps its colours.
KResult KleNormalizeTokenLightness(HKImage hImage);
