#include "biometrics/fingers/segmentation/KFingerDetection.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "biometrics/fingers/segmentation/KFFrameFingers.h"
#include "biometrics/samples/KCaptureStatus.h"
#include "core/services/system/KStopwatch.h"

namespace {

using Status = KBiometricStatus;
using Objects = std::span<const HKFAttributes>;

struct Detection {
  const KFingerDetectionParams& params;
  KFingerDetectionState& state;
  Objects objects;

  bool Analyzes() const { return params.analyzesFrames && !state.isAnalysisSuppressed; }
  bool IsExpectingNone() const { return state.expectedCount == 0; }

  KResult SetObjects(Status status) const {  // missing ones stay so
    for (const HKFAttributes hObject : objects) K_TRY(KBiometricAttributesSetStatus(hObject, status));
    return 0;
  }
  KResult SetStatus(Status status) const;
  KResult AnalyzeFrame(HKImage hImage) const;
  KResult TellApart(const KFFrameFingers& fingers) const;
  KResult AwaitMoreFrames() const;
  KResult CheckRemoval() const;
  KResult CheckDeadline() const;
  void ForgetGoodFrames() const { state.goodFrameCount = 0, state.settleDeadline = 0; }
};

KResult Detection::SetStatus(Status status) const {
  return KCaptureSetStatus(status, objects, state.expectedCount, params.objectsFollowStatus && !Analyzes(),
                           &state.status);
}

// Those whose usual places are farthest from all fingers that were found are the ones that weren't.
KResult Detection::TellApart(const KFFrameFingers& fingers) const {
  const KInt64 count = KInt64(objects.size()), width = fingers.width;
  const auto distanceOf = [&](KInt32 index) {
    const KInt64 place = (index * width + width / 2) / count;
    KDouble distance = 1;
    for (const KInt32 position : fingers.positions) distance *= KDouble(std::abs(position - place) + 1);
    return distance;
  };
  KListOf<KInt32> expected;
  for (KInt32 i = 0; i < count; i++)
    if (objects[KSizeType(i)]->status != Status::ObjectMissing) K_TRY(expected.Add(i));
  std::ranges::stable_sort(expected, std::greater(), distanceOf);
  KInt32 notFoundCount = expected.count - fingers.positions.count;
  for (const KInt32 index : expected)
    K_TRY(KBiometricAttributesSetStatus(objects[KSizeType(index)],
                                        notFoundCount-- > 0 ? Status::ObjectNotFound : Status::Ok));
  return 0;
}

KResult Detection::AnalyzeFrame(HKImage hImage) const {
  const KInt32 expected = state.expectedCount;
  KFFrameFingers fingers;
  K_TRY(KFFindFrameFingers(hImage, params.highCutPercent, expected + 1, &fingers));
  const KInt32 found = fingers.positions.count;
  K_TRY(SetStatus(found > expected    ? Status::TooManyObjects
                  : found == expected ? Status::Ok
                  : expected == 1     ? Status::ObjectNotFound
                                      : Status::TooFewObjects));
  return TellApart(fingers);
}

// A good frame counts once enough of them have come, for long enough.
KResult Detection::AwaitMoreFrames() const {
  if (state.status != Status::Ok) {
    ForgetGoodFrames();
    return 0;
  }
  bool isWaiting = ++state.goodFrameCount < params.requiredGoodFrames;
  if (params.settleTime > 0) {
    constexpr KInt64 nanosecondsInMillisecond = 1000000;
    KInt64 now;
    K_TRY(KStopwatchGetTimestamp(&now));
    if (!state.settleDeadline) state.settleDeadline = now + params.settleTime * nanosecondsInMillisecond;
    isWaiting = isWaiting || now < state.settleDeadline;
  }
  if (!isWaiting) return 0;
  K_TRY(SetObjects(Status::None));
  return SetStatus(Status::None);
}

KResult Detection::CheckRemoval() const {
  if (!params.checksRemoval || state.areObjectsRemoved) return 0;
  state.areObjectsRemoved = std::ranges::all_of(objects, [](HKFAttributes hObject) {
    return hObject->status == Status::ObjectNotFound || hObject->status == Status::ObjectMissing;
  });
  if (state.areObjectsRemoved) return 0;
  ForgetGoodFrames();
  return SetStatus(Status::ObjectsNotRemoved);
}

KResult Detection::CheckDeadline() const {
  if (!state.captureDeadline) return 0;
  KInt64 now;
  K_TRY(KStopwatchGetTimestamp(&now));
  return now < state.captureDeadline ? KResult(0) : SetStatus(Status::Timeout);
}

KResult CheckObjects(const HKFAttributes* arhObjects, KInt32 objectCount) {
  K_NOT_NULL(arhObjects);
  K_VALID(objectCount >= 1, objectCount);
  return 0;
}

}  // namespace

KResult KFingerDetectionStart(const KFingerDetectionParams* pParams, KInt64 captureDeadline,
                              KFingerDetectionState* pState, KFImpressionType impressionType,
                              KFPosition position, const KFPosition* arMissingPositions,
                              KInt32 missingPositionCount, HKFAttributes** parhObjects,
                              KInt32* pObjectCount) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  if (pState->isStarted) return KErrorReportW(keInvalidOperation, u"Detection already started");
  K_NOT_NULL(parhObjects);
  K_NOT_NULL(pObjectCount);
  KInt32 expectedCount;
  K_TRY(KFAttributesCreateForPosition(impressionType, position, arMissingPositions, missingPositionCount,
                                      parhObjects, pObjectCount, &expectedCount));
  *pState = {.isStarted = true,
             .isAnalysisSuppressed = pState->isAnalysisSuppressed,
             .objectCount = *pObjectCount,
             .expectedCount = expectedCount,
             .captureDeadline = captureDeadline,
             .status = expectedCount == 0 ? Status::Ok : Status::None};
  return 0;
}

KResult KFingerDetectionNext(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                             const HKFAttributes* arhObjects, KInt32 objectCount, HKImage hImage,
                             KBiometricStatus* pStatus) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  if (!pState->isStarted) return KErrorReportW(keInvalidOperation, u"Detection not started yet");
  K_TRY(CheckObjects(arhObjects, objectCount));
  K_NOT_NULL(pStatus);
  if (objectCount != pState->objectCount)
    return KErrorReportW(keInvalidOperation, u"object count is not equal to expected object count");
  const Detection detection{*pParams, *pState, {arhObjects, KSizeType(objectCount)}};
  const bool isFinal = KBiometricStatusIsFinal(*pStatus), analyzes = detection.Analyzes() && hImage;
  if (isFinal || !analyzes) K_TRY(detection.SetStatus(*pStatus));
  if (!isFinal && !KCaptureIsOver(pState->status)) {
    if (analyzes) {
      K_TRY(detection.AnalyzeFrame(hImage));
      K_TRY(detection.AwaitMoreFrames());
    }
    if (detection.IsExpectingNone()) K_TRY(detection.SetStatus(Status::Ok));
    K_TRY(detection.CheckRemoval());
    K_TRY(detection.CheckDeadline());
  }
  *pStatus = pState->status;
  return 0;
}

KResult KFingerDetectionReset(const KFingerDetectionParams* pParams, KFingerDetectionState* pState) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  *pState = {.isAnalysisSuppressed = pState->isAnalysisSuppressed};
  return 0;
}

KResult KFingerDetectionSetStatus(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                                  const HKFAttributes* arhObjects, KInt32 objectCount,
                                  KBiometricStatus status) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  K_TRY(CheckObjects(arhObjects, objectCount));
  return Detection{*pParams, *pState, {arhObjects, KSizeType(objectCount)}}.SetStatus(status);
}

KResult KFingerDetectionAnalyzeFrame(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                                     const HKFAttributes* arhObjects, KInt32 objectCount, HKImage hImage) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  K_TRY(CheckObjects(arhObjects, objectCount));
  return Detection{*pParams, *pState, {arhObjects, KSizeType(objectCount)}}.AnalyzeFrame(hImage);
}
