// What an identity document asks of the face in a token image (KleTokenImage.h).

#pragma once

#include "biometrics/samples/KLAttributes.h"

// Measures skin, eyes and glasses by the 68 feature points. Each confidence goes to the token's attributes:
// 100 for a face without the defect, kbqFailed for what can't be measured. What only colours tell stays as it
// is in a grey image. The source, of which the token image was made, tells how the head is turned.
KResult KleMeasureFace(HKLAttributes hTokenAttributes, HKLAttributes hSourceAttributes);

// 50 where a measure, from 0 to 100, is at the middle.
constexpr KDouble KleRemapConfidence(KDouble measure, KDouble middle) {
  return measure < middle ? 50 * measure / middle : 50 * (measure - middle) / (100 - middle) + 50;
}
