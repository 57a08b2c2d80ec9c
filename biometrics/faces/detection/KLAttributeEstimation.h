// What a face looks like: gender, smile, glasses, age and so on, as networks estimate them from the crops and
// values that extraction keeps with the attributes. Only what the parameters ask for is set.

#pragma once

#include <algorithm>

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

// Gender, smile, glasses, beard and the like are traits. Two models know them: a network that sees the face,
KResult KLAttributesNetEstimate(const KLExtractionParams* pParams, HKLAttributes hAttributes);
// and linear ones that get the values of the small template network. These set only what is unknown, and
// the age with it.
KResult KLAttributesFeatureEstimate(const KLExtractionParams* pParams, HKLAttributes pAttributes);
KResult KLAttributeLinearScore(const KText& szId, KUInt16 version, KInt32 featureCount,
                               const KSingle* arFeatures, KSingle* pScore);

KResult KLEmotionsEstimate(HKLAttributes hAttributes);
KResult KLEthnicityEstimate(HKLAttributes hAttributes);
KResult KLPassiveLivenessConfidence(HKLAttributes hAttributes);

inline constexpr KUInt8 KLAttributes::*klEthnicities[] = {
    &KLAttributes::ethnicityWhiteConfidence, &KLAttributes::ethnicityBlackConfidence,
    &KLAttributes::ethnicityAsianConfidence, &KLAttributes::ethnicityIndianConfidence,
    &KLAttributes::ethnicityHispanicConfidence};

bool KLAreTraitsWanted(const KLExtractionParams& params);
// Whether a trait, the emotions or the ethnicity are asked for and unknown.
bool KLAreEstimatesMissing(const KLExtractionParams& params, const KLAttributes& attributes);

// The quality byte of a percentage; what is less certain than the threshold has failed.
constexpr KUInt8 KLCertainPercentOf(KSingle percent, KUInt8 threshold) {
  return percent >= KSingle(threshold) ? KUInt8(std::min(percent + 0.5f, 100.f)) : kbqFailed;
}
