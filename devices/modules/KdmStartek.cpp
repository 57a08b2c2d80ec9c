// Startek's scanners of three models, each through a library of its own that knows one scanner.

#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/frame/KdmTable.h"
#include "devices/modules/vendors/StartekApi.h"

namespace {

K_VENDOR_TABLE(StartekApi, K_STARTEK_API)

struct Model {
  const KWChar* name;
  KSingle resolution;
  StartekApi api{};
} models[] = {{u"FM220", 600}, {u"FC320U", 500}, {u"FP360", 508}};

constexpr KdmLibrary libraries[] = {
    {u"fm220drv"},
    {u"fm220api", StartekApi::symbols, &models[0].api},
    {u"fc320Udrv"},
    {u"fpImgQ"},
    {u"fc320Uapi", StartekApi::symbols, &models[1].api},
    {u"fp360drv"},
    {u"fp360api", StartekApi::symbols, &models[2].api},
};

constexpr KdmVendorError errorRows[] = {
    {-24, keSecurity, u"Improper security level setting"},
    {-23, keInvalidOperation, u"The p_code is invalid"},
    {-22, keInvalidOperation, u"The input *fp_code is illegal"},
    {-21, keInvalidOperation, u"Input handle is invalid"},
    {-11, keArgument, u"Set image is null"},
    {-10, keFailed, u"No valid Driver found"},
    {-8, keIO, u"Failed to print"},
    {-7, keTimeout, u"Timeout"},
    {-6, keArgument, u"Check sum fail"},
    {-5, keFailed, u"Failed to communicate to device"},
    {-4, keFileNotFound, u"Failed to open the file"},
    {-3, keOutOfMemory, u" Unable to allocate memory while processing"},
    {-2, keArgument, u"Out of list range"},
    {-1, keFailed, u"Domain error"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown StartekAPI error occured"};

enum : std::int32_t { noImage = -11, noConnection = -5, noMemory = -3 };

KResult Check(std::int32_t code, const KWChar* function) {
  return code == 0 ? KResult(0) : KdmReportVendorError(errors, code, function);
}

using Status = KBiometricStatus;

constexpr KdmRow<Status> places[] = {
    {0x100, Status::TooSouth}, {0x500, Status::TooSouth}, {0x900, Status::TooSouth},
    {0x200, Status::TooNorth}, {0x600, Status::TooNorth}, {0xA00, Status::TooNorth},
    {0x400, Status::TooEast},  {0x800, Status::TooWest},
};
constexpr KdmRow<Status> pressures[] = {{0x20, Status::TooHard},
                                        {0x40, Status::TooSoft},
                                        {0x60, Status::BadExposure},
                                        {0x80, Status::BadExposure}};

Status StatusOf(std::int32_t answer) {
  if (answer == 0) return Status::Ok;
  return KdmLookUp(pressures, answer & 0xE0, KdmLookUp(places, answer & 0x2F00, Status::BadObject));
}

struct StartekDevice final : KdmDevice {
  const StartekApi& api;
  const Model& ownModel;
  std::int32_t width = 0, height = 0;
  StartekHandle connection = 0, capturing = 0, images = 0;  // while it captures

  explicit StartekDevice(const Model& m) : api(m.api), ownModel(m) {}

  KResult Open() override;
  KResult Close() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override { return Close(); }

  KResult Connect();
  KResult StartWhenFree(bool* pHasStarted);
};

KResult StartekDevice::Connect() {
  if (connection == 0) connection = api.FP_ConnectCaptureDriver(0);
  if (connection == 0) return Check(noConnection, u"FP_CreateCaptureHandle");
  if (connection == startekNotReady) connection = 0;
  return 0;
}

KResult StartekDevice::Open() {
  K_TRY(KStringGet(KText(ownModel.name), model.Out()));
  K_TRY(Connect());
  if (connection) api.FP_GetImageDimension(connection, &width, &height);
  if (width < 1 || height < 1) return Check(noImage, u"FP_CreateImageHandle");
  return Close();  // until it captures
}

KResult StartekDevice::Close() {
  KResult result = 0;
  if (images) result = K_VENDOR(FP_DestroyImageHandle, connection, std::exchange(images, 0));
  if (capturing)
    KKeepFirst(result, K_VENDOR(FP_DestroyCaptureHandle, connection, std::exchange(capturing, 0)));
  if (connection) api.FP_DisconnectCaptureDriver(std::exchange(connection, 0));
  return result;
}

KResult StartekDevice::Begin(KdmCapture& capture) {
  return KdmImageCreate(KUInt32(width), KUInt32(height), ownModel.resolution, ownModel.resolution, nullptr,
                        capture.image.Out());
}

KResult StartekDevice::StartWhenFree(bool* pHasStarted) {
  K_TRY(Connect());
  *pHasStarted = connection && api.FP_CheckBlank(connection) == 0;
  if (!*pHasStarted) return 0;
  capturing = api.FP_CreateCaptureHandle(connection);
  if (!capturing) return Check(noConnection, u"FP_CreateCaptureHandle");
  images = api.FP_CreateImageHandle(connection, 8, 10);
  return images ? KResult(0) : Check(noMemory, u"FP_CreateImageHandle");
}

KResult StartekDevice::Grab(KdmCapture& capture, Status* pStatus) {
  bool hasStarted = images != 0;
  if (!hasStarted) K_TRY(StartWhenFree(&hasStarted));
  *pStatus = Status::ObjectsNotRemoved;
  if (!hasStarted) return 0;
  const std::int32_t answer = api.FP_Capture(connection, capturing);
  if (answer == startekNoDriver) return Check(answer, u"FP_Capture");
  *pStatus = StatusOf(answer);
  const std::uint8_t* pPixels = api.FP_GetImageData(connection, images);
  if (!pPixels) return Check(noImage, u"FP_CreateImageHandle");
  std::memcpy(capture.image->Row(0), pPixels, KSizeType(width) * KSizeType(height));
  api.FP_FreeImageData(connection, images, pPixels);
  return 0;
}

// The libraries find their scanners by connecting to them, which would disturb a capture.
KResult List(const KdmDevices& known, KdmDevices* pFound) {
  for (const Model& model : models) {
    const auto device = std::make_shared<StartekDevice>(model);
    device->identity = KToNarrow(model.name);
    const bool isCapturing = std::ranges::any_of(
        known, [&](const auto& d) { return d->identity == device->identity && d->capture; });
    if (!isCapturing) {
      const StartekHandle connection = model.api.FP_ConnectCaptureDriver(0);
      if (connection == 0) continue;
      if (connection != startekNotReady) model.api.FP_DisconnectCaptureDriver(connection);
    }
    pFound->push_back(device);
  }
  return 0;
}

constexpr const KWChar* usbVendorIds[] = {u"0BCA", u"0B39"};

constexpr KdmFamily family{K_SCANNER_FAMILY(Startek, "Startek"),
                           .make = u"Startek",
                           .usbVendorIds = usbVendorIds,
                           .libraries = libraries,
                           .list = List,
                           .capturesManually = true,
                           .refreshesWhileCapturing = true,
                           .leavesOutBroken = true};

}  // namespace

K_SCANNER_MODULE(KdmStartekModuleOf, family)
