#include "biometrics/fingers/enrolment/KFExtractionParams.h"

KResult KFExtractionParamsNormalize(KFExtractionParams* pParams) {
  K_NOT_NULL(pParams);
  KFExtractionParams& p = *pParams;
  if (KFIsLenient(p)) {
    p.livenessConfidenceThreshold = 0;
    p.qualityThreshold = 20;
    p.minimalMinutiaCount = 0;
  }
  if (p.minexCompliant && p.mocMinexCompliant)
    return KErrorReportW(keArgument, u"Invalid Minex compliant parameters!");
  if (p.biometricTemplateFormat != BiometricTemplateFormat::Proprietary) {
    p.extractMinutiaCurvature = p.extractMinutiaG = false;
    p.extractQuality = p.extractSubRecordQuality = p.extractRecordG = false;
    p.extractedRidgeCounts = KFRidgeCountsType::None;
    p.minexCompliant = false;
    p.fastExtraction = !p.mocMinexCompliant;
    p.templateSize = KTemplateSize::Small;
  } else if (p.minexCompliant || p.mocMinexCompliant) {
    p.fastExtraction = false;
  }
  const KFRidgeCountsType extractedRidgeCounts = p.extractedRidgeCounts;
  K_ARGUMENT(extractedRidgeCounts == KFRidgeCountsType::None ||
                 extractedRidgeCounts == KFRidgeCountsType::EightNeighbors ||
                 extractedRidgeCounts == KFRidgeCountsType::EightNeighborsWithIndexes,
             extractedRidgeCounts, keArgumentEnum, "is an invalid enum value");
  return 0;
}
