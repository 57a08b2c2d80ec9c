#include "core/object/KNameStringPair.h"

#include "core/object/KType.h"

static constexpr KMember fields[] = {KFieldOf<&KNameStringPair::key>(u"Key"),
                                     KFieldOf<&KNameStringPair::value>(u"Value")};

K_STRUCT_TYPE(KNameStringPair, .fields = fields)

KResult KNameStringPairInit(const KText& key, const KText& value, KNameStringPair* pValue) {
  K_NOT_NULL(pValue);
  KNameStringPair pair;
  K_TRY(KStringGet(key, pair.key.Out()));
  K_TRY(KStringGet(value, pair.value.Out()));
  *pValue = std::move(pair);
  return 0;
}

KResult KNameStringPairCopy(const KNameStringPair* pSrcValue, KNameStringPair* pDstValue) {
  K_NOT_NULL(pSrcValue);
  K_NOT_NULL(pDstValue);
  return KNameStringPairInit(pSrcValue->key, pSrcValue->value, pDstValue);
}

KResult KNameStringPairDispose(KNameStringPair* pValue) {
  K_NOT_NULL(pValue);
  *pValue = {};
  return 0;
}
