// HFSecurity's optical scanner, through fpengine, which knows only one.

#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/frame/KdmTable.h"
#include "devices/modules/vendors/FpEngine.h"

namespace {

K_VENDOR_API(K_FP_ENGINE)
constexpr KdmLibrary libraries[] = {{u"fpcore32"}, {u"fpengine", symbols, &api}};

constexpr KdmVendorErrors errors{{}, u"HFSecurity API error occured"};

KResult Check(std::int32_t answer, const KWChar* function) {
  return answer == fpEngineDone ? KResult(0) : KdmReportVendorError(errors, answer, function);
}

using Status = KBiometricStatus;

constexpr KdmRow<Status> statuses[] = {{fpEngineFailed, Status::InternalError},
                                       {fpEngineHasImage, Status::Ok},
                                       {fpEngineHasTimedOut, Status::Timeout}};

struct HFSecurityDevice final : KdmDevice {
  KResult Open() override;
  KResult Close() override { return K_VENDOR(CloseDevice); }
  KResult OpenConnection() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override;
};

KResult HFSecurityDevice::Open() {
  K_TRY(KStringGet(KText(u"FingerScanner"), model.Out()));
  return KStringGet(KText(u"HFSecurity FingerScanner"), displayName.Out());
}

// Whether it is there, the capture tells.
KResult HFSecurityDevice::OpenConnection() {
  if (api.OpenDevice(0, 0, 0) == fpEngineDone) (void)api.LinkDevice();
  return 0;
}

KResult HFSecurityDevice::Begin(KdmCapture& capture) {
  const KInt32 timeout = capture.request.timeout;
  api.SetTimeOut(timeout > 0 ? timeout / 1000 + 2 : 20);  // later than the host's
  api.CaptureImage();
  return 0;
}

KResult HFSecurityDevice::Grab(KdmCapture& capture, Status* pStatus) {
  capture.image = nullptr;
  *pStatus = KdmLookUp(statuses, api.GetWorkMsg(), Status::ObjectNotFound);
  if (*pStatus != Status::Ok) return 0;
  std::int32_t size = 0;
  K_TRY(KdmImageCreate(256, 288, 500, 500, nullptr, capture.image.Out()));
  return K_VENDOR(GetFingerImage, capture.image->Row(0), &size);
}

KResult HFSecurityDevice::End(KdmCapture&) {
  api.SetTimeOut(0);  // the library may still wait for a finger
  return 0;
}

// The library finds its scanner by opening it.
KResult List(const KdmDevices& known, KdmDevices* pFound) {
  if (api.OpenDevice(0, 0, 0) != fpEngineDone) return 0;
  if (api.LinkDevice() == fpEngineDone)
    pFound->push_back(std::make_shared<HFSecurityDevice>());
  else if (known.empty())
    (void)api.CloseDevice();
  return 0;
}

constexpr const KWChar* usbVendorIds[] = {u"2009"};

constexpr KdmFamily family{K_SCANNER_FAMILY(HFSecurity, "HFSecurity"),
                           .make = u"HFSecurity",
                           .usbVendorIds = usbVendorIds,
                           .libraries = libraries,
                           .list = List,
                           .pause = 100};

}  // namespace

K_SCANNER_MODULE(KdmHFSecurityModuleOf, family)
