#include "biometrics/fingers/segmentation/KFSegmentDetection.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

namespace {

constexpr KSingle degree = std::numbers::pi_v<KSingle> / 180;

struct Point {
  KSingle x, y;
};

class Turn {  // counterclockwise, about the origin
 public:
  explicit Turn(KSingle degrees) : sine(std::sin(degrees * degree)), cosine(std::cos(degrees * degree)) {}
  Point operator()(KSingle x, KSingle y) const { return {sine * y + cosine * x, cosine * y - sine * x}; }

 private:
  KSingle sine, cosine;
};

KSingle ShareOf(const KFSegmentDetection& a, const KFSegmentDetection& b) {
  const auto common = [](KSingle start, KSingle length, KSingle otherStart, KSingle otherLength) {
    return std::max(0.f, std::min(start + length, otherStart + otherLength) - std::max(start, otherStart));
  };
  const KSingle intersection =
      common(a.left, a.width, b.left, b.width) * common(a.top, a.height, b.top, b.height);
  return intersection / (a.width * a.height + b.width * b.height - intersection);
}

}  // namespace

KFSegmentDetection KFSegmentDetection::Create(KSingle centerX, KSingle centerY, KSingle width, KSingle height,
                                              KSingle angle, KSingle score) {
  KFSegmentDetection result{.left = centerX - width / 2,
                            .top = centerY - height / 2,
                            .width = width,
                            .height = height,
                            .angle = angle,
                            .score = score,
                            .centerX = centerX,
                            .centerY = centerY};
  const Turn turn(angle - 90);
  const Point corners[] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
  for (KInt32 i = 0; i < 4; i++) {
    const Point corner = turn(corners[i].x * width / 2, corners[i].y * height / 2);
    result.corners[i] = {KInt32(centerX + corner.x), KInt32(centerY + corner.y)};
  }
  return result;
}

KResult KFSegmentSuppressOverlaps(const KListOf<KFSegmentDetection>& detections, KSingle threshold,
                                  KInt32 maxCount, KListOf<KFSegmentDetection>* pResult) {
  KListOf<KFSegmentDetection> sorted;
  K_TRY(sorted.CopyFrom(detections));
  std::ranges::sort(sorted.Span(), [](const KFSegmentDetection& a, const KFSegmentDetection& b) {
    return std::tie(a.score, a.index) > std::tie(b.score, b.index);
  });
  K_TRY(pResult->Clear());
  for (const KFSegmentDetection& detection : sorted) {
    if (pResult->count >= maxCount) break;
    const auto covers = [&](const KFSegmentDetection& better) {
      return ShareOf(better, detection) > threshold;
    };
    if (std::ranges::none_of(pResult->Span(), covers)) K_TRY(pResult->Add(detection));
  }
  return 0;
}

KSingle KFSegmentMeanAngle(std::span<const KFSegmentDetection> detections) {
  if (detections.empty()) return 90;
  if (detections.size() == 1) return detections[0].angle;
  KSingle sine = 0, cosine = 0;
  for (const KFSegmentDetection& detection : detections) {
    sine += std::sin(detection.angle * degree);
    cosine += std::cos(detection.angle * degree);
  }
  const KSingle angle = std::atan2(sine, cosine) / degree;
  return angle < 0 ? angle + 360 : angle;
}

void KFSegmentScaleDetections(std::span<KFSegmentDetection> detections, KSingle scaleX, KSingle scaleY) {
  for (KFSegmentDetection& d : detections) {
    for (KSingle* pValue : {&d.left, &d.width, &d.centerX}) *pValue *= scaleX;
    for (KSingle* pValue : {&d.top, &d.height, &d.centerY}) *pValue *= scaleY;
    for (KPoint& corner : d.corners)
      corner = {KInt32(KSingle(corner.x) * scaleX), KInt32(KSingle(corner.y) * scaleY)};
  }
}

void KFSegmentOrderDetections(std::span<KFSegmentDetection> detections, KSingle handAngle) {
  const Turn turn(90 - handAngle);
  for (KFSegmentDetection& d : detections) {
    d.uprightLeft = turn(d.left, d.top).x;
    d.uprightCenterY = turn(d.centerX, d.centerY).y;
  }
  std::ranges::sort(detections, [](const KFSegmentDetection& a, const KFSegmentDetection& b) {
    return std::tie(a.uprightLeft, a.index) < std::tie(b.uprightLeft, b.index);
  });
}
