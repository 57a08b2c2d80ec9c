#include "biometrics/fingers/identification/KMatchingParams.h"

void KFMatchingParamsApplySpeed(KFMatchingParams* pParams, bool isHighForced) {
  KFMatchingParams& p = *pParams;
  if (p.useIsoMatchingMode)
    p.useCurvatures = p.useGs = p.useNeighborRidgeCounts = p.useSubRecordQualities = false;
  if (isHighForced) p.matchingSpeed = KMatchingSpeed::High;
  const bool isSlow = p.matchingSpeed == KMatchingSpeed::Low;
  p.subRecordMinimalThreshold = isSlow ? 0 : 10;
  p.subRecordInvertedThreshold = isSlow ? 0 : 25;
  p.useSyntheticSubRecords = isSlow;
}

void KEMatchingParamsApplySpeed(KEMatchingParams* pParams) {
  KEMatchingParams& p = *pParams;
  const bool isFast = p.matchingSpeed == KMatchingSpeed::High;
  p.useVShifts = p.matchingSpeed == KMatchingSpeed::Low;
  p.useApproxCompactMatch = isFast;
  p.thresholdAfterSmall = isFast ? 1536 : 1024;
  p.thresholdAfterCompactSmall = isFast ? 1280 : 1024;
  p.thresholdAfterHShifts = 65536;
}
