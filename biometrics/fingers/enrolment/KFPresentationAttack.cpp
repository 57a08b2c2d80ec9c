#include "biometrics/fingers/enrolment/KFPresentationAttack.h"

#include "biometrics/fingers/enrolment/KFWindowModel.h"
#include "biometrics/fingers/segmentation/KFModel.h"

KResult KFingerDetectPresentationAttack(HKImage hImage, KUInt8* pConfidence) {
  static constexpr KFWindowModel model{u"fingers/detect-segments/pad",
                                       0x100,
                                       u"Fingers presentation attack detection model file is missing",
                                       500,
                                       512,
                                       1};
  K_NOT_NULL(pConfidence);
  KRef<KBlob> output;
  K_TRY(KFRunWindowModel(model, hImage, output.Out()));
  *pConfidence = KFPercentOf(output->data[0]);
  return 0;
}
