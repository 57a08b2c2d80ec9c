// Futronic's scanners, through ftrScanAPI: plain and rolled fingers, lights that show which fingers to lay
// on, and detection of fake ones.

#include "core/object/KProperty.h"
#include "devices/manager/KFingerCapture.h"
#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/frame/KdmTable.h"
#include "devices/modules/vendors/FtrScanApi.h"

namespace {

K_VENDOR_API(K_FTR_SCAN_API)
constexpr KdmLibrary libraries[] = {{u"ftrScanAPI", symbols, &api}};

constexpr KdmVendorError errorRows[] = {
    {ftrEmptyFrame, keExternal, u"There is no fingerprint on the device"},
    {0x20000001, keExternal, u"There is no stable fingerprint image on the device"},
    {0x20000002, keExternal, u"Fake finger was detected"},
    {0x20000003, keExternal, u"Operation canceled by user"},
    {0x20000004, keNotSupported, u"The device does not support the requested feature"},
    {0x20000005, keNotSupported, u"The device firmware does not support the requested feature"},
    {0x20000006, keExternal, u"The specified authorization code is not correct"},
    {0x20000007, keInvalidOperation, u"The roll operation is not started"},
    {0x20000008, keExternal,
     u"The intermediate captured data are available, roll process is still continuing"},
    {0x20000009, keExternal,
     u"The time-out interval elapsed, and no captured data available in roll process"},
    {0x2000000A, keExternal, u"The roll process was aborted"},
    {0x2000000B, keInvalidOperation, u"The roll operation is already started"},
    {0x2000000C, keExternal, u"Roll process requesting to remove finger"},
    {0x2000000D, keExternal, u"Roll process requesting to put fingerprint"},
    {0x2000000E, keExternal, u"Roll process executing post processing"},
    {0x2000000F, keExternal, u"Fingerprint is present prior to roll process"},
    {0x20000010, keArgumentNull, u"Passed parameter is NULL"},
    {0x20000011, keExternal, u"Libusb error"},
    {0x20000012, keNotSupported, u"Version is not supported"},
    {0x20000013, keArgument, u"Bad callback function"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown ftrScanAPI error occured"};

template <class Answer>
KResult Check(Answer answer, const KWChar* function) {
  if (answer) return 0;
  const KUInt32 code = api.ftrScanGetLastError();
  if (code == ftrEmptyFrame || code >> 16 == 0x2000)
    return KdmReportVendorError(errors, KInt32(code), function);
  return KErrorReportWin32W(KInt32(code), nullptr, nullptr, u"   at " + std::u16string(function) + u"\r\n");
}

using Status = KBiometricStatus;

constexpr KUInt32 allPins = 0xFFFF, modePins = 1792, rollPin = 256;
constexpr KUInt32 fingerPins[] = {1024, 4096, 0x4000, 0x10000, 0x40000,
                                  256,  64,   16,     4,       1};  // from position 1

constexpr KFPosition slaps[] = {
    KFPosition::PlainThumbs,
    KFPosition::PlainRightFourFingers,
    KFPosition::PlainLeftFourFingers,
};

struct FutronicDevice final : KdmDevice {
  FtrDeviceInfo info{.size = sizeof(FtrDeviceInfo)};
  bool hasDiodes = false, canRoll = false;
  KInt32 fakeDetectionMode = 0;  // that it can do; 0: none

  // Of the capture that runs:
  FtrHandle handle = nullptr;
  bool isRolled = false, isFirstFrame = false;

  bool HasFingerLights() const { return info.model == 8 || info.model == 15; }
  KResult Has(FtrFeature feature, bool* pValue) const;

  KResult Open() override;
  KResult Close() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture& capture) override;
  KResult SetSpoofDetection(KBoolean value) override;

  KResult Describe();
  KResult PrepareScanner();
  KResult ShowExpectedFingers(const KdmCapture& capture) const;
  KResult KeepDiodesOn() const;
  Status StatusOfFailedFrame(const KdmCapture& capture) const;
};

KResult FutronicDevice::Has(FtrFeature feature, bool* pValue) const {
  FtrBool isPresent = 0;
  K_TRY(K_VENDOR(ftrScanIsScannerFeaturePresent, handle, feature, &isPresent));
  *pValue = isPresent != 0;
  return 0;
}

KResult FutronicDevice::Open() {
  handle = api.ftrScanOpenDeviceOnInterface(number);
  K_TRY(Check(handle, u"ftrScanOpenDeviceOnInterface"));
  K_TRY(Describe());
  return Close();  // until it captures
}

KResult FutronicDevice::Close() {
  if (handle) api.ftrScanCloseDevice(std::exchange(handle, nullptr));
  return 0;
}

KResult FutronicDevice::Describe() {
  char serial[33] = {};
  bool detectsFakes, detectsFakesWell;
  K_TRY(K_VENDOR(ftrScanGetDeviceInfo, handle, &info));
  K_TRY(K_VENDOR(ftrScanGetSerialNumber, handle, serial));
  K_TRY(Has(ftrDetectsFakes, &detectsFakes));
  K_TRY(Has(ftrDetectsFakesWell, &detectsFakesWell));
  K_TRY(Has(ftrRolls, &canRoll));
  K_TRY(Has(ftrHasDiodes, &hasDiodes));
  hasDiodes = hasDiodes && api.ftrScanGetDiodesStatus && api.ftrScanSetDiodesStatus;
  canRoll = canRoll && api.ftrScanRollStart && api.ftrScanRollAbort && api.ftrScanRollGetImage;
  if (api.ftrScanSetProperty) fakeDetectionMode = detectsFakesWell ? 8 : detectsFakes ? 1 : 0;
  canDetectSpoofs = fakeDetectionMode != 0;
  K_TRY(impressionTypes.Add(KFImpressionType::LiveScanPlain));
  if (canRoll) K_TRY(impressionTypes.Add(KFImpressionType::LiveScanRolled));
  K_TRY(positions.Add(KFPosition::Unknown));
  if (HasFingerLights()) {
    K_TRY(positions.AddRange(kdmTenFingers));
    K_TRY(positions.AddRange(slaps));
  }
  if (serial[0]) K_TRY(KStringCreate(std::string_view(serial), serialNumber.Out()));
  return KStringFormatW(model.Out(), u"Model {I}", info.model);
}

KResult FutronicDevice::SetSpoofDetection(KBoolean value) {
  if (value && !canDetectSpoofs) return KErrorReportW(keNotSupported, u"Scanner does not support LFD");
  return KdmDevice::SetSpoofDetection(value);
}

KResult FutronicDevice::Begin(KdmCapture& capture) {
  isRolled = KFImpressionTypeIsRolled(capture.request.impressionType);
  isFirstFrame = true;
  if (isRolled && !capture.request.isAutomatic)
    return KErrorReportW(keInvalidOperation, u"Non-automatic roll capture is not supported");
  if (isRolled && !canRoll) return KErrorReportW(keNotSupported);
  handle = api.ftrScanOpenDeviceOnInterface(number);
  K_TRY(Check(handle, u"ftrScanOpenDeviceOnInterface"));
  K_TRY(PrepareScanner());
  FtrImageSize size;
  K_TRY(K_VENDOR(ftrScanGetImageSize, handle, &size));
  if (size.width < 1 || size.height < 1)
    return KErrorReportW(keFailed, u"Invalid scanner returned image size");
  K_TRY(KdmImageCreate(KUInt32(size.width), KUInt32(size.height), KSingle(info.resolution),
                       KSingle(info.resolution), nullptr, capture.image.Out()));
  if (isRolled) return K_VENDOR(ftrScanRollStart, handle);
  return KCaptureSettingSet(capture.request.hBiometric, u"Fingers.PerformDetection", true);
}

KResult FutronicDevice::PrepareScanner() {
  if (HasFingerLights() && api.ftrScanControlPin3)
    K_TRY(K_VENDOR(ftrScanControlPin3, handle, modePins, isRolled ? rollPin : 0));
  const bool detectsFakes = detectsSpoofs;
  K_TRY(K_VENDOR(ftrScanSetOptions, handle, ftrOptionDetectFakes, detectsFakes * ftrOptionDetectFakes));
  if (detectsFakes) K_TRY(Check(api.ftrScanSetProperty(handle, 2, fakeDetectionMode), u"ftsScanSetProperty"));
  return K_VENDOR(ftrScanSetOptions, handle, ftrOptionPreview, ftrOptionPreview);
}

KResult FutronicDevice::ShowExpectedFingers(const KdmCapture& capture) const {
  if (isRolled || !HasFingerLights() || !api.ftrScanControlPin3) return 0;
  KUInt32 pins = 0;
  for (const HKFAttributes hObject : capture.request.objects) {
    const KInt32 finger = KInt32(hObject->position) - 1;
    if (hObject->status != Status::ObjectMissing && finger >= 0 && finger < 10) pins |= fingerPins[finger];
  }
  return K_VENDOR(ftrScanControlPin3, handle, allPins, pins);
}

KResult FutronicDevice::KeepDiodesOn() const {
  if (!hasDiodes) return 0;
  FtrBool isGreenOn, isRedOn;
  K_TRY(K_VENDOR(ftrScanGetDiodesStatus, handle, &isGreenOn, &isRedOn));
  return isGreenOn || isRedOn ? KResult(0) : K_VENDOR(ftrScanSetDiodesStatus, handle, 255, 0);
}

KResult FutronicDevice::Grab(KdmCapture& capture, Status* pStatus) {
  K_TRY(ShowExpectedFingers(capture));
  KUInt8* pPixels = capture.WhitePixels();
  const FtrBool isTaken =
      isRolled ? api.ftrScanRollGetImage(handle, pPixels, -1) : api.ftrScanGetFrame(handle, pPixels, nullptr);
  *pStatus = !isTaken ? StatusOfFailedFrame(capture) : isRolled ? Status::Ok : Status::None;
  isFirstFrame = false;
  return KeepDiodesOn();
}

Status FutronicDevice::StatusOfFailedFrame(const KdmCapture& capture) const {
  const Status notThere =
      KFPositionIsOneFinger(capture.request.position) ? Status::ObjectNotFound : Status::TooFewObjects;
  switch (api.ftrScanGetLastError()) {
    case ftrNoStableImage:
    case ftrRollGoesOn:
      return isRolled && isFirstFrame ? notThere : Status::ObjectNotFound;
    case ftrEmptyFrame:
    case ftrRollPutFinger:
      return notThere;
    case ftrFakeFinger:
      return Status::SpoofDetected;
    case ftrCanceledByUser:
      return Status::Canceled;
    case ftrRollRemoveFinger:
    case ftrRollPostProcessing:
      return isFirstFrame && info.model != 15 ? Status::None : Status::ObjectNotFound;
    case ftrSemaphoreTimeout:
    case ftrTimeout:
      return Status::ObjectNotFound;
    default:
      return Status::None;
  }
}

KResult FutronicDevice::End(KdmCapture&) {
  if (!handle) return 0;
  KResult result = 0;
  if (isRolled && !api.ftrScanRollAbort(handle) && api.ftrScanGetLastError() != ftrRollNotStarted)
    result = Check(false, u"ftrScanRollAbort");
  if (HasFingerLights() && api.ftrScanControlPin3)
    KKeepFirst(result, K_VENDOR(ftrScanControlPin3, handle, allPins, 0));
  if (hasDiodes) KKeepFirst(result, K_VENDOR(ftrScanSetDiodesStatus, handle, 0, 0));
  KKeepFirst(result, Close());
  return result;
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  FtrInterfaces interfaces;
  K_TRY(K_VENDOR(ftrScanGetInterfaces, &interfaces));
  for (KInt32 i = 0; i < KInt32(std::size(interfaces.status)); i++) {
    if (interfaces.status[i] != 0) continue;
    pFound->push_back(std::make_shared<FutronicDevice>());
    pFound->back()->identity = std::to_string(i);
    pFound->back()->number = i;
  }
  return 0;
}

KResult IsFutronic(HKPropertyBag hDevice, void*, KBoolean* pMatches) {
  KRef<KString> vendorId, maker;
  K_TRY(KObjectGetProperty(hDevice, u"VID", vendorId.Out()));
  K_TRY(KObjectGetProperty(hDevice, u"MFG", maker.Out()));
  *pMatches = KStringViewW(vendorId) == u"1491" && KStringViewW(maker).find(u"Futronic") != std::string::npos;
  return 0;
}

constexpr KdmFamily family{K_SCANNER_FAMILY(Futronic, "Futronic"),
                           .make = u"Futronic",
                           .usbFilter = IsFutronic,
                           .libraries = libraries,
                           .list = List,
                           .otherIsCapturing = u"Can not start capture because another scanner is capturing",
                           .capturesManually = true,
                           .leavesOutBroken = true,
                           .watchesConnection = true,
                           .hasSerialNumbers = true,
                           .hasImpressionTypes = true,
                           .hasPositions = true,
                           .hasSpoofDetection = true};

}  // namespace

K_SCANNER_MODULE(KdmFutronicModuleOf, family)
