#include "biometrics/fingers/segmentation/KFSegmentChecks.h"

#include <algorithm>
#include <cmath>

#include "core/object/KType.h"

using Flags = KFSegmentationFlags;

static constexpr KSingle inch = 25.4f;  // in millimetres

K_ENUM_TYPE(KFSegmentationFlags)

bool KFPositionIsLittleFinger(KFPosition value) {
  return value == KFPosition::RightLittle || value == KFPosition::LeftLittle;
}
bool KFPositionIsMiddleFinger(KFPosition value) {
  return value == KFPosition::RightMiddle || value == KFPosition::LeftMiddle;
}

Flags KFSegmentCheckOutsideImage(std::span<const HKFSegment> segments, const KImage& image) {
  constexpr KSingle marginLength = 3;
  const KInt64 margin =
      std::lround((image.horzResolution + image.vertResolution) * (marginLength / inch) * 0.5f);
  const auto isFarOutside = [&](KPoint corner) {
    return corner.x < -2 * margin || corner.y < -margin || corner.x >= image.width + 2 * margin ||
           corner.y >= image.height + margin;
  };
  Flags flags = Flags::None;
  for (const HKFSegment hSegment : segments)
    if (std::ranges::any_of(hSegment->corners, isFarOutside)) {
      hSegment->checkStatus = KBiometricStatus::BadPosition;
      flags = Flags::SegmentOutsideImage;
    }
  return flags;
}

Flags KFSegmentCheckLength(std::span<const HKFSegment> segments, KSingle horzResolution) {
  constexpr KSingle leastLength = 15, littleFingerShare = 0.66f;
  Flags flags = Flags::None;
  for (const HKFSegment hSegment : segments) {
    const KSingle share = KFPositionIsLittleFinger(hSegment->position) ? littleFingerShare : 1;
    if (KSingle(hSegment->size.height) * inch / horzResolution >= leastLength * share) continue;
    hSegment->checkStatus = KBiometricStatus::TooShort;
    flags = Flags::SegmentTooShort;
  }
  return flags;
}

Flags KFSegmentCheckFingerOrder(std::span<const HKFSegment> segments,
                                std::span<const KFSegmentDetection> detections, KFPosition position) {
  constexpr KSizeType handSize = 4;
  const bool isHand =
      position == KFPosition::PlainRightFourFingers || position == KFPosition::PlainLeftFourFingers;
  if (!isHand || detections.size() != handSize) return Flags::None;
  KSizeType order[handSize] = {0, 1, 2, 3};  // from the lowest
  std::ranges::stable_sort(order, std::greater(), [&](KSizeType i) { return detections[i].uprightCenterY; });
  Flags flags = Flags::None;
  const auto check = [&](KSizeType end, KSizeType next, bool (*isExpected)(KFPosition),
                         KBiometricStatus status, Flags flag) {
    const HKFSegment hEnd = segments[order[end]];
    if (isExpected(hEnd->position) || isExpected(segments[order[next]]->position)) return;
    hEnd->checkStatus = status;
    flags = flags | flag;
  };
  check(0, 1, KFPositionIsLittleFinger, KBiometricStatus::TooNorth, Flags::LittleFingerMisplaced);
  check(3, 2, KFPositionIsMiddleFinger, KBiometricStatus::TooSouth, Flags::MiddleFingerMisplaced);
  return flags;
}
