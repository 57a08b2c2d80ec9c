// Koehlke's USB scanner, through KoehlkeApi, which is open only while it is asked or captures.

#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/vendors/KoehlkeApi.h"

namespace {

K_VENDOR_API(K_KOEHLKE_API)
constexpr KdmLibrary libraries[] = {{u"htusblib"}, {u"KoehlkeCap"}, {u"KoehlkeApi", symbols, &api}};

constexpr KdmVendorError errorRows[] = {
    {-1, keFailed, u"Specified function call failed"},
    {-2, keArgument, u"Invalid image parameter"},
    {-3, keOutOfMemory, u"Out of memory"},
    {-4, keIO, u"Failed to open file"},
    {-5, keExternal, u"Failed to get version"},
    {-6, keArgument, u"Invalid template"},
    {-7, keInvalidOperation, u"Quality not set"},
    {-8, keExternal, u"Invalid image parameter"},
    {-19, keExternal, u"No scanner connected"},
    {-21, keArgument, u"Fail to initialize data"},
    {-22, keIO, u"Fail to load initializing data"},
    {-2101, keExternal, u"Finger too light"},
    {-2102, keExternal, u"Finger too dark"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown KoehlkeApi error occured"};

KResult Check(KoehlkeStatus status, const KWChar* function) {
  return status == 0 ? KResult(0) : KdmReportVendorError(errors, status, function);
}

using Status = KBiometricStatus;
constexpr std::int32_t scannerKind = 1;

struct KoehlkeDevice final : KdmDevice {
  // Of the capture that runs:
  std::int32_t width = 0, height = 0;
  bool isOpen = false, wasFree = false;

  KResult Open() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override;
};

KResult KoehlkeDevice::Open() {
  K_TRY(KStringGet(KText(u"KIAU-5110B3"), model.Out()));
  return KStringGet(KText(u"Koehlke KIAU-5110B3"), displayName.Out());
}

KResult KoehlkeDevice::Begin(KdmCapture&) {
  wasFree = false;
  K_TRY(K_VENDOR(KoehlkeAPI_Open, scannerKind));
  isOpen = true;
  const KoehlkeStatus status = api.KoehlkeAPI_Dimension(0, &width, &height);
  if (status < 0) return Check(status, u"KoehlkeAPI_Dimension");
  return K_VENDOR(KoehlkeAPI_StartCap);
}

// A finger that lay there from the start, perhaps since the last capture, has to be lifted first.
KResult KoehlkeDevice::Grab(KdmCapture& capture, Status* pStatus) {
  const KoehlkeStatus finger = api.KoehlkeAPI_CheckFinger();
  if (finger != koehlkeFingerLies) K_TRY(Check(finger, u"KoehlkeAPI_CheckFinger"));
  K_TRY(K_VENDOR(KoehlkeAPI_SnapShot));
  wasFree |= finger != koehlkeFingerLies;
  if (finger != koehlkeFingerLies) return 0;
  *pStatus = wasFree ? Status::ObjectNotFound : Status::ObjectsNotRemoved;
  if (!wasFree) return 0;
  const KoehlkeStatus taken = api.KoehlkeAPI_Capture();
  if (taken == koehlkeNotTaken) return 0;
  K_TRY(Check(taken, u"KoehlkeAPI_Capture"));
  K_TRY(KdmImageCreate(KUInt32(width), KUInt32(height), 500, 500, nullptr, capture.image.Out()));
  *pStatus = Status::Ok;
  return K_VENDOR(KoehlkeAPI_GetImage, capture.image->Row(0));
}

KResult KoehlkeDevice::End(KdmCapture&) {
  if (!std::exchange(isOpen, false)) return 0;
  KResult result = K_VENDOR(KoehlkeAPI_EndCap);
  KKeepFirst(result, K_VENDOR(KoehlkeAPI_Close));
  return result;
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  const KoehlkeStatus status = api.KoehlkeAPI_Open(scannerKind);
  if (status == koehlkeNoScanner) return 0;
  K_TRY(Check(status, u"KoehlkeAPI_Open"));
  pFound->push_back(std::make_shared<KoehlkeDevice>());
  return K_VENDOR(KoehlkeAPI_Close);
}

constexpr const KWChar* usbVendorIds[] = {u"04D9"};

constexpr KdmFamily family{K_SCANNER_FAMILY(Koehlke, "Koehlke"),
                           .make = u"Koehlke",
                           .usbVendorIds = usbVendorIds,
                           .libraries = libraries,
                           .list = List,
                           .capturesManually = true};

}  // namespace

K_SCANNER_MODULE(KdmKoehlkeModuleOf, family)
