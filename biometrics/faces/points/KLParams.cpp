#include "biometrics/faces/points/KLParams.h"

#include "core/object/KError.h"

KResult KLParamsCopy(const KLDetectionParams* pSrcParams, KLDetectionWorkingParams* pParams) {
  K_NOT_NULL(pSrcParams);
  K_NOT_NULL(pParams);
  static_cast<KLDetectionParams&>(*pParams) = *pSrcParams;
  return 0;
}

KResult KLParamsValidate(const void* pParams) {
  K_NOT_NULL(pParams);
  return 0;
}

KResult KLExtractParamsCopy(const KLExtractionParams* pSrcParams, KLExtractionParams* pParams) {
  K_NOT_NULL(pSrcParams);
  K_NOT_NULL(pParams);
  *pParams = *pSrcParams;
  const KTemplateSize templateSize = pParams->templateSize;
  K_ARGUMENT(KEnumIsValid(templateSize), templateSize, keArgumentOutOfRange, "is out of range");
  pParams->useSmallModel = templateSize == KTemplateSize::Small;
  pParams->useMediumModel = templateSize == KTemplateSize::Medium;
  pParams->useLargeModel = templateSize == KTemplateSize::Large;
  return 0;
}

KResult KLExtractParamsForIcao(const KLIcaoParams* pIcao, const KLExtractionParams* pSrcParams,
                               KLExtractionParams* pParams) {
  K_NOT_NULL(pIcao);
  K_NOT_NULL(pSrcParams);
  K_NOT_NULL(pParams);
  KLExtractionParams params = *pSrcParams;
  if (!pIcao->icaoManualParams) {
    KLDetectWhatIcaoWarnsOf(*pIcao, &params);
    params.detectGlasses = true;
    params.determineGender = params.recognizeEmotion = params.determineAge = params.determineEthnicity =
        false;
    params.detectBeard = params.detectMustache = params.detectHat = false;
  }
  return KLExtractParamsCopy(&params, pParams);
}

void KLDetectWhatIcaoWarnsOf(const KLIcaoParams& icao, KLExtractionParams* pParams) {
  using Warnings = KIcaoWarnings;
  const auto isWanted = [&](Warnings warnings) { return !KHas(icao.icaoWarningsFilter, warnings); };
  pParams->detectProperties = isWanted(Warnings::DarkGlasses | Warnings::Blink | Warnings::MouthOpen);
  pParams->recognizeExpression = isWanted(Warnings::Expression);
  pParams->detectDarkGlasses = isWanted(Warnings::DarkGlasses);
  pParams->detectBlink = isWanted(Warnings::Blink);
  pParams->detectMouthOpen = isWanted(Warnings::MouthOpen);
}
