// What a capture has come to after each frame, for fingers and eyes alike.

#pragma once

#include "biometrics/samples/KBiometricAttributes.h"

constexpr bool KCaptureIsOver(KBiometricStatus status) {  // only Ok may still turn into something else
  return status != KBiometricStatus::Ok && KBiometricStatusIsFinal(status);
}

// Where the objects follow, each of them gets the status too, except for those that are missing; when there
// are too few, expectedCount tells what that means.
template <class Attributes>
KResult KCaptureSetStatus(KBiometricStatus status, std::span<Attributes* const> objects, KInt32 expectedCount,
                          bool doObjectsFollow, KBiometricStatus* pStatus) {
  using Status = KBiometricStatus;
  K_VALID_ENUM(status);
  if (KCaptureIsOver(*pStatus)) return 0;
  const bool isOfCapture = status == Status::Canceled || status == Status::Timeout ||
                           status == Status::ObjectsNotRemoved || status == Status::TooManyObjects;
  if (!isOfCapture && doObjectsFollow) {
    if (status == Status::ObjectMissing) return KErrorReportW(keArgument, u"value is invalid", u"value");
    const bool isTooFew = status == Status::TooFewObjects;
    for (const auto hObject : objects)
      K_TRY(KBiometricAttributesSetStatus(hObject, isTooFew ? Status::ObjectNotFound : status));
    if (isTooFew && expectedCount <= 1) status = expectedCount == 0 ? Status::Ok : Status::ObjectNotFound;
  }
  *pStatus = status;
  return 0;
}
