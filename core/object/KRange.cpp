#include "core/object/KRange.h"

#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember rangeFields[] = {KFieldOf<&KRange::from>(u"From"), KFieldOf<&KRange::to>(u"To")};
static constexpr KMember indexPairFields[] = {KFieldOf<&KIndexPair::index1>(u"Index1"),
                                              KFieldOf<&KIndexPair::index2>(u"Index2")};

K_STRUCT_TYPE(
    KRange,
    .toString =
        [](const void* pValue, HKString, HKString* phValue) {
          const auto& range = *static_cast<const KRange*>(pValue);
          return KStringFormatW(phValue, u"{I}-{I}", range.from, range.to);
        },
    .fields = rangeFields)
K_STRUCT_TYPE(
    KIndexPair,
    .toString =
        [](const void* pValue, HKString, HKString* phValue) {
          const auto& pair = *static_cast<const KIndexPair*>(pValue);
          return KStringFormatW(phValue, u"{I}, {I}", pair.index1, pair.index2);
        },
    .fields = indexPairFields)
