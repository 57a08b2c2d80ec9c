#include "biometrics/faces/enrolment/KLPortrait.h"

#include "biometrics/faces/documents/KleBackground.h"
#include "biometrics/faces/documents/KleEyes.h"
#include "biometrics/faces/documents/KleTokenImage.h"
#include "biometrics/faces/enrolment/KLIcaoCheck.h"
#include "biometrics/faces/points/KleColors.h"
#include "biometrics/model/FpHead.h"

KResult KLCreatePortrait(HKLAttributes hAttributes, const KLParams* pParams, HKLAttributes* phPortrait) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pParams);
  K_NOT_NULL(phPortrait);
  const KLIcaoParams& icao = pParams->icao;
  KRef<KLAttributes> portrait;
  K_TRY(
      KleCreateTokenAttributes(&pParams->tokenImage, hAttributes, icao.icaoRemoveBackground, portrait.Out()));
  if (icao.icaoRemoveRedEye && KleColors::AreIn(*portrait->originalImage)) K_TRY(KleRemoveRedEye(portrait));
  if (icao.icaoRemoveBackground) K_TRY(KleRemoveBackground(portrait, icao.icaoBackgroundColor));
  if (icao.checkIcaoCompliance) K_TRY(KLIcaoCheckToken(&icao, &pParams->extraction, portrait, hAttributes));
  *phPortrait = portrait.Detach();
  return 0;
}

KResult KLSetThumbnail(HKLAttributes hDst, HKLAttributes hSrc, const KLParams* pParams) {
  K_NOT_NULL(hDst);
  K_NOT_NULL(hSrc);
  K_NOT_NULL(pParams);
  if (!pParams->thumbnail.createThumbnailImage) return 0;
  if (!KleHasTokenImage(*hSrc)) return KLAttributesSetThumbnail(hDst, nullptr);
  KLParams params = *pParams;
  params.tokenImage.tokenImageWidth = params.thumbnail.thumbnailImageWidth;
  params.icao.checkIcaoCompliance = false;
  // Pupils are found by the points around the eyes. Who only knows where the eyes are gets his picture, too.
  params.icao.icaoRemoveRedEye &= hSrc->featurePoints.count == FpHead::pointCount;
  KRef<KLAttributes> portrait;
  K_TRY(KLCreatePortrait(hSrc, &params, portrait.Out()));
  return KLAttributesSetThumbnail(hDst, portrait->originalImage);
}
