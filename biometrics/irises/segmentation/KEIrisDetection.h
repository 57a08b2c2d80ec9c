// Follows the capture of one or both eyes, from what each cycle of the camera says:
//
//   K_TRY(KEIrisDetectionStart(&params, 0, &state, KEPosition::Both, nullptr, 0, &arhObjects, &objectCount));
//   do {
//     status = ...;  // of the next cycle
//     K_TRY(KEIrisDetectionUpdate(&params, &state, arhObjects, objectCount, &status));
//   } while (!KBiometricStatusIsFinal(status));
//   K_TRY(KEIrisDetectionReset(&state));
//
// Times are those of KStopwatchGetTimestamp: the clock on the wall may be set while a capture runs.

#pragma once

#include "biometrics/samples/KEAttributes.h"

struct KEIrisDetectionParams {
  bool autoDetectObjectStatuses = true;   // the eyes follow the status of the cycle
  bool checkDetectObjectsCleared = true;  // whoever was there before must have gone first
};

struct KEIrisDetectionState {
  bool isStarted = false;
  KInt32 objectCount = 0, expectedCount = 0;  // with and without the missing eyes
  KBiometricStatus status = KBiometricStatus::None;
  KInt32 updateCount = 0;
  KInt64 deadline = 0;  // 0: none
};

// The caller gets the array of the eyes, the right one first, and gives it back with each cycle.
KResult KEIrisDetectionStart(const KEIrisDetectionParams* pParams, KInt64 deadline,
                             KEIrisDetectionState* pState, KEPosition position,
                             const KEPosition* arMissingPositions, KInt32 missingPositionCount,
                             HKEAttributes** parhObjects, KInt32* pObjectCount);
// pStatus: what the cycle ended with, and then what the capture has come to.
KResult KEIrisDetectionUpdate(const KEIrisDetectionParams* pParams, KEIrisDetectionState* pState,
                              const HKEAttributes* arhObjects, KInt32 objectCount, KBiometricStatus* pStatus);
KResult KEIrisDetectionReset(KEIrisDetectionState* pState);

// What each cycle does first. A final status other than Ok stays.
KResult KEIrisDetectionSetStatus(const KEIrisDetectionParams* pParams, KEIrisDetectionState* pState,
                                 const HKEAttributes* arhObjects, KInt32 objectCount,
                                 KBiometricStatus status);

// An object for each eye of the position. pExpectedCount: how many aren't missing.
KResult KEIrisDetectionCreateObjects(KEPosition position, const KEPosition* arMissingPositions,
                                     KInt32 missingPositionCount, HKEAttributes** parhObjects,
                                     KInt32* pObjectCount, KInt32* pExpectedCount);
