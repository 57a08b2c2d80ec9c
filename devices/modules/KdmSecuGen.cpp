// SecuGen's scanners, through sgfplib, which has an object for each family of them.

#include <map>

#include "core/object/KErrorAside.h"
#include "devices/modules/frame/KdmMaker.h"
#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/frame/KdmTable.h"
#include "devices/modules/vendors/SgFpLib.h"

namespace {

K_VENDOR_API(K_SG_FP_LIB)
constexpr KdmLibrary libraries[] = {{u"sgfpamx"}, {u"sgwsqlib"}, {u"sgfplib", symbols, &api}};

constexpr KdmVendorError errorRows[] = {
    {1, keFailed, u"Creation of device failed"},
    {2, keFailed, u"Function failed"},
    {3, keArgument, u"An invalid parameter has been used"},
    {4, keNotSupported, u"Parameter or function not used"},
    {5, keFileLoad, u"Dll load failed"},
    {6, keFileLoad, u"Device driver loading failed"},
    {7, keFileLoad, u"Algorithm DLL loading failed"},
    {8, keNotSupported, u"No longer supported"},
    {9, keFileLoad, u"WSQ DLL loading failed"},
    {51, keFailed, u"Cannot find driver sys file"},
    {52, keFailed, u"Chip initialization failed"},
    {53, keExternal, u"Line dropped"},
    {54, keTimeout, u"Function timeout"},
    {55, keExternal, u"Device not found"},
    {56, keFailed, u"Driver file load failed"},
    {57, keExternal, u"Wrong image"},
    {58, keIO, u"Lack of USB bandwidth"},
    {59, keInvalidOperation, u"Device is already opened"},
    {60, keFailed, u"Failed to get serial number"},
    {61, keNotSupported, u"Unsupported device"},
    {62, keFailed, u"Fake finger"},
    {63, keFailed, u"Initialization failure"},
    {600, keFailed, u"Wsq - no image"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown SecuGen API error occured"};

KResult Check(SgStatus status, const KWChar* function) {
  return status == 0 ? KResult(0) : KdmReportVendorError(errors, KInt32(status), function);
}

#define K_SECUGEN(pObject, method, ...) \
  Check((pObject)->methods->method(pObject __VA_OPT__(, ) __VA_ARGS__), u"" #method)

constexpr KdmRow<const KWChar*> models[] = {
    {1, u"Parallel device"},
    {3, u"FDU02"},
    {4, u"Hamster Plus"},
    {5, u"Hamster IV"},
    {6, u"HU20"},
    {7, u"UPX"},
    {8, u"U10"},
    {9, u"U10-AP(A)"},
    {10, u"U20A"},
    {11, u"U20-AP"},
    {12, u"UPx-P"},
    {13, u"U20-ASF-BT (SPP/Serial)"},
    {14, u"U20-ASF-BT (BLE)"},
    {15, u"U20-ASFX"},
    {16, u"U30"},
    {17, u"U20-AP(A)"},
    {18, u"U30-AP(A)"},
};
constexpr std::uint32_t firstModel = 3, lastModel = 11;  // that the library is asked for

std::map<std::uint32_t, SgObject*> objects;  // by their model

using Status = KBiometricStatus;

struct SecuGenDevice final : KdmDevice {
  SgObject* const pObject;
  SgDeviceInfo info{};
  bool isOpen = false;

  explicit SecuGenDevice(SgObject* p) : pObject(p) {}

  KResult Open() override;
  KResult Close() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override { return Close(); }

  KResult OpenScanner();
};

KResult SecuGenDevice::OpenScanner() {
  isOpen = true;  // the library wants what failed to open closed as well
  K_TRY(K_SECUGEN(pObject, OpenDevice, std::uint32_t(interfaceNumber)));
  return K_SECUGEN(pObject, GetDeviceInfo, &info);
}

KResult SecuGenDevice::Open() {
  K_TRY(OpenScanner());
  K_TRY(KStringGet(KText(KdmLookUp(models, exclusiveGroup, u"Unknown device")), model.Out()));
  K_TRY(KStringCreate(KdmText(info.serialNumber), serialNumber.Out()));
  K_TRY(KStringFormatW(id.Out(), u"SecuGen {NS} {{{NS}}}", HKString(model), HKString(serialNumber)));
  return Close();  // until it captures
}

KResult SecuGenDevice::Close() {
  return std::exchange(isOpen, false) ? K_SECUGEN(pObject, CloseDevice) : KResult(0);
}

KResult SecuGenDevice::Begin(KdmCapture& capture) {
  K_TRY(OpenScanner());
  K_TRY(KdmCheckConnected(KStringViewA(serialNumber) == KdmText(info.serialNumber)));
  return KdmImageCreate(info.width, info.height, KSingle(info.resolution), KSingle(info.resolution), nullptr,
                        capture.image.Out());
}

KResult SecuGenDevice::Grab(KdmCapture& capture, Status* pStatus) {
  constexpr std::uint32_t goodQuality = 40;
  KUInt8* pPixels = capture.image->Row(0);
  *pStatus = Status::ObjectNotFound;
  const SgStatus answer = pObject->methods->GetImage(pObject, pPixels);
  if (answer == sgNoFinger) return 0;
  K_TRY(Check(answer, u"GetImage"));
  std::uint32_t quality = 0;
  K_TRY(K_SECUGEN(pObject, GetImageQuality, info.width, info.height, pPixels, &quality));
  if (quality > goodQuality) *pStatus = Status::Ok;
  return 0;
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  for (const auto& [model, pObject] : objects) {
    std::uint32_t count = 0;
    const SgDeviceEntry* entries = nullptr;
    K_TRY(K_SECUGEN(pObject, EnumerateDevice, &count, &entries));
    for (std::uint32_t i = 0; i < count; i++) {
      if (entries[i].family != model) continue;
      pFound->push_back(std::make_shared<SecuGenDevice>(pObject));
      pFound->back()->interfaceNumber = KInt32(entries[i].id);
      pFound->back()->identity.assign(entries[i].serialNumber, sizeof entries[i].serialNumber);
      pFound->back()->exclusiveGroup = KInt32(model);
    }
  }
  return 0;
}

KResult Destroy(SgObject* pObject) { return Check(api.DestroySGFPMObject(pObject), u"SGFPM_DestroyFunc"); }

KResult Stop() {
  KResult result = 0;
  for (const auto& object : std::exchange(objects, {})) KKeepFirst(result, Destroy(object.second));
  return result;
}

KResult StartModel(std::uint32_t model) {
  SgObject* pObject = nullptr;
  K_TRY(Check(api.CreateSGFPMObject(&pObject), u"SGFPM_CreateFunc"));
  const SgStatus answer = pObject->methods->Init(pObject, model);
  if (answer == 0) {
    objects[model] = pObject;
    return 0;
  }
  KResult result = answer == sgNoDriver ? KResult(0) : Check(answer, u"Init");
  KKeepFirst(result, Destroy(pObject));
  return result;
}

// The first model's library calls another, whose name other vendors use as well.
bool IsFirstModelUsable(HKString hFolder) {
  const KErrorAside before;
  const KResult result = KdmCheckMaker(u"Venus.dll", hFolder, u"SecuGen", true,
                                       u"DLL is not indented for use with SecuGen device");
  if (result < 0) KErrorSuppressed(result);
  return result >= 0;
}

KResult Start(HKString hFolder) {
  KResult result = 0;
  for (std::uint32_t model = firstModel; model <= lastModel && result >= 0; model++)
    if (model != firstModel || IsFirstModelUsable(hFolder)) result = StartModel(model);
  if (result >= 0 && objects.empty()) result = KErrorReportW(keModuleNotFound, u"No SecuGen DLL files found");
  if (result < 0) {
    const KErrorAside why;
    (void)Stop();
  }
  return result;
}

constexpr const KWChar* usbVendorIds[] = {u"1162"};

constexpr KdmFamily family{K_SCANNER_FAMILY(SecuGen, "SecuGen"),
                           .make = u"SecuGen",
                           .usbVendorIds = usbVendorIds,
                           .libraries = libraries,
                           .start = Start,
                           .stop = Stop,
                           .list = List,
                           .pause = 100,
                           .otherIsCapturing =
                               u"Can not start capturing, because other scanner from this "
                               u"SecuGen family is already capturing",
                           .capturesManually = true,
                           .startsWithoutFinger = true,
                           .leavesOutBroken = true,
                           .hidesCancel = true,
                           .hasSerialNumbers = true};

}  // namespace

K_SCANNER_MODULE(KdmSecuGenModuleOf, family)
