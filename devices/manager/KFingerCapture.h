// One capture of a scanner: it looks at the frames that the scanner shows, and says when the fingers lie as
// they should, or when the time is over.

#pragma once

#include <map>

#include "biometrics/fingers/segmentation/KFingerDetection.h"
#include "core/services/threads/KThread.h"
#include "devices/manager/KFScanner.h"
#include "platform/Thread.h"

struct KFingerCapture {
  KFScanner& scanner;
  KFrictionRidge& sample;
  const KInt32 timeout;  // milliseconds; -1: none

  KFingerCapture(KFScanner& s, KFrictionRidge& r, KInt32 t) : scanner(s), sample(r), timeout(t) {}
  ~KFingerCapture();

  KResult Init();
  KResult Run(KBiometricStatus* pStatus);
  KResult Cancel();  // returns when the capture has ended, but to those whom it tells something at once
  KInt32 Setting(std::u16string_view name, KInt32 defaultValue);

  KMonitor lock = KMonitorReady;  // of the settings
  std::map<std::u16string, KInt32, std::less<>> settings;

 private:
  KResult Start(HKThread* phWatch);
  KResult CaptureImage(KBiometricStatus* pStatus);
  KResult Preview(HKImage hImage, KBiometricStatus* pStatus);
  KResult WatchTime();
  KResult SetImage(HKImage hImage);

  HKFAttributes* arhObjects = nullptr;  // the fingers that should lie there
  KInt32 objectCount = 0;
  KListOf<KFPosition> missingPositions;
  KFingerDetectionParams detection;
  KFingerDetectionState state;
  KRef<KSyncEvent> ended;
  std::atomic<bool> isCanceled{false}, hasTimedOut{false};
  const KInt32 captureThread = platform::CurrentThreadId();
  std::atomic<KInt32> previewThread{0};  // that shows a frame, if any
};

// For modules: how the capture that goes on for the sample looks at frames, under names such as
// "Fingers.PerformDetection". Without a capture there is nothing to set, and the default is what one gets.
KResult KCaptureSettingGet(HKBiometric hSample, const KText& name, KInt32 defaultValue, KInt32* pValue);
KResult KCaptureSettingSet(HKBiometric hSample, const KText& name, KInt32 value);
