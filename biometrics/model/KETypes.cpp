#include "biometrics/model/KETypes.h"

#include <algorithm>

#include "core/object/KType.h"

K_ENUM_TYPE(KEPosition)
K_ENUM_TYPE(KEImageType, .upperName = u"KE_Image_Type")

KResult KEPositionIsSupported(KEPosition value, const KEPosition* arSupportedPositions, KInt32 count,
                              KBoolean* pResult) {
  K_VALID(KEPositionIsValid(value), value);
  if (count != 0) K_NOT_NULL(arSupportedPositions);
  K_NOT_NEGATIVE(count);
  K_NOT_NULL(pResult);
  *pResult = std::any_of(arSupportedPositions, arSupportedPositions + count, [=](KEPosition entry) {
    return entry == value || (entry == KEPosition::Unknown && !KEPositionIsBoth(value));
  });
  return 0;
}
