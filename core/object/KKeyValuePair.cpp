#include "core/object/KKeyValuePair.h"

static constexpr KMember fields[] = {KFieldOf<&KKeyValuePair::key>(u"Key"),
                                     KFieldOf<&KKeyValuePair::value>(u"Value")};

K_STRUCT_TYPE(KKeyValuePair, .fields = fields)

static bool AreEqual(HKValue hValue1, HKValue hValue2) {
  KBoolean result;
  return KObjectEquals(hValue1, hValue2, &result) >= 0 && result;
}

bool KKeyValuePair::operator==(const KKeyValuePair& other) const {
  return AreEqual(key, other.key) && AreEqual(value, other.value);
}
