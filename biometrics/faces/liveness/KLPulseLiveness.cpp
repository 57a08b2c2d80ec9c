#include "biometrics/faces/liveness/KLPulseLiveness.h"

#include <cmath>

#include "biometrics/faces/points/KLImagePart.h"
#include "core/object/KError.h"

namespace {

using State = KLPulseLivenessState;
using Color = std::array<KSingle, 3>;

constexpr KInt32 gridSize = State::gridSize;

KSingle ClampFactor(KSingle value) {  // no number counts as 0
  return value != value ? 0 : std::clamp(value, -1.f, 1.f);
}

// ---- What is seen ----

Color MeanColor(State& s, HKImage hImage, const KRect& part) {
  Color color = KLMeanColor(*hImage, part);
  for (KSizeType i = 0; i < color.size(); i++) {
    if (s.colorScales[i] == 0 && color[i] > 0) s.colorScales[i] = 100 / color[i];
    color[i] *= s.colorScales[i];
  }
  return color;
}

KRect PatchRect(const KImage& face, KInt32 row, KInt32 column) {  // with half a cell on every side
  const KSingle width = KSingle(face.width) / gridSize, height = KSingle(face.height) / gridSize;
  return {KInt32((KSingle(column) - 0.5f) * width), KInt32((KSingle(row) - 0.5f) * height), KInt32(2 * width),
          KInt32(2 * height)};
}

bool Look(State& s, const KLPulseFrame& frame) {  // true: there are new samples
  const KSingle seconds = frame.seconds;
  (void)s.headXWindow.Step(s.headX.Step(frame.center.x, 100), seconds);
  (void)s.headYWindow.Step(s.headY.Step(frame.center.y, 100), seconds);

  const KRect& f = frame.face;
  const KSingle width = KSingle(f.width);
  const auto [red, green, blue] =
      MeanColor(s, frame.hImage, {KInt32(KSingle(f.x) + 0.15f * width), f.y, KInt32(0.7f * width), f.height});
  const bool isReady = s.skinWindow.Step(s.skin.Step(green, 0.1f * blue + red), seconds);
  (void)s.greenWindow.Step(s.green.Step(green), seconds);
  (void)s.blueWindow.Step(s.blue.Step(blue), seconds);

  for (KInt32 row = 0; row < gridSize; row++)
    for (KInt32 column = 0; column < gridSize; column++) {
      State::Patch& patch = s.patches[row][column];
      const auto [r, g, b] =
          MeanColor(s, frame.hNormalizedFace, PatchRect(*frame.hNormalizedFace, row, column));
      (void)patch.window.Step(patch.ratio.Step(0.01f * b + g, 0.1f * b + r), seconds);
    }
  return isReady;
}

// ---- What it means ----

void ComparePatches(State& s) {
  const KLSignal skin = KLSmoothSignal(s.skinWindow.samples), skinRhythm = KLAutocorrelation(skin);
  const KSingle amplitude = KLAmplitude(skin), skinAmplitude = amplitude != 0 ? amplitude : 0.0001f;
  s.agreeing = s.disagreeing = 0;
  for (auto& row : s.patches)
    for (State::Patch& patch : row) {
      const KLSignal signal = KLSmoothSignal(patch.window.samples);
      const KSingle likeness = KLCorrelation(KLAutocorrelation(signal), skinRhythm),
                    rhythm = likeness * std::abs(likeness);
      KSingle strength = KLAmplitude(signal) / skinAmplitude;
      if (strength > 1.5f) strength = 3 - strength;  // more than the skin's is no pulse, either
      strength = ClampFactor(strength);
      (rhythm > 0 ? s.agreeing : s.disagreeing) += std::abs(rhythm * strength);
      const KSingle score = rhythm * strength;
      patch.score = 0.1f * patch.score + 0.9f * (rhythm < 0 && strength < 0 ? -score : score);
    }
}

KSingle JudgeColors(const State& s) {
  const KLSignal& skin = s.skinWindow.samples;
  constexpr KSingle quiet = 0.3825f, wild = 0.6375f;
  const KSingle amplitude = KLAmplitude(skin);
  KSingle highest = 0;
  for (const KSingle value : skin.Span()) highest = std::max(highest, std::abs(value));
  return std::min({amplitude < quiet ? 1 : (wild - amplitude) / 0.0015f * 255,
                   ClampFactor(3 - KLAmplitude(s.greenWindow.samples) / amplitude), (3 - highest) / 2});
}

KSingle JudgeMotion(const State& s) {  // colours that change with the head's place are those of its lighting
  const KLSignal rhythm = KLAutocorrelation(s.skinWindow.samples);
  const KSingle likeness = std::max(KLCorrelation(KLAutocorrelation(s.headXWindow.samples), rhythm),
                                    KLCorrelation(KLAutocorrelation(s.headYWindow.samples), rhythm));
  return likeness > 0.5f ? 1 - 2 * (likeness - 0.5f) : 1;
}

KSingle Judge(const State& s) {
  KSingle mean = 0, inside = 0, outside = 0, againstInside = 0;
  KInt32 insideCount = 0;
  for (const auto& row : s.patches)
    for (const State::Patch& patch : row) mean += std::abs(patch.score) / (gridSize * gridSize);
  for (KInt32 row = 0; row < gridSize; row++)
    for (KInt32 column = 0; column < gridSize; column++) {
      constexpr KSingle middle = (gridSize - 1) / 2.f, radius = 1.7f;
      const bool isInside = std::hypot(KSingle(row) - middle, KSingle(column) - middle) < radius;
      const KSingle score = s.patches[row][column].score;
      (isInside ? inside : outside) += std::max(0.f, score - mean);
      if (!isInside) continue;
      againstInside += std::max(0.f, -(score + mean));
      insideCount++;
    }
  const KSingle factors[] = {
      ClampFactor((inside - outside) / (inside + 0.01f) + 0.01f),
      ClampFactor((inside - againstInside) / (inside + 0.01f) + 0.01f),
      ClampFactor(4 * (inside - againstInside) / KSingle(insideCount)),
      ClampFactor((s.agreeing - s.disagreeing) / s.agreeing),
      ClampFactor(JudgeMotion(s)),
      ClampFactor(JudgeColors(s)),
      KLCovariance(s.greenWindow.samples, s.skinWindow.samples) > 0 ? 1.f : -1.f,
  };
  KSingle least = 1, product = 1;
  for (const KSingle factor : factors) {
    least = std::min(least, factor);
    product *= factor;
  }
  return std::max(least < 0 ? least : product, -0.1f);
}

}  // namespace

KSingle KLPulseLivenessState::Ratio::Step(KSingle value, KSingle other) {
  if (other == 0) return 0;
  if (!std::exchange(hasBegun, true)) proportion = value / other;
  const KSingle rest = value - proportion * other;
  proportion += 0.8f * rest / other;
  return rest;
}

KSingle KLPulseLivenessState::FastPart::Step(KSingle value) {
  slow = std::exchange(hasBegun, true) ? (value + slow) / 2 : value;
  return value - slow;
}

KResult KLPulseLivenessStep(KLPulseLivenessState* pState, const KLPulseFrame& frame,
                            std::optional<KSingle>* pScore) {
  K_NOT_NULL(pState);
  K_PIXEL_FORMAT(frame.hImage, kpfRgb8U);
  K_PIXEL_FORMAT(frame.hNormalizedFace, kpfRgb8U);
  K_NOT_NULL(pScore);
  State& s = *pState;
  if (Look(s, frame)) ComparePatches(s);
  if (s.skinWindow.samples.count > 0) {
    const KSingle score = Judge(s), before = s.score.value_or(0),
                  memory = before - score > 0.05f ? 0.5f : 0.9f;
    s.score = std::lerp(score, before, memory);
  }
  *pScore = s.score;
  if (*pScore) *pScore = std::max(0.f, **pScore);
  return 0;
}
