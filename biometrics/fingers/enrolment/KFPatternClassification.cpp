#include "biometrics/fingers/enrolment/KFPatternClassification.h"

#include <algorithm>

#include "biometrics/fingers/enrolment/KFWindowModel.h"
#include "biometrics/fingers/segmentation/KFModel.h"

KResult KFingerDeterminePatternClass(HKImage hImage, KFPatternClass* pPatternClass, KUInt8* pConfidence) {
  using Class = KFPatternClass;
  static constexpr Class classes[] = {Class::PlainArch, Class::RightSlantLoop, Class::LeftSlantLoop,
                                      Class::TentedArch, Class::Whorl};
  static constexpr KFWindowModel model{u"fingers/detect-segments/classifier",
                                       0x200,
                                       u"Fingers classifier model file is missing",
                                       250,
                                       256,
                                       std::size(classes)};
  K_NOT_NULL(pPatternClass);
  K_NOT_NULL(pConfidence);
  KRef<KBlob> output;
  K_TRY(KFRunWindowModel(model, hImage, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  const auto best = std::ranges::max_element(values);  // the first of equal ones
  *pPatternClass = classes[best - values.begin()];
  *pConfidence = KFPercentOf(*best);
  return 0;
}
