// One capture of one device: the device gives frames, the host looks at each, and whoever cancels the capture
// waits here for its end.

#pragma once

#include <condition_variable>
#include <mutex>

#include "devices/manager/KdmInterface.h"

struct KdmModuleState;

struct KdmCaptureRequest {
  HKBiometric hBiometric;
  KFImpressionType impressionType;
  KFPosition position;
  std::span<const KFPosition> missingPositions;
  KBoolean isAutomatic;
  KInt32 timeout;                          // milliseconds; -1: none
  std::span<const HKFAttributes> objects;  // the fingers that should lie there, and those that are missing
  KdmPreviewProc pPreview;
  void* pPreviewParam;  // tells the host's captures apart

  KInt32 TimeoutUpTo10Seconds() const { return timeout > 0 && timeout < 10000 ? timeout : 10000; }
};

// 8-bit grey with rows of `width` bytes; white without pixels.
KResult KdmImageCreate(KUInt32 width, KUInt32 height, KSingle horzResolution, KSingle vertResolution,
                       const void* pPixels, HKImage* phImage);

class KdmCapture {
 public:
  KdmCapture(KdmModuleState& m, KdmDevice& d, const KdmCaptureRequest& r)
      : request(r), module(m), device(d) {}

  const KdmCaptureRequest request;
  KRef<KImage> image;  // what the device grabs into; the last one is handed over

  // For libraries that call back with frames while the device waits in Grab. A final status ends the capture.
  KResult Show(HKImage hFrame, KBiometricStatus* pStatus);
  bool IsOver() const;  // somebody has cancelled it, or a final frame was shown
  bool WaitUntilOver(KInt32 milliseconds);

  KResult Run(HKImage* phImage, KBiometricStatus* pStatus);
  void End();        // after its device is free for the next one
  KResult Cancel();  // returns after that; at once to those who are just shown a frame

 private:
  KResult TakeFrame();
  KResult Show(KBiometricStatus* pStatus);  // the image, while `showing` is held
  KResult CheckConnection();

  KdmModuleState& module;
  KdmDevice& device;
  KInt64 connectionChecked = 0;

  std::mutex showing;     // held while the host looks at a frame, and the image changes
  std::mutex cancelling;  // held while the library is told to stop
  bool isWorking = true;  // under it: the library can be told

  std::atomic<bool> isCanceled{false};
  std::atomic<KBiometricStatus> finalStatus{KBiometricStatus::None};
  std::mutex lock;  // under which the end comes nearer
  std::condition_variable changed;
  bool hasEnded = false;
};
