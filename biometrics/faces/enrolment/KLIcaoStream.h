// Tells somebody in front of a camera what still makes his photo unfit for an identity document:
//
//   KLIcaoStream stream;
//   K_TRY(KLIcaoStreamParamsInit(&params, &stream));
//   K_TRY(KLIcaoStreamStart(&stream));
//   while (status != KBiometricStatus::Ok || hAttributes->icaoWarnings != KIcaoWarnings::None) {
//     K_TRY(KLAttributesSetOriginalImage(hAttributes, hFrame, nullptr));
//     K_TRY(KLIcaoStreamAddFrame(&stream, hAttributes, &status));  // and show the warnings
//   }
//   K_TRY(KLIcaoStreamFinish(&stream, hAttributes, photo.Out(), &status));
//
// Where the face is and how it is turned is seen in each frame. All else takes longer: it is measured in one
// frame while the next ones come.

#pragma once

#include <atomic>

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/faces/points/KLTrackingParams.h"
#include "core/services/tasks/KAsyncOperation.h"

struct KLIcaoFrame final : KObject {  // that is checked beside the stream
  KLParams params;
  KRef<KLAttributes> attributes;     // with an image of its own
  std::atomic<bool> isTaken{false};  // by the thread that checks it
  bool isChecked = false;            // else no face could be measured
};
K_DECLARE_TYPE(KLIcaoFrame);

struct KLIcaoStream {
  KLParams params;
  KLTrackingParams tracking;

  bool isStarted = false;
  KInt32 awayCount = 0;     // of the latest frames: those that show no face
  KRef<KLIcaoFrame> frame;  // which is being checked
  KRef<KAsyncOperation> check;
  KRef<KLAttributes> last,
      best;  // of the frames that have been: the latest one, and that with least warnings
};

KResult KLIcaoStreamParamsInit(const KLParams* pSrcParams, KLIcaoStream* pStream);
KResult KLIcaoStreamStart(KLIcaoStream* pStream);

// The attributes bring an image, and get the face and its warnings. The status is Ok when these tell of all
// that is checked, None while they tell only of the face's place, and ObjectNotFound without a face. A
// failure ends the stream.
KResult KLIcaoStreamAddFrame(KLIcaoStream* pStream, HKLAttributes hAttributes, KBiometricStatus* pStatus);

// At any time. Gives the frame with the least warnings, if one has been checked: else the status is
// ObjectMissing. It shows who was there last. What isn't wanted may be NULL.
KResult KLIcaoStreamFinish(KLIcaoStream* pStream, HKLAttributes hAttributes, HKImage* phImage,
                           KBiometricStatus* pStatus);
