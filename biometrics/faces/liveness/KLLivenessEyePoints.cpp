#include "biometrics/faces/liveness/KLLivenessEyePoints.h"

#include "biometrics/model/FpModelFit.h"
#include "biometrics/model/KTrainedModel.h"

KResult KLLivenessEyePoints(HKImage hEyeImage, KLPlace* arPoints, KSingle* pScore) {
  K_NOT_NULL(hEyeImage);
  return KleDetectEyePoints(hEyeImage, 0, 0, KSingle(hEyeImage->width), KSingle(hEyeImage->height), arPoints,
                            pScore);
}

KResult KleDetectEyePoints(HKImage hImage, KSingle x, KSingle y, KSingle width, KSingle height,
                           KLPlace* arPoints, KSingle* pScore) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arPoints);
  K_NOT_NULL(pScore);
  constexpr KInt32 count = KLLivenessEyePointCount, startCount = 20;
  KRef<FpModel> model;
  KSingle confidences[count], sum = 0;
  K_TRY(KLoadModel(u"faces/detect-segments/liveness/eye", 0x100, FpModelReadStream,
                   u"Liveness eye points detector model file is missing", model.Out()));
  K_TRY(FpModelFitPoints(model, hImage, x, y, width, height, startCount, count, &arPoints->x, confidences));
  for (const KSingle confidence : confidences) sum += confidence;
  *pScore = sum / count;
  return 0;
}
