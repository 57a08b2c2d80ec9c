// How templates are compared when one is sought among many. The fields have the names of the settings of a
// biometric engine: those of a modality without its prefix.

#pragma once

#include "biometrics/faces/matching/KLMatching.h"
#include "biometrics/fingers/identification/KFMatchingParams.h"
#include "biometrics/irises/matching/KEMatchingParams.h"

struct KMatchingParams {  // "Matching."
  KMFusionType fusionType = KMFusionType::FuseAlways;
  bool normalizeScore = true;                        // by the number of modalities
  KInt32 facesThreshold = 48, irisesThreshold = 48;  // what selects, when one modality selects for the others
  KFMatchingParams fingers;
  KFPalmMatchingParams palms;
  KLMatchingParams faces;
  KEMatchingParams irises;

  bool operator==(const KMatchingParams&) const = default;
};
