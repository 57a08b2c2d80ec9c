#include "biometrics/fingers/segmentation/KFExpectedFingers.h"

#include <algorithm>

namespace {

constexpr KInt32 maxPartCount = 6;

// A left palm is looked at from its little finger on, as the slap of that hand is.
KInt32 GetParts(KFPosition position, KFPosition* arParts) {
  const KInt32 count = KFPositionGetParts(position, nullptr, 0, arParts, maxPartCount);
  if (position == KFPosition::LeftFullPalm || position == KFPosition::LeftUpperPalm)
    std::reverse(arParts, arParts + count - 1);
  return count;
}

KResult CreateExpected(KFImpressionType impressionType, KFPosition position, bool isMissing,
                       HKFAttributes* phAttributes) {
  KRef<KFAttributes> attributes;
  K_TRY(KFAttributesCreateInternal(impressionType, position, attributes.Out()));
  attributes->status = isMissing ? KBiometricStatus::ObjectMissing : KBiometricStatus::ObjectNotFound;
  attributes->imageIndex = 0;
  *phAttributes = attributes.Detach();
  return 0;
}

}  // namespace

KResult KFAttributesCreateForPosition(KFImpressionType impressionType, KFPosition position,
                                      const KFPosition* arMissingPositions, KInt32 missingPositionCount,
                                      HKFAttributes** parhAttributes, KInt32* pAttributesCount,
                                      KInt32* pActualCount) {
  K_NOT_NULL(pActualCount);
  K_NOT_NULL(parhAttributes);
  K_NOT_NULL(pAttributesCount);
  K_VALID_ENUM(impressionType);
  K_VALID_ENUM(position);
  if (!KFPositionIsCompatibleWithImpressionType(position, impressionType))
    return KErrorReportW(keArgument,
                         u"The specified position is not compatible with the specified impressionType");
  K_NOT_NEGATIVE(missingPositionCount);
  if (missingPositionCount > 0) K_NOT_NULL(arMissingPositions);
  const std::span missing(arMissingPositions, KSizeType(missingPositionCount));
  const auto isFinger = [](KFPosition value) {
    return value != KFPosition::Unknown && KFPositionIsSingleFinger(value);
  };
  if (!std::ranges::all_of(missing, isFinger))
    return KErrorReportW(keArgument, u"One of arMissingPositions items is invalid");

  KFPosition parts[maxPartCount];
  const KInt32 count = GetParts(position, parts);
  KListOf<KRef<KFAttributes>> objects;
  KInt32 actualCount = 0;
  const KFImpressionType typeOfFingers =
      KFPositionIsPalm(position) ? KFImpressionTypePalmToFinger(impressionType) : impressionType;
  K_TRY(objects.SetCount(count));
  for (KInt32 i = 0; i < count; i++) {
    const bool isMissing = std::ranges::find(missing, parts[i]) != missing.end();
    K_TRY(CreateExpected(KFPositionIsPalm(parts[i]) ? impressionType : typeOfFingers, parts[i], isMissing,
                         objects[i].Out()));
    actualCount += !isMissing;
  }
  K_TRY(KObjectsToArray(objects.Span(), parhAttributes, pAttributesCount));
  *pActualCount = actualCount;
  return 0;
}
