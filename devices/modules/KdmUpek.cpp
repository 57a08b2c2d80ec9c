// Upek's swipe and area sensors, through BSAPI.

#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/frame/KdmTable.h"
#include "devices/modules/vendors/Bsapi.h"

namespace {

K_VENDOR_API(K_BSAPI)
constexpr KdmLibrary libraries[] = {{u"bsapi", symbols, &api}};

constexpr KdmVendorError errorRows[] = {
    {-5016, keOutOfMemory, u"There is not enough permanent memory to store the data"},
    {-5015, keSecurity,
     u"The operation is not permitted. It might be a matter insufficient rights of the current user"},
    {-5014, keIO, u"Communication error related to remote session (Terminal Services or Citrix) has occured"},
    {-5013, keArgument,
     u"The operation has not been found (invalid operation ID or the operation already finished)"},
    {-5012, keExternal, u"The operation has been canceled"},
    {-5011, keNotSupported, u"Requested feature/function not supported"},
    {-5010, keNotImplemented, u"Requested feature/function not implemented"},
    {-5009, keTimeout, u"Operation has been interrupted due timeout"},
    {-5008, keFileNotFound, u"No such device found"},
    {-5007, keArgument, u"Invalid (connection) handle"},
    {-5006, keArgument, u"Invalid parameter"},
    {-5005, keInvalidOperation, u"Connection is already opened"},
    {-5004, keInvalidOperation, u"BSAPI is not initialized"},
    {-5003, keInvalidOperation, u"BSAPI has been already initialized"},
    {-5002, keFailed, u"Internal error"},
    {-5001, keFailed, u"General, unknown, or unspecified error"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown BSAPI error occured"};

KResult Check(ABSStatus status, const KWChar* function) {
  if (status == 0) return 0;
  ABSStatus code = 0;
  const char* message = nullptr;
  const bool isExplained = api.ABSGetLastErrorInfo(&code, &message) == 0 && code != 0;
  return KdmReportVendorError(errors, isExplained ? code : status, function, isExplained ? message : nullptr);
}

template <class T>
struct Result {  // of a call, which the library frees
  T* p = nullptr;

  Result() = default;
  ~Result() {
    if (p) api.ABSFree(p);
  }
  Result(const Result&) = delete;
  Result& operator=(const Result&) = delete;
  T* operator->() const { return p; }
};

constexpr KdmRow<const KWChar*> sensors[] = {
    {16, u"TCS3B"}, {27, u"TCS2C"}, {32, u"TCS3C"}, {38, u"TCS1C"}, {50, u"TCS4B"},
    {51, u"TCS4C"}, {54, u"TCS4E"}, {67, u"TCS5B"}, {69, u"TCS4K"},
};

using Status = KBiometricStatus;

constexpr KdmRow<Status> qualities[] = {
    {0x31110000, Status::TooWest},  {0x31120000, Status::TooEast},        {0x31130000, Status::TooNorth},
    {0x31140000, Status::TooSouth}, {0x31200000, Status::TooSoft},        {0x31210000, Status::TooSoft},
    {0x31220000, Status::TooSoft},  {0x32000000, Status::TooShort},       {0x33000000, Status::TooFast},
    {0x35000000, Status::TooHard},  {0x36000000, Status::WrongDirection},
};

Status StatusOf(KUInt32 quality) {
  constexpr KUInt32 isBad = 0x30000000;
  return (quality & isBad) == isBad ? KdmLookUp(qualities, quality, Status::BadObject) : Status::Ok;
}

struct UpekDevice final : KdmDevice {
  ABSConnection connection = 0;
  std::vector<ABSImageFormat> formats;

  // Of the capture that runs:
  const KdmCapture* pCapture = nullptr;
  ABSImageFormat format{};
  bool isAwaitingFinger = false;
  KResult stopped = 0;  // what telling the library to stop came to
  KRef<KError> whyNotStopped;

  KResult Open() override;
  KResult Close() override;
  KResult OpenConnection() override { return K_VENDOR(ABSOpen, identity.c_str(), &connection); }
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, KBiometricStatus* pStatus) override;
  KResult Cancel() override { return Stop(1); }

  ABSOperation MakeOperation(KUInt32 id, KInt32 timeout);
  KResult Stop(KUInt32 operationId) const;
  void StopWhenOver(KUInt32 operationId);
  KResult CheckStopped();
  KResult AwaitFinger(KBiometricStatus* pStatus);
  KResult GrabImage(KdmCapture& capture, KBiometricStatus* pStatus);
};

KResult UpekDevice::Open() {
  K_TRY(OpenConnection());
  Result<KUInt8> sensorType, serial;
  K_TRY(K_VENDOR(ABSGetDeviceProperty, connection, ABSSensorTypeProperty, &sensorType.p));
  K_TRY(K_VENDOR(ABSGetDeviceProperty, connection, ABSSerialNumberProperty, &serial.p));
  Result<ABSImageFormat> list;
  KUInt32 count;
  K_TRY(K_VENDOR(ABSListImageFormats, connection, &count, &list.p, 0));
  if (!sensorType.p || !list.p || count == 0) return KErrorReportW(keFailed, u"Scanner has no image format");
  formats.assign(list.p, list.p + count);
  K_TRY(KStringGet(KText(KdmLookUp(sensors, sensorType.p[4], u"Unknown sensor")), model.Out()));
  if (!serial.p) return 0;
  return KStringFormatW(id.Out(), u"Upek {NS} {AS}", HKString(model), identity);
}

KResult UpekDevice::Close() {
  return connection ? K_VENDOR(ABSClose, std::exchange(connection, 0)) : KResult(0);
}

KResult UpekDevice::Begin(KdmCapture& capture) {
  pCapture = &capture;
  isAwaitingFinger = true;
  format = formats[0];
  for (const ABSImageFormat& f : formats)
    if (f.horzResolution > format.horzResolution && f.vertResolution > format.vertResolution) format = f;
  return KdmImageCreate(format.horzResolution, format.horzResolution, format.horzResolution,
                        format.vertResolution, nullptr, capture.image.Out());
}

KResult UpekDevice::Grab(KdmCapture& capture, KBiometricStatus* pStatus) {
  return isAwaitingFinger ? AwaitFinger(pStatus) : GrabImage(capture, pStatus);
}

// The library asks, while it waits, whether to go on.
ABSOperation UpekDevice::MakeOperation(KUInt32 id, KInt32 timeout) {
  const auto ask = [](const ABSOperation* pOperation, std::uint32_t, const void*) {
    static_cast<UpekDevice*>(pOperation->context)->StopWhenOver(pOperation->id);
  };
  return {id, this, ask, timeout, 0};
}

KResult UpekDevice::Stop(KUInt32 operationId) const {  // which may have ended already
  const ABSStatus answer = api.ABSCancelOperation(connection, operationId);
  return answer == ABSOperationNotFound ? KResult(0) : Check(answer, u"ABSCancelOperation");
}

void UpekDevice::StopWhenOver(KUInt32 operationId) {
  if (!pCapture->IsOver()) return;
  stopped = Stop(operationId);
  if (stopped < 0) (void)KErrorGetLast(0, whyNotStopped.Out());
}

KResult UpekDevice::CheckStopped() {
  if (stopped >= 0) return 0;
  K_TRY(KErrorSetLastObject(std::exchange(whyNotStopped, nullptr), kefNoCallStack));
  return std::exchange(stopped, KResult(0));
}

KResult UpekDevice::AwaitFinger(KBiometricStatus* pStatus) {
  const ABSOperation operation = MakeOperation(2, 1000);
  const ABSStatus answer = api.ABSDetectFinger(connection, &operation, nullptr, 0);
  K_TRY(CheckStopped());
  if (answer == 0) return 0;  // one rests there
  if (answer != ABSCanceled && answer != ABSTimeout) return Check(answer, u"ABSDetectFinger");
  isAwaitingFinger = false;
  *pStatus = Status::ObjectNotFound;
  return 0;
}

KResult UpekDevice::GrabImage(KdmCapture& capture, KBiometricStatus* pStatus) {
  const ABSOperation operation = MakeOperation(1, capture.request.TimeoutUpTo10Seconds());
  Result<ABSImage> raw;
  Result<ABSGrabInfo> info;
  const ABSStatus answer =
      api.ABSRawGrabImage(connection, &operation, nullptr, 0, &format, &raw.p, &info.p, nullptr, 0);
  K_TRY(CheckStopped());
  *pStatus = Status::ObjectNotFound;
  if (answer == ABSCanceled || answer == ABSTimeout) return 0;
  K_TRY(Check(answer, u"ABSRawGrabImage"));
  *pStatus = StatusOf(info->quality);
  return KdmImageCreate(raw->width, raw->height, raw->horzResolution, raw->vertResolution, raw->pixels,
                        capture.image.Out());
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  Result<ABSDeviceList> list;
  K_TRY(K_VENDOR(ABSEnumerateDevices, "usb", &list.p));
  for (KUInt32 i = 0; i < list->count; i++) {
    pFound->push_back(std::make_shared<UpekDevice>());
    pFound->back()->identity = KdmText(list->entries[i].connectionString);
  }
  return 0;
}

KResult Start(HKString) { return K_VENDOR(ABSInitialize); }
KResult Stop() { return K_VENDOR(ABSTerminate); }

constexpr const KWChar* usbVendorIds[] = {u"147E", u"0483"};

constexpr KdmFamily family{K_SCANNER_FAMILY(Upek, "Upek"),
                           .make = u"Upek",
                           .usbVendorIds = usbVendorIds,
                           .libraries = libraries,
                           .start = Start,
                           .stop = Stop,
                           .list = List,
                           .refreshesWhileCapturing = true,
                           .leavesOutBroken = true};

}  // namespace

K_SCANNER_MODULE(KdmUpekModuleOf, family)
