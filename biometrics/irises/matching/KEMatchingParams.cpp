#include "biometrics/irises/matching/KEMatchingParams.h"

void KEMatchingParamsApplySpeed(KEMatchingParams* pParams) {
  KEMatchingParams& p = *pParams;
  const bool isFast = p.matchingSpeed == KMatchingSpeed::High;
  p.useVShifts = p.matchingSpeed == KMatchingSpeed::Low;
  p.useApproxCompactMatch = isFast;
  p.thresholdAfterSmall = isFast ? 1536 : 1024;
  p.thresholdAfterCompactSmall = isFast ? 1280 : 1024;
  p.thresholdAfterHShifts = 65536;
}
