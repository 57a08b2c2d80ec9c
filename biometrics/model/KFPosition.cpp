#include "biometrics/model/KFPosition.h"

#include <algorithm>

#include "core/object/KType.h"

namespace {

struct Range {
  KInt32 first, last;

  constexpr Range(KInt32 value) : first(value), last(value) {}
  constexpr Range(KInt32 f, KInt32 l) : first(f), last(l) {}
};

class CodeSet {  // of codes from -4 to 59
 public:
  consteval CodeSet(std::initializer_list<Range> ranges) {
    for (const Range& range : ranges)
      for (KInt32 code = range.first; code <= range.last; code++) bits |= KUInt64(1) << (code - lowest);
  }
  constexpr bool Has(auto value) const {
    const KInt64 bit = KInt64(value) - lowest;
    return bit >= 0 && bit < 64 && bits >> bit & 1;
  }

 private:
  static constexpr KInt32 lowest = -4;
  KUInt64 bits = 0;
};

using Position = KFPosition;
using Impression = KFImpressionType;

struct Composition {
  Position position;
  KInt32 parts[6];  // ends with none
};
constexpr KInt32 none = -1;
constexpr Composition compositions[] = {
    {Position::PlainRightThumb, {1, none}},
    {Position::PlainLeftThumb, {6, none}},
    {Position::PlainRightFourFingers, {2, 3, 4, 5, none}},
    {Position::PlainLeftFourFingers, {10, 9, 8, 7, none}},
    {Position::PlainThumbs, {6, 1, none}},
    {Position::RightFullPalm, {1, 2, 3, 4, 5, 29}},
    {Position::LeftFullPalm, {6, 7, 8, 9, 10, 30}},
    {Position::RightUpperPalm, {2, 3, 4, 5, 29, none}},
    {Position::LeftUpperPalm, {7, 8, 9, 10, 30, none}},
    {Position::RightIndexMiddleFingers, {2, 3, none}},
    {Position::RightMiddleRingFingers, {3, 4, none}},
    {Position::RightRingLittleFingers, {4, 5, none}},
    {Position::LeftIndexMiddleFingers, {8, 7, none}},
    {Position::LeftMiddleRingFingers, {9, 8, none}},
    {Position::LeftRingLittleFingers, {10, 9, none}},
    {Position::RightIndexLeftIndexFingers, {7, 2, none}},
    {Position::RightIndexMiddleRingFingers, {2, 3, 4, none}},
    {Position::RightMiddleRingLittleFingers, {3, 4, 5, none}},
    {Position::LeftIndexMiddleRingFingers, {9, 8, 7, none}},
    {Position::LeftMiddleRingLittleFingers, {10, 9, 8, none}},
    {Position::UnknownTwoFingers, {0, 0, none}},
    {Position::UnknownThreeFingers, {0, 0, 0, none}},
    {Position::UnknownFourFingers, {0, 0, 0, 0, none}},
};

Composition CompositionOf(Position position) {
  for (const Composition& composition : compositions)
    if (composition.position == position) return composition;
  return {position, {KInt32(position), none}};
}

constexpr CodeSet palmRange{{16, 39}};  // the codes that are no fingers

bool Covers(Position unknown, Position position) {  // an unknown position stands for known ones
  constexpr CodeSet fullAndUpperPalms{21, 23, 26, 28};
  switch (unknown) {
    case Position::Unknown:
      return KFPositionIsOneFinger(position);
    case Position::UnknownPalm:
      return KFPositionIsPalm(position) && !fullAndUpperPalms.Has(position);
    case Position::UnknownTwoFingers:
      return KFPositionIsTwoFingers(position);
    case Position::UnknownThreeFingers:
      return KFPositionIsThreeFingers(position);
    case Position::UnknownFourFingers:
      return KFPositionIsFourFingers(position);
    default:
      return false;
  }
}

bool IsSwipe(Impression value) { return value == Impression::LiveScanVerticalSwipe; }

bool Covers(Impression entry, Impression asked) {
  using Is = bool (*)(Impression);
  static constexpr Is alike[] = {KFImpressionTypeIsPalm, KFImpressionTypeIsFinger, KFImpressionTypeIsLatent};
  static constexpr Is opposites[][2] = {
      // a type that is neither goes with both
      {KFImpressionTypeIsPlain, KFImpressionTypeIsRolled},
      {KFImpressionTypeIsPlain, IsSwipe},
      {KFImpressionTypeIsRolled, IsSwipe},
      {KFImpressionTypeIsContactless, KFImpressionTypeIsLiveScanContact},
      {KFImpressionTypeIsLiveScan, KFImpressionTypeIsNonLiveScan},
      {KFImpressionTypeIsOptical, KFImpressionTypeIsNonOptical},
  };
  for (const Is is : alike)
    if (is(entry) != is(asked)) return false;
  for (const auto& [is, isOpposite] : opposites)
    if ((is(entry) && isOpposite(asked)) || (isOpposite(entry) && is(asked))) return false;
  return true;
}

}  // namespace

K_ENUM_TYPE(KFPosition)
K_ENUM_TYPE(KFImpressionType)
K_ENUM_TYPE(KFPatternClass)

#define K_CODES(Predicate, Type, ...)            \
  bool Predicate(Type value) {                   \
    static constexpr CodeSet codes{__VA_ARGS__}; \
    return codes.Has(value);                     \
  }
K_CODES(KFPositionIsValid, KFPosition, {-4, -2}, {0, 15}, {20, 36}, {40, 50})
K_CODES(KFPositionIsValidFinger, KFPosition, {-4, -2}, {0, 15}, {40, 50})
K_CODES(KFPositionIsPalm, KFPosition, {20, 36})
K_CODES(KFPositionIsSingleFinger, KFPosition, {0, 10})
K_CODES(KFPositionIsOneFinger, KFPosition, {0, 12})
K_CODES(KFPositionIsTwoFingers, KFPosition, 15, {40, 46}, -2)
K_CODES(KFPositionIsThreeFingers, KFPosition, {47, 50}, -3)
K_CODES(KFPositionIsFourFingers, KFPosition, 13, 14, -4)
K_CODES(KFPositionIsLeft, KFPosition, {6, 10}, 12, 14, 23, 24, 27, 28, 30, {34, 36}, {43, 45}, 49, 50)
K_CODES(KFPositionIsRight, KFPosition, {1, 5}, 11, 13, 21, 22, 25, 26, 29, {31, 33}, {40, 42}, 47, 48)
bool KFPositionIsFinger(KFPosition value) { return !palmRange.Has(value); }
bool KFPositionIsKnown(KFPosition value) { return KInt32(value) > 0 && value != KFPosition::UnknownPalm; }

K_CODES(KFImpressionTypeIsValid, KFImpressionType, {0, 29}, 41, 42)
K_CODES(KFImpressionTypeIsValidFinger, KFImpressionType, {0, 9}, {20, 29}, 41, 42)
K_CODES(KFImpressionTypeIsPalm, KFImpressionType, {10, 15}, 28, 29)
K_CODES(KFImpressionTypeIsPlain, KFImpressionType, 0, 2, 20, 22, 24, 26, 42)
K_CODES(KFImpressionTypeIsRolled, KFImpressionType, 1, 3, 21, 23, 25, 27, 41)
K_CODES(KFImpressionTypeIsLatent, KFImpressionType, {4, 7}, {12, 15})
K_CODES(KFImpressionTypeIsLiveScan, KFImpressionType, 0, 1, {8, 10}, {20, 27})
K_CODES(KFImpressionTypeIsNonLiveScan, KFImpressionType, 2, 3, 11)
K_CODES(KFImpressionTypeIsLiveScanContact, KFImpressionType, {20, 23})
K_CODES(KFImpressionTypeIsContactless, KFImpressionType, 9, {24, 27}, 41, 42)
K_CODES(KFImpressionTypeIsOptical, KFImpressionType, 20, 21, 24, 25)
K_CODES(KFImpressionTypeIsNonOptical, KFImpressionType, 22, 23, 26, 27)
K_CODES(KFImpressionTypeIsUnrestricted, KFImpressionType, 28, 29, 41, 42)
bool KFImpressionTypeIsFinger(KFImpressionType value) {
  return KInt32(value) < 0 || KFImpressionTypeIsValidFinger(value);
}

KResult KFPositionIsSupported(KFPosition value, const KFPosition* arSupportedPositions, KInt32 count,
                              KBoolean* pResult) {
  K_VALID(KFPositionIsValid(value), value);
  if (count != 0) K_NOT_NULL(arSupportedPositions);
  K_NOT_NEGATIVE(count);
  K_NOT_NULL(pResult);
  *pResult = std::any_of(arSupportedPositions, arSupportedPositions + count,
                         [=](Position entry) { return entry == value || Covers(entry, value); });
  return 0;
}

KResult KFPositionGetParts(KFPosition value, const KFPosition* arMissingPositions,
                           KInt32 missingPositionCount, KFPosition* arValue, KInt32 valueLength) {
  K_VALID_ENUM(value);
  if (missingPositionCount != 0) K_NOT_NULL(arMissingPositions);
  K_NOT_NEGATIVE(missingPositionCount);
  KUInt64 missing = 0;
  for (KInt32 i = 0; i < missingPositionCount; i++) {
    const Position position = arMissingPositions[i];
    if (position == Position::Unknown || !KFPositionIsSingleFinger(position))
      return KErrorReportW(keArgument, u"One of arMissingPositions elements is invalid",
                           u"arMissingPositions");
    missing |= KUInt64(1) << KInt32(position);
  }
  KInt32 count = 0;
  for (const KInt32 part : CompositionOf(value).parts) {
    if (part == none) break;
    if (missing >> part & 1) continue;
    if (arValue) {
      if (count >= valueLength)
        return KErrorReportW(keArgument, u"resultsLength is insufficient", u"resultsLength");
      arValue[count] = Position(part);
    }
    count++;
  }
  return count;
}

KFImpressionType KFImpressionTypePalmToFinger(KFImpressionType value) {
  switch (value) {
    case Impression::NonliveScanPalm:
      return Impression::NonliveScanPlain;
    case Impression::LatentPalmImpression:
    case Impression::LatentPalmTracing:
    case Impression::LatentPalmPhoto:
    case Impression::LatentPalmLift:
      return Impression(KInt32(value) - 8);
    case Impression::Other:
    case Impression::Unknown:
      return value;
    default:
      return Impression::LiveScanPlain;
  }
}

bool KFImpressionTypesAreCompatible(KFImpressionType current, KFImpressionType candidate) {
  if (KFImpressionTypeIsUnrestricted(current)) return true;
  return KFImpressionTypeIsPalm(current) ? KFImpressionTypeIsPalm(candidate)
                                         : KFImpressionTypeIsFinger(candidate);
}

KResult KFImpressionTypeIsSupported(KFImpressionType value,
                                    const KFImpressionType* arSupportedImpressionTypes, KInt32 count,
                                    KBoolean* pResult) {
  K_VALID(KFImpressionTypeIsValid(value), value);
  if (count != 0) K_NOT_NULL(arSupportedImpressionTypes);
  K_NOT_NEGATIVE(count);
  K_NOT_NULL(pResult);
  *pResult =
      std::any_of(arSupportedImpressionTypes, arSupportedImpressionTypes + count, [=](Impression entry) {
        return entry == value || (KFImpressionTypeIsValid(entry) && Covers(entry, value));
      });
  return 0;
}

bool KFPositionIsCompatibleWithImpressionType(KFPosition position, KFImpressionType impressionType) {
  if (KFImpressionTypeIsUnrestricted(impressionType)) return true;
  if (KFImpressionTypeIsPalm(impressionType)) return KFPositionIsPalm(position);
  if (KFImpressionTypeIsRolled(impressionType)) return KFPositionIsSingleFinger(position);
  return KFPositionIsFinger(position);
}

bool KFPositionIsPrint(KFPosition position, KFImpressionType impressionType) {
  return (KFPositionIsSingleFinger(position) || KFPositionIsPalm(position)) &&
         KFPositionIsCompatibleWithImpressionType(position, impressionType);
}

bool KFPatternClassIsValidForPosition(KFPatternClass value, KFPosition position) {
  return palmRange.Has(position) ? value == KFPatternClass::Unknown : KFPatternClassIsValid(value);
}
