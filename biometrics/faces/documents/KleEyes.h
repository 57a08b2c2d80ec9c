// The eyes in a token image (KleTokenImage.h).

#pragma once

#include "biometrics/samples/KLAttributes.h"

// Whether they look at the camera and, in colours, whether a flash has made them red. The source, of which
// the token image was made, tells how the head is turned.
KResult KleMeasureEyes(HKLAttributes hTokenAttributes, HKLAttributes hSourceAttributes);

// Takes the flash out of the pupils, where it is.
KResult KleRemoveRedEye(HKLAttributes hTokenAttributes);
