// One finger, or the fingers of a slap.

#pragma once

#include "biometrics/samples/KFrictionRidge.h"

struct KFinger final : KFrictionRidge {
  // What looked wrong when a slap was cut into its fingers.
  KInt32 segmenterWarningMask = 0;
  KBoolean wrongHandWarning, tipsWarning, unnaturalHandGeometryWarning;
  KUInt8 unnaturalHandGeometryConfidence = 0;

  KFinger() { biometricType = KBiometricType::Finger; }
  KResult ClearDerivedData() override;
  KResult DropContent() override { return KFrictionRidgeSetImage(this, nullptr); }
};
using HKFinger = KFinger*;
K_DECLARE_TYPE(KFinger);

KResult KFingerCreate(HKFinger* phFinger);

KResult KFingerGetWrongHandWarning(HKFinger hFinger, KBoolean* pValue);
KResult KFingerSetWrongHandWarning(HKFinger hFinger, KBoolean value);
KResult KFingerGetTipsWarning(HKFinger hFinger, KBoolean* pValue);
KResult KFingerSetTipsWarning(HKFinger hFinger, KBoolean value);
KResult KFingerGetUnnaturalHandGeometryWarning(HKFinger hFinger, KBoolean* pValue);
KResult KFingerSetUnnaturalHandGeometryWarning(HKFinger hFinger, KBoolean value);
KResult KFingerGetUnnaturalHandGeometryConfidence(HKFinger hFinger, KUInt8* pValue);
KResult KFingerSetUnnaturalHandGeometryConfidence(HKFinger hFinger, KUInt8 value);
