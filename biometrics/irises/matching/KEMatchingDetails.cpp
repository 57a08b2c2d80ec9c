#include "biometrics/irises/matching/KEMatchingDetails.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {
    KFieldOf<&KEMatchingDetails::score>(u"Score").With(KAttributes::NoWrite)};

K_OBJECT_TYPE(KEMatchingDetails, KObject, .properties = properties)

KResult KEMatchingDetails::Reset() {
  score = 0;
  galleryIndex = -1;
  return 0;
}
