#include "biometrics/fingers/identification/KFMatchingParams.h"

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
