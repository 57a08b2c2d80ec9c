// What lies behind the face in a token image (KleTokenImage.h), as networks see it.

#pragma once

#include "biometrics/samples/KLAttributes.h"

KResult KleMeasureBackgroundUniformity(HKImage hImage, KUInt8* pBackgroundUniformity);  // 0 to 100

// Puts a person, of whom the attributes have a token image, in front of an even grey.
KResult KleRemoveBackground(HKLAttributes hTokenAttributes, KUInt8 backgroundColor);
