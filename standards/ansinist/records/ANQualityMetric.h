// How good a picture or a part of it is, by whose algorithm. Rows for any value that has these three.

#pragma once

#include "standards/ansinist/records/ANValues.h"

struct ANQualityMetric {
  KUInt8 score = 0;  // 0 to 100; 254: the algorithm failed, 255: nobody tried
  KUInt16 algorithmVendorId = 0, algorithmProductId = 0;
  bool operator==(const ANQualityMetric&) const = default;
};
K_DECLARE_TYPE(ANQualityMetric);

bool ANIsQualityScore(KUInt8 value);
bool ANIsQualityVendor(KUInt16 value, KVersion version);

inline constexpr KWChar anBadQualityFormat[] = u"has an invalid format in";
template <class T, KInt32 which>
constexpr ANItem ANQualityItemOf() {
  if constexpr (which == 0)
    return ANItemOf<ANNumber, &T::score, ANIsQualityScore>(anBadQualityFormat, u"has invalid score value in");
  else if constexpr (which == 1)
    return ANItemOf<ANHexNumber<4>, &T::algorithmVendorId, ANIsQualityVendor>(
        anBadQualityFormat, u"has invalid algorithm vendor ID value in");
  else
    return ANItemOf<ANNumber, &T::algorithmProductId, [](KUInt16 value) { return value != 0; }>(
        anBadQualityFormat, u"has invalid algorithm product ID value in");
}
#define AN_QUALITY_ITEMS(T) ANQualityItemOf<T, 0>(), ANQualityItemOf<T, 1>(), ANQualityItemOf<T, 2>()

// A collection whose accessors of single values are known with "Ex", too.
#define K_DECLARE_AN_SCORES(Owner, Item, Items)                   \
  K_DECLARE_AN_COLLECTION(Owner, Item, Items, ANQualityMetric);   \
  inline constexpr auto& Owner##Get##Item##Ex = Owner##Get##Item; \
  inline constexpr auto& Owner##Set##Item##Ex = Owner##Set##Item
