// Tells from frame to frame of a live preview whether the expected fingers lie on the platen:
//
//   K_TRY(KFingerDetectionStart(&params, 0, &state, KFImpressionType::LiveScanPlain,
//                               KFPosition::PlainRightFourFingers, nullptr, 0, &arhObjects, &objectCount));
//   do {
//     ...  // take a frame
//     status = KBiometricStatus::None;
//     K_TRY(KFingerDetectionNext(&params, &state, arhObjects, objectCount, hFrame, &status));
//   } while (!KBiometricStatusIsFinal(status));
//   K_TRY(KFingerDetectionReset(&params, &state));
//
// Times are those of KStopwatchGetTimestamp: the clock on the wall may be set while a capture runs.

#pragma once

#include "biometrics/fingers/segmentation/KFExpectedFingers.h"
#include "media/image/KImage.h"

struct KFingerDetectionParams {
  bool analyzesFrames = false;
  bool objectsFollowStatus = false;  // where no frame is analysed
  bool checksRemoval = false;        // the fingers of the capture before must be lifted first
  KInt32 requiredGoodFrames = 0;     // one after the other
  KInt32 settleTime = 0;             // milliseconds from the first good frame on
  KInt32 highCutPercent = 0;         // of the frame's parts, the busiest, which count as equally busy
};

struct KFingerDetectionState {
  bool isStarted = false;
  bool isAnalysisSuppressed = false;  // by the caller
  bool areObjectsRemoved = false;
  KInt32 objectCount = 0, expectedCount = 0;  // with and without the missing fingers
  KInt32 goodFrameCount = 0;
  KInt64 settleDeadline = 0, captureDeadline = 0;  // 0: none
  KBiometricStatus status = KBiometricStatus::None;
};

// The caller gets the array of the expected fingers and gives it back with each frame.
KResult KFingerDetectionStart(const KFingerDetectionParams* pParams, KInt64 captureDeadline,
                              KFingerDetectionState* pState, KFImpressionType impressionType,
                              KFPosition position, const KFPosition* arMissingPositions,
                              KInt32 missingPositionCount, HKFAttributes** parhObjects, KInt32* pObjectCount);
// pStatus: what the caller says of the frame, and then what the capture has come to. The image may be NULL.
KResult KFingerDetectionNext(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                             const HKFAttributes* arhObjects, KInt32 objectCount, HKImage hImage,
                             KBiometricStatus* pStatus);
KResult KFingerDetectionReset(const KFingerDetectionParams* pParams, KFingerDetectionState* pState);

// What each frame is made of. A final status other than Ok stays.
KResult KFingerDetectionSetStatus(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                                  const HKFAttributes* arhObjects, KInt32 objectCount,
                                  KBiometricStatus status);
KResult KFingerDetectionAnalyzeFrame(const KFingerDetectionParams* pParams, KFingerDetectionState* pState,
                                     const HKFAttributes* arhObjects, KInt32 objectCount, HKImage hImage);
