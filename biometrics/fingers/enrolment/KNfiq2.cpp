#include "biometrics/fingers/enrolment/KNfiq2.h"

#include "core/object/KModule.h"
#include "core/services/plugins/KDynamicBindings.h"
#include "core/services/system/KPath.h"

namespace {

template <class... Arguments>
KInt32 (*EntryLike(KResult (*)(Arguments...)))(Arguments...);

decltype(EntryLike(KNfiq2ComputeFeatures)) computeFeatures;
KDynamicBindings* bindings;

KResult Load() {
  constexpr KDynamicSymbol symbol{u"nfiq2ComputeFeatures"};
  HKModule hModule;
  KRef<KString> file, directory;
  KRef<KDynamicBindings> created;
  KBoolean isLoaded;
  K_TRY(K_MODULE(&hModule));
  K_TRY(KModuleGetFileName(hModule, file.Out()));
  K_TRY(KPathGetDirectory(file, directory.Out()));
  K_TRY(KDynamicBindingsCreate(created.Out()));
  K_TRY(KDynamicBindingsBindExW(created, u"Nfiq2", directory, &symbol, 1, &computeFeatures, &isLoaded));
  if (!isLoaded) return KErrorReportW(keModuleNotFound, u"NFIQ2 library could not be loaded");
  bindings = created.Detach();
  return 0;
}

KResult Unload() { return KRelease(std::exchange(bindings, nullptr)); }

}  // namespace

K_STATIC_TYPE(Nfiq2, .initialize = Load, .finalize = Unload)

KResult KNfiq2ComputeFeatures(const void* pBmpData, KSizeType bmpSize, KInt32* pUnifiedQuality,
                              KDouble* pOclMu, KDouble* pOclSigma, KDouble* pLcsMu, KDouble* pLcsSigma,
                              KDouble* pFdaMu, KDouble* pFdaSigma, KDouble* pRvuMu, KDouble* pRvuSigma,
                              KDouble* pOflMu, KDouble* pOflSigma, KDouble* pMu, KDouble* pMmb,
                              KDouble* pMinCnt, KDouble* pMinCom, KDouble* pMinMu, KDouble* pMinOcl,
                              KDouble* pArea, KDouble* pCohSum, KDouble* pCohRel, KInt32 reserved1,
                              KDouble* pPow, KInt32 reserved2, KDouble* pGab, KInt32 reserved3,
                              KDouble* pUniformImage, KDouble* pEmptyImageOrContrastTooLow,
                              KDouble* pFingerprintImageWithMinutiae,
                              KDouble* pSufficientFingerprintForeground) {
  K_NOT_NULL(pBmpData);
  K_NOT_NULL(pUnifiedQuality);
  K_NOT_NULL(pOclMu);
  K_NOT_NULL(pOclSigma);
  K_NOT_NULL(pLcsMu);
  K_NOT_NULL(pLcsSigma);
  K_NOT_NULL(pFdaMu);
  K_NOT_NULL(pFdaSigma);
  K_NOT_NULL(pRvuMu);
  K_NOT_NULL(pRvuSigma);
  K_NOT_NULL(pOflMu);
  K_NOT_NULL(pOflSigma);
  K_NOT_NULL(pMu);
  K_NOT_NULL(pMmb);
  K_NOT_NULL(pMinCnt);
  K_NOT_NULL(pMinCom);
  K_NOT_NULL(pMinMu);
  K_NOT_NULL(pMinOcl);
  K_NOT_NULL(pArea);
  K_NOT_NULL(pCohSum);
  K_NOT_NULL(pCohRel);
  K_NOT_NULL(pPow);
  K_NOT_NULL(pGab);
  K_NOT_NULL(pUniformImage);
  K_NOT_NULL(pEmptyImageOrContrastTooLow);
  K_NOT_NULL(pFingerprintImageWithMinutiae);
  K_NOT_NULL(pSufficientFingerprintForeground);
  K_TRY(KTypeOfEnsureInitialized(Nfiq2TypeOf));
  const KInt32 result = computeFeatures(
      pBmpData, bmpSize, pUnifiedQuality, pOclMu, pOclSigma, pLcsMu, pLcsSigma, pFdaMu, pFdaSigma, pRvuMu,
      pRvuSigma, pOflMu, pOflSigma, pMu, pMmb, pMinCnt, pMinCom, pMinMu, pMinOcl, pArea, pCohSum, pCohRel,
      reserved1, pPow, reserved2, pGab, reserved3, pUniformImage, pEmptyImageOrContrastTooLow,
      pFingerprintImageWithMinutiae, pSufficientFingerprintForeground);
  return result ? KErrorReportW(keFailed) : KResult(0);
}
