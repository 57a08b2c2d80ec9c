#include "biometrics/voices/KSMatchingDetails.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {
    KFieldOf<&KSMatchingDetails::score>(u"Score").With(KAttributes::NoWrite)};

K_OBJECT_TYPE(KSMatchingDetails, KObject, .properties = properties)

KResult KSMatchingDetails::Reset() {
  score = 0;
  galleryIndex = -1;
  return 0;
}

KResult KSMatchingDetailsCreate(HKSMatchingDetails* phMatchingDetails) { return KCreate(phMatchingDetails); }
