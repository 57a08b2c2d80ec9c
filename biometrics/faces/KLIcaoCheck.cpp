/*
 * Extracts the template of a face with a private copy of the extraction parameters, which
 * KLDetectWhatIcaoWarnsOf may change when compliance is to be checked without manual parameters;
 * the caller's own parameters stay as they are.
 */
#include "biometrics/faces/KLIcaoCheck.h"

#include "biometrics/faces/KLExtraction.h"

KResult KLExtractWithIcaoCheck(HKFace hFace, HKLAttributes hAttributes, const KLIcaoParams* pParamsIcao,
                               const KLExtractionParams* pParamsExtract, KBiometricStatus* pStatus,
                               HKLTemplate* phTemplate) {
  K_NOT_NULL(hFace);
  K_NOT_NULL(pParamsIcao);
  K_NOT_NULL(pParamsExtract);
  const KLIcaoParams& icao = *pParamsIcao;
  KLExtractionParams params;
  K_TRY(KLExtractParamsCopy(pParamsExtract, &params));
  if (icao.checkIcaoCompliance && !icao.icaoManualParams) KLDetectWhatIcaoWarnsOf(icao, &params);
  K_TRY(KLExtractTemplateFromAttributes(hAttributes, &params, pStatus, phTemplate));
  if (!icao.checkIcaoCompliance) return 0;
  return KErrorReportW(keNotImplemented, u"ICAO check is not implemented");
}
