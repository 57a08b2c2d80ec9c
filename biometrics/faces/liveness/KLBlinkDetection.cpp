#include "biometrics/faces/liveness/KLBlinkDetection.h"

#include <cmath>

#include "biometrics/faces/points/KLFaceAxis.h"
#include "biometrics/faces/points/KLFaceNetwork.h"
#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KleCrop.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageFilter.h"
#include "media/image/KImageRotateFlip.h"

namespace {

constexpr KInt32 firstEye = 36, secondEye = 42, eyePointCount = 6;

KSingle Distance(KLPlace a, KLPlace b) { return std::hypot(a.x - b.x, a.y - b.y); }
KLPlace Middle(KLPlace a, KLPlace b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

KRect RectAround(KLPlace center, KSingle width, KSingle height) {
  return {KInt32(center.x - width / 2), KInt32(center.y - height / 2), KInt32(width), KInt32(height)};
}

KRect RectOfEye(const KLPlace* arEye, KLPlace center) {
  const auto [left, right] =
      std::minmax_element(arEye, arEye + eyePointCount, [](KLPlace a, KLPlace b) { return a.x < b.x; });
  const KSingle width = 1.2f * (right->x - left->x);
  return RectAround(center, width, width / 2);
}

struct Change {
  KSingle face = 0, eyeRatio = 0;  // how much more the eyes have changed than the rest

  KResult Measure(KLBlinkState& s, HKImage hFace, const KLPlace* arPoints, const KLPlace* centers) {
    KRef<KImage> gray, difference;
    K_TRY(KImageCreateFromImage(kpfGrayscale8U, 0, hFace, 0, gray.Out()));
    const KRef<KImage> previous = s.previousFace ? s.previousFace : gray;
    K_TRY(KImageAbsDiff(gray, previous, difference.Out()));
    s.previousFace = gray;

    const KLPlace right = centers[klgRightEye], left = centers[klgLeftEye], nose = centers[klgNoseBottom],
                  brows = Middle(centers[klgRightBrow], centers[klgLeftBrow]);
    const KRect faceRect = RectAround({(right.x + left.x) / 2, (brows.y + nose.y) / 2},
                                      1.5f * std::abs(right.x - left.x), 1.2f * std::abs(nose.y - brows.y));
    face = KLMeanColor(*difference, faceRect)[0];
    KSingle eyes = 0;
    for (const KRect& eye : {RectOfEye(arPoints + firstEye, right), RectOfEye(arPoints + secondEye, left)}) {
      eyes += KLMeanColor(*difference, eye)[0] / 2;
      KLFillRect(*difference, eye, 0);
    }
    const KSingle rest = KLMeanColor(*difference, faceRect)[0];
    eyeRatio = std::max(0.f, (eyes / (1.2f * rest + 1) - 1) / 2);
    return 0;
  }
};

KSingle OpeningOf(const KLPlace* arEye) {
  return Distance(Middle(arEye[1], arEye[2]), Middle(arEye[4], arEye[5]));
}

// How much smaller the least value is than the greatest one: 1 for no difference.
KSingle Steadiness(const KLBlinkState::Measure& measure) {
  const auto [least, greatest] = std::ranges::minmax(measure.values.Span());
  return greatest > 0 ? least / greatest : 1;
}

KSingle ClosedPart(const KLBlinkState::Measure& opening) {  // 0 for an eye that opens
  const auto values = opening.values.Span();
  const bool isOpening = std::ranges::min_element(values) < std::ranges::max_element(values);
  return isOpening ? 0 : 1 - Steadiness(opening);
}

KSingle ScoreChange(KLBlinkState& s, KSingle ratio, const KLPlace* arPoints, const KLPlace* centers,
                    KSingle seconds) {
  const auto follow = [&](KLBlinkState::Measure& measure, KSingle value) {
    measure.sampler.Step(value, seconds, [&](KSingle sample) { measure.values.Push(sample); });
  };
  follow(s.rightOpening, OpeningOf(arPoints + firstEye));
  follow(s.leftOpening, OpeningOf(arPoints + secondEye));
  follow(s.faceHeight, Distance(Middle(centers[klgRightBrow], centers[klgLeftBrow]), centers[klgNoseBottom]));
  follow(s.eyeDistance, Distance(centers[klgRightEye], centers[klgLeftEye]));
  const KSingle closed = ClosedPart(s.rightOpening) + ClosedPart(s.leftOpening),
                moved = 5 * (1 - Steadiness(s.faceHeight)) + 2 * (1 - Steadiness(s.eyeDistance));
  return std::max(0.f, (closed - moved) * (ratio + std::exchange(s.previousRatio, ratio)) / 2);
}

}  // namespace

KLBlinkEvent KLHysteresis::Step(KSingle value) {
  const bool wasOn = std::exchange(isOn, value > (isOn ? threshold - width : threshold));
  return isOn == wasOn ? KLBlinkEvent::None : isOn ? KLBlinkEvent::Began : KLBlinkEvent::Ended;
}

void KLBlinkSetThresholds(KLBlinkState* pState, KSingle threshold, KSingle width, KSingle occlusionLimit) {
  *pState = {.usesNetwork = pState->usesNetwork,
             .hysteresis = {threshold, width},
             .occlusionLimit = occlusionLimit,
             .previousFace = pState->previousFace};
}

KResult KLBlinkStep(KLBlinkState* pState, const KLBlinkFrame& frame, KLBlinkEvent* pResult,
                    KUInt8* pFrameDifference) {
  K_NOT_NULL(pState);
  K_NOT_NULL(pResult);
  K_NOT_NULL(pFrameDifference);
  KLPlace centers[klgCount];
  Change change;
  K_TRY(KLLandmarkGroupCentres(frame.arNormalizedPoints, centers));
  K_TRY(change.Measure(*pState, frame.hNormalizedFace, frame.arNormalizedPoints, centers));
  KSingle score, occlusion = 0;
  if (pState->usesNetwork) {
    constexpr KUInt32 eyeSize = 60;
    KRef<KImage> first, second;
    K_TRY(KLBlinkEyeCrops(frame.hImage, frame.arPoints, eyeSize, eyeSize, first.Out(), second.Out()));
    K_TRY(KLBlinkNetScore(first, second, &score, &occlusion));
  } else {
    score = ScoreChange(*pState, change.eyeRatio, frame.arNormalizedPoints, centers, frame.seconds);
  }
  const KLBlinkEvent event = pState->hysteresis.Step(score);
  const bool areCovered = pState->usesNetwork && occlusion > pState->occlusionLimit;
  *pResult = areCovered ? KLBlinkEvent::EyesCovered : event;
  *pFrameDifference = KUInt8(change.face);
  return 0;
}

KResult KLBlinkEyeCrops(HKImage hImage, const KLPlace* arPoints, KUInt32 width, KUInt32 height,
                        HKImage* phFirstEye, HKImage* phSecondEye) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arPoints);
  K_NOT_NULL(phFirstEye);
  K_NOT_NULL(phSecondEye);
  KLPlace centers[klgCount];
  K_TRY(KLLandmarkGroupCentres(arPoints, centers));
  const KSingle angle = KLFaceAxis(arPoints).angle;
  const auto cut = [&](KInt32 eye, KLPlace center, HKImage* phEye) {
    const KSingle half = std::trunc(0.85f * Distance(arPoints[eye], arPoints[eye + 3]));
    K_VALID(half > 0, arPoints);
    return KleCropRotatedColor(hImage, center.x, center.y, angle, half, half, false, 0, width, height, 0,
                               phEye);
  };
  KRef<KImage> first;
  K_TRY(cut(firstEye, centers[klgRightEye], first.Out()));
  K_TRY(cut(secondEye, centers[klgLeftEye], phSecondEye));
  *phFirstEye = first.Detach();
  return 0;
}

KResult KLBlinkNetScore(HKImage hFirstEye, HKImage hSecondEye, KSingle* pScore, KSingle* pOcclusionScore) {
  K_NOT_NULL(pScore);
  K_NOT_NULL(pOcclusionScore);
  enum { Closed, Covered = 2, ValueCount };
  KRef<KImage> second;
  K_TRY(KImageRotateFlip(hSecondEye, KImageRotateFlipType::FlipX, second.Out()));
  KSingle closed = 0, covered = 0;
  for (const HKImage hEye : {hFirstEye, HKImage(second)}) {
    KRef<KBlob> answer;
    K_TRY(KLAskFaceNetwork(u"faces/detect-segments/blink", 0x300,
                           u"Required face attributes model file is missing", hEye,
                           KLReversedColorInput(-127.5f, 1 / 128.f), 0, answer.Out()));
    const std::span values = KBlobValues(answer);
    if (values.size() < ValueCount) return KErrorReportW(keFailed);
    closed += values[Closed] / 2;
    covered += values[Covered] / 2;
  }
  *pScore = closed;
  *pOcclusionScore = covered;
  return 0;
}
