#include "biometrics/faces/liveness/KLSimpleLiveness.h"

#include <algorithm>
#include <cmath>

#include "core/object/KError.h"

namespace {

using State = KLSimpleLivenessState;

constexpr KSingle sampleStep = 3, maxYaw = 20;  // degrees

KSingle Clamp01(KSingle value) { return value > 0 ? std::min(value, 1.f) : 0; }  // 0 for no number, too

KSingle Falloff(KSingle value, KSingle limit) { return Clamp01(1 - std::abs(std::pow(value / limit, 3.f))); }

// How differently far from the middle of the normalised face the points of each pair are.
KSingle MeasureAsymmetry(const KLPlace* points) {
  constexpr KSingle middle = 100;
  static constexpr KUInt8 pairs[][2] = {{0, 16},  {1, 15},  {2, 14},  {3, 13},  {4, 12},  {5, 11},  {6, 10},
                                        {7, 9},   {17, 26}, {18, 25}, {19, 24}, {20, 23}, {21, 22}, {36, 45},
                                        {37, 44}, {38, 43}, {39, 42}, {40, 47}, {41, 46}, {48, 54}, {49, 53},
                                        {50, 52}, {59, 55}, {58, 56}, {60, 64}, {61, 63}, {67, 65}};
  KSingle sum = 0;
  for (const auto& [left, right] : pairs)
    sum += std::abs(std::abs(middle - points[left].x) - std::abs(middle - points[right].x));
  return sum / KSingle(std::size(pairs));
}

bool SampleAsymmetry(State& s, const KLSimpleLivenessFrame& frame) {
  if (std::abs(frame.yaw - s.lastYawAsymmetry) < sampleStep || std::abs(frame.yaw) <= 3 ||
      std::abs(frame.yaw) >= maxYaw)
    return false;
  const KSingle confidence = Clamp01((frame.pointConfidence / 100 - 0.6f) / 0.4f);
  s.lastYawAsymmetry = frame.yaw;
  s.asymmetry.Push({5 * frame.yaw,
                    confidence * MeasureAsymmetry(frame.arTransformedPoints) * (frame.yaw > 0 ? 5.f : -5.f)});
  return true;
}

void SampleEye(State::Eye& eye, KSingle yaw, const KLPlace* points) {
  const KSingle width = std::hypot(points[0].x - points[2].x, points[0].y - points[2].y);
  if (!(width > 0)) return;
  const KSingle x = 10 * yaw + 250, offset = points[1].x - (points[0].x + points[2].x) / 2;
  eye.min = eye.history.count ? std::min(eye.min, x) : x;
  eye.max = eye.history.count ? std::max(eye.max, x) : x;
  eye.history.Push({x, offset * 1700 / width + 250});
}

bool SampleEyes(State& s, const KLSimpleLivenessFrame& frame) {
  constexpr KSingle minConfidence = 60;
  if (std::min(frame.leftEyeConfidence, frame.rightEyeConfidence) <= minConfidence ||
      std::abs(frame.yaw - s.lastYawEyes) < sampleStep || std::abs(frame.yaw) >= maxYaw)
    return false;
  s.lastYawEyes = frame.yaw;
  SampleEye(s.leftEye, frame.yaw, frame.arLeftEyePoints);
  SampleEye(s.rightEye, frame.yaw, frame.arRightEyePoints);
  return true;
}

KSingle ScoreAsymmetry(const State::History& history) {
  const KLLine line = KLLinearFit(history.Span(), true);
  return Clamp01((line.a - 0.2f) / 0.2f) * Clamp01(0.2f * KSingle(history.count)) *
         Clamp01((50 - line.squaredError) / 50 + 0.5f) * Clamp01((line.range - 50) / 50 + 0.5f);
}

KSingle ScoreEyes(const State::Eye& leftEye, const State::Eye& rightEye) {
  const KLLine left = KLLinearFit(leftEye.history.Span(), false),
               right = KLLinearFit(rightEye.history.Span(), false);
  const KSingle leftError = left.squaredError + 1, rightError = right.squaredError + 1;
  KSingle slope = (right.a * leftError + left.a * rightError) / (leftError + rightError);
  if (slope > 0.6f) slope /= 2;
  const KSingle shape = Clamp01(7 * (1.68f - std::pow(std::pow((slope - 0.55f) * 50, 2.f), 0.09f)));
  const KSingle yawRange = std::max(leftEye.max - leftEye.min, rightEye.max - rightEye.min);
  return shape * Clamp01(0.2f * KSingle(std::min(leftEye.history.count, rightEye.history.count))) *
         Falloff(std::min(left.squaredError, right.squaredError), 5000) * Clamp01(10 * yawRange);
}

}  // namespace

KResult KLSimpleLivenessStep(KLSimpleLivenessState* pState, const KLSimpleLivenessFrame& frame) {
  K_NOT_NULL(pState);
  K_NOT_NULL(frame.arTransformedPoints);
  K_NOT_NULL(frame.arLeftEyePoints);
  K_NOT_NULL(frame.arRightEyePoints);
  State& s = *pState;
  const bool hasAsymmetry = SampleAsymmetry(s, frame), hasEyes = SampleEyes(s, frame);
  if (!hasAsymmetry && !hasEyes) return 0;
  const KSingle ofSides = ScoreAsymmetry(s.asymmetry);
  const KSingle ofEyes = ScoreEyes(s.leftEye, s.rightEye) * Clamp01(2 * (ofSides - 0.3f));
  s.score = Clamp01((0.7f * ofEyes + 0.3f * ofSides) / 2 + s.score / 2);
  return 0;
}

KLLine KLLinearFit(std::span<const KLPlace> pairs, bool includeZero) {
  if (pairs.size() < 2) return {};
  const double n = double(pairs.size());
  double x = 0, y = 0, xy = 0, xx = 0, error = 0;
  KSingle low = includeZero ? 0 : pairs[0].y, high = low;
  for (const KLPlace& p : pairs) {
    x += p.x;
    y += p.y;
    xy += double(p.x) * p.y;
    xx += double(p.x) * p.x;
    low = std::min(low, p.y);
    high = std::max(high, p.y);
  }
  const double spread = x * x - n * xx, a = spread != 0 ? (y * x - n * xy) / spread : 0, b = (y - a * x) / n;
  for (const KLPlace& p : pairs) error += std::pow(a * p.x + b - p.y, 2);
  return {KSingle(a), KSingle(b), KSingle(error / n), high - low};
}
