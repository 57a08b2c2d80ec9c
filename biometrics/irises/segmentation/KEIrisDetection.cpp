#include "biometrics/irises/segmentation/KEIrisDetection.h"

#include <algorithm>

#include "biometrics/samples/KCaptureStatus.h"
#include "core/services/system/KStopwatch.h"

namespace {

using Status = KBiometricStatus;

KResult CheckCycle(const KEIrisDetectionParams* pParams, const KEIrisDetectionState* pState,
                   const HKEAttributes* arhObjects, KInt32 objectCount) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  K_NOT_NULL(arhObjects);
  K_ARGUMENT(objectCount >= 1, objectCount, keArgumentOutOfRange, "is less than one");
  if (!pState->isStarted) return KErrorReportW(keInvalidOperation, u"Detection not started yet");
  if (objectCount != pState->objectCount)
    return KErrorReportW(keInvalidOperation, u"object count is not equal to expected object count");
  return 0;
}

KResult IsLate(KInt64 deadline, bool* pResult) {
  KInt64 now = 0;
  if (deadline) K_TRY(KStopwatchGetTimestamp(&now));
  *pResult = deadline && now >= deadline;
  return 0;
}

}  // namespace

KResult KEIrisDetectionCreateObjects(KEPosition position, const KEPosition* arMissingPositions,
                                     KInt32 missingPositionCount, HKEAttributes** parhObjects,
                                     KInt32* pObjectCount, KInt32* pExpectedCount) {
  K_NOT_NULL(parhObjects);
  K_NOT_NULL(pObjectCount);
  K_NOT_NULL(pExpectedCount);
  K_VALID_ENUM(position);
  K_NOT_NEGATIVE(missingPositionCount);
  if (missingPositionCount > 0) K_NOT_NULL(arMissingPositions);
  const std::span missing(arMissingPositions, KSizeType(missingPositionCount));
  const auto isRightOrLeft = [](KEPosition p) { return p == KEPosition::Right || p == KEPosition::Left; };
  if (!std::ranges::all_of(missing, isRightOrLeft))
    return KErrorReportW(keArgument, u"One of arMissingPositions items is invalid");

  const bool areBoth = KEPositionIsBoth(position);
  const KEPosition eyes[] = {areBoth ? KEPosition::Right : position, KEPosition::Left};
  KListOf<KRef<KEAttributes>> objects;
  K_TRY(objects.SetCount(areBoth ? 2 : 1));
  KInt32 expectedCount = 0;
  for (KInt32 i = 0; i < objects.count; i++) {
    const bool isMissing = std::ranges::find(missing, eyes[i]) != missing.end();
    K_TRY(KEAttributesCreate(eyes[i], objects[i].Out()));
    objects[i]->status = isMissing ? Status::ObjectMissing : Status::ObjectNotFound;
    objects[i]->imageIndex = 0;
    expectedCount += !isMissing;
  }
  K_TRY(KObjectsToArray(objects.Span(), parhObjects, pObjectCount));
  *pExpectedCount = expectedCount;
  return 0;
}

KResult KEIrisDetectionStart(const KEIrisDetectionParams* pParams, KInt64 deadline,
                             KEIrisDetectionState* pState, KEPosition position,
                             const KEPosition* arMissingPositions, KInt32 missingPositionCount,
                             HKEAttributes** parhObjects, KInt32* pObjectCount) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pState);
  K_NOT_NULL(parhObjects);
  K_NOT_NULL(pObjectCount);
  if (pState->isStarted) return KErrorReportW(keInvalidOperation, u"Detection already started");
  KInt32 expectedCount;
  K_TRY(KEIrisDetectionCreateObjects(position, arMissingPositions, missingPositionCount, parhObjects,
                                     pObjectCount, &expectedCount));
  *pState = {.isStarted = true,
             .objectCount = *pObjectCount,
             .expectedCount = expectedCount,
             .status = expectedCount == 0 ? Status::Ok : Status::TooFewObjects,
             .deadline = deadline};
  return 0;
}

KResult KEIrisDetectionSetStatus(const KEIrisDetectionParams* pParams, KEIrisDetectionState* pState,
                                 const HKEAttributes* arhObjects, KInt32 objectCount,
                                 KBiometricStatus status) {
  K_TRY(CheckCycle(pParams, pState, arhObjects, objectCount));
  return KCaptureSetStatus(status, std::span(arhObjects, KSizeType(objectCount)), pState->expectedCount,
                           pParams->autoDetectObjectStatuses, &pState->status);
}

KResult KEIrisDetectionUpdate(const KEIrisDetectionParams* pParams, KEIrisDetectionState* pState,
                              const HKEAttributes* arhObjects, KInt32 objectCount,
                              KBiometricStatus* pStatus) {
  K_TRY(CheckCycle(pParams, pState, arhObjects, objectCount));
  K_NOT_NULL(pStatus);
  K_TRY(KEIrisDetectionSetStatus(pParams, pState, arhObjects, objectCount, *pStatus));
  if (!KBiometricStatusIsFinal(pState->status)) {
    if (pState->updateCount == 0 && pParams->checkDetectObjectsCleared && pState->status == Status::None)
      pState->status = Status::ObjectsNotRemoved;
    bool isLate;
    K_TRY(IsLate(pState->deadline, &isLate));
    if (isLate) pState->status = Status::Timeout;
    pState->updateCount++;
  }
  *pStatus = pState->status;
  return 0;
}

KResult KEIrisDetectionReset(KEIrisDetectionState* pState) {
  K_NOT_NULL(pState);
  *pState = {};
  return 0;
}
