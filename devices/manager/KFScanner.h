// A scanner of fingers.

#pragma once

#include "biometrics/samples/KFrictionRidge.h"
#include "devices/manager/KDevice.h"

struct KFingerCapture;

struct KFScanner final : KDevice {
  KMonitor lock = KMonitorReady;
  std::shared_ptr<KFingerCapture> capture;  // that runs; NULL: none
};
using HKFScanner = KFScanner*;
K_DECLARE_TYPE(KFScanner);

// Waits for the finger or fingers that the sample's position names, and puts their image into the sample.
// Meanwhile it shows each frame there: who listens to the sample's changes sees a live preview. Without a
// finger the status says why. -1: without a time limit.
KResult KFScannerCapture(HKFScanner hScanner, HKFrictionRidge hSample, KInt32 timeoutMilliseconds,
                         KBiometricStatus* pStatus);
KResult KFScannerCancel(HKFScanner hScanner);  // returns when the capture has ended; any thread may call it

KResult KFScannerGetSupportedImpressionTypes(HKFScanner hScanner, KFImpressionType** parValues,
                                             KInt32* pValueCount);
KResult KFScannerGetSupportedPositions(HKFScanner hScanner, KFPosition** parValues, KInt32* pValueCount);

KResult KFScannerIsSpoofDetectionSupported(HKFScanner hScanner, KBoolean* pValue);
KResult KFScannerGetSpoofDetection(HKFScanner hScanner, KBoolean* pValue);
KResult KFScannerSetSpoofDetection(HKFScanner hScanner, KBoolean value);
