#include "biometrics/fingers/matching/KFMatchingDetails.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {
    KFieldOf<&KFMatchingDetails::score>(u"Score").With(KAttributes::NoWrite)};

K_OBJECT_TYPE(KFMatchingDetails, KObject, .properties = properties)

KResult KFMatchingDetails::Reset() {
  score = rawScore = 0;
  galleryIndex = -1;
  for (Part& part : parts) {
    static_cast<KfmAlignment&>(part) = {};
    part.score = -1;
    K_TRY(part.pairs.Clear());
  }
  return 0;
}
