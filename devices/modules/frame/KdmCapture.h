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
  // For libraries that shouldn't end before the host does.
  KInt32 TimeoutPlusReserve() const { return timeout < 0 ? -1 : std::min(timeout, 0x7FFFFF00) + 100; }
};

// 8-bit grey with rows of `width` bytes; white without pixels.
KResult KdmImageCreate(KUInt32 width, KUInt32 height, KSingle horzResolution, KSingle vertResolution,
                       const void* pPixels, HKImage* phImage);

class KdmCapture : public std::enable_shared_from_this<KdmCapture> {
 public:
  KdmCapture(KdmModuleState& m, std::shared_ptr<KdmDevice> d, const KdmCaptureRequest& r)
      : request(r), device(std::move(d)), module(m) {}

  // What a library gets to call back with. It may do so once more when the capture, and even the device, has
  // gone: no other capture ever has the same, so that nobody gets the finger of who came before.
  void* const pCallbackParam = NewCallbackParam();
  static std::shared_ptr<KdmCapture> Of(const void* pCallbackParam);  // NULL: it has gone

  const KdmCaptureRequest request;
  const std::shared_ptr<KdmDevice> device;
  KRef<KImage> image;           // what the device grabs into; the last one is handed over
  KUInt8* WhitePixels() const;  // of the image, to grab into

  // For libraries that call back with frames while the device waits in Grab. A final status ends the capture.
  KResult Show(HKImage hFrame, KBiometricStatus* pStatus);
  void Finish(HKImage hLast, KBiometricStatus status);  // the host has no say, and any status ends it
  KBiometricStatus FinalStatus() const { return finalStatus; }
  bool IsOver() const;  // somebody has cancelled it, or a final frame was shown
  bool WaitUntilOver(KInt32 milliseconds);

  KResult Run(HKImage* phImage, KBiometricStatus* pStatus);
  void End();  // after its device is free for the next one
  // Returns after that; at once to those who are just shown a frame, and when the device refuses.
  KResult Cancel();
  void AwaitEnd();

 private:
  static void* NewCallbackParam();
  KResult TakeFrames();
  KResult Reconnect();
  KResult TakeFrame();
  void SetWorking(bool value);
  KResult Show(KBiometricStatus* pStatus);  // the image, while `showing` is held
  void Decide(KBiometricStatus status);
  KResult CheckConnection();

  KdmModuleState& module;
  KInt64 connectionChecked = 0;
  bool wasFree = false;  // no finger lay there, once

  std::mutex showing;      // held while the host looks at a frame, and the image changes
  std::mutex cancelling;   // held while the library is told to stop
  bool isWorking = false;  // under it: the library can be told

  std::atomic<bool> isCanceled{false};
  std::atomic<bool> isDecided{false};  // nothing changes the image and the status any more
  std::atomic<KBiometricStatus> finalStatus{KBiometricStatus::None};
  std::mutex lock;  // under which the end comes nearer
  std::condition_variable changed;
  bool hasEnded = false;
};
