// What an identity document asks of the face in a token image (KleTokenImage.h).

#pragma once

#include "biometrics/samples/KLAttributes.h"

// Measures skin, eyes and glasses by the 68 feature points. Each confidence goes to the token's attributes:
// 100 for a face without the defect, kbqFailed for what can't be measured. What only colours tell stays as it
// is in a grey image. The source, of which the token image was made, tells how the head is turned.
KResult KleMeasureFace(HKLAttributes hTokenAttributes, HKLAttributes hSourceAttributes);
