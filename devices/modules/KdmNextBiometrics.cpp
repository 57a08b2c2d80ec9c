// NEXT Biometrics' area sensors. They have no library: we ask their driver, take away what an empty sensor
// shows, and mend dark lines.

#include "devices/modules/frame/KdmModuleState.h"
#include "devices/modules/vendors/NextBiometricsDriver.h"
#include "platform/DeviceRegistry.h"

namespace {

using Status = KBiometricStatus;

// ---- Dark lines ----

struct Axis {
  KInt32 count, step;
};
constexpr Axis columns{nextWidth, 1}, rows{nextHeight, nextWidth};

// Which lines are far darker than the two on either side of them.
std::vector<bool> FindDarkLines(const KUInt8* pPixels, Axis lines, Axis across) {
  constexpr KInt32 border = 2, darkest = -210;
  std::vector<bool> areDark(KSizeType(lines.count), false);
  for (KInt32 line = border; line < lines.count - border; line++) {
    KInt32 sum = 0;
    for (KInt32 i = border; i < across.count - border; i++) {
      const KUInt8* p = pPixels + line * lines.step + i * across.step;
      const KInt32 s = lines.step;
      sum += std::min(4 * p[0] - p[-2 * s] - p[-s] - p[s] - p[2 * s], 0);
    }
    areDark[KSizeType(line)] = sum / across.count < darkest;
  }
  return areDark;
}

// Of rows that are dark side by side only the first is mended, of columns all.
void MendDarkLines(KUInt8* pPixels, Axis lines, Axis across, const std::vector<bool>& areDark,
                   bool mendsAll) {
  for (KInt32 before = 2; before < lines.count - 2; before++) {
    if (!areDark[KSizeType(before + 1)]) continue;
    KInt32 after = before + 2;
    while (areDark[KSizeType(after)]) after++;
    for (KInt32 line = before + 1; line < (mendsAll ? after : before + 2); line++)
      for (KInt32 i = 0; i < across.count; i++) {
        KUInt8* p = pPixels + i * across.step;
        p[line * lines.step] = KUInt8((p[before * lines.step] + p[after * lines.step]) >> 1);
      }
    before = after;
  }
}

void MendImage(KUInt8* pPixels) {
  const auto darkColumns = FindDarkLines(pPixels, columns, rows);
  const auto darkRows = FindDarkLines(pPixels, rows, columns);
  MendDarkLines(pPixels, columns, rows, darkColumns, true);
  MendDarkLines(pPixels, rows, columns, darkRows, false);
}

// ---- The sensors ----

struct NextDevice final : KdmDevice {
  const platform::DevicePointer present;
  std::unique_ptr<platform::DeviceDriver> driver;  // while it is asked or captures

  // Of the capture that runs:
  KRef<KImage> background;
  KInt32 missingBackgrounds = 1;

  explicit NextDevice(platform::DevicePointer p) : present(std::move(p)) {
    identity = present->path + '\n' + std::to_string(present->arrival);
  }

  KResult Open() override;
  KResult Close() override { return driver.reset(), KResult(0); }
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override { return Close(); }

  KResult OpenDriver();
  platform::Error Ask(NextRequest request, std::span<const std::uint8_t> question, void* pAnswer,
                      KSizeType size, KSizeType* pReturned) const;
  KResult ReadImage(const KImage& image, bool* pIsRead) const;
  KResult DetectFinger(bool* pIsThere) const;
  KResult GrabBackground(Status* pStatus);
};

KResult CheckDriver(platform::Error error, const KWChar* call = u"   at DeviceIoControl\r\n") {
  return error ? KErrorReportWin32W(error, nullptr, nullptr, call) : KResult(0);
}

KResult BadLength() { return KErrorReportW(keFailed, u"Bad length"); }

KResult NextDevice::OpenDriver() {
  return CheckDriver(present->openDriver(&driver), u"   at CreateFileW\r\n");
}

platform::Error NextDevice::Ask(NextRequest request, std::span<const std::uint8_t> question, void* pAnswer,
                                KSizeType size, KSizeType* pReturned) const {
  constexpr KInt32 timeout = 1000;
  return driver->Control(request, question.data(), question.size(), pAnswer, size, timeout, pReturned);
}

KResult NextDevice::Open() {
  NextInformation information{};
  KSizeType returned;
  K_TRY(OpenDriver());
  K_TRY(CheckDriver(Ask(nextGetInformation, {}, &information, sizeof information, &returned)));
  K_TRY(KStringCreate(KdmText(information.make), make.Out()));
  K_TRY(KStringCreate(KdmText(information.model), model.Out()));
  K_TRY(KStringCreate(KdmText(information.serialNumber), serialNumber.Out()));
  K_TRY(KStringFormatW(displayName.Out(), u"{AS} #{I}", present->name, number));
  K_TRY(KStringFormatW(id.Out(), u"{AS} {{{NS}}}", present->name, HKString(serialNumber)));
  return Close();  // until it captures
}

KResult NextDevice::DetectFinger(bool* pIsThere) const {
  NextDetection answer{};
  KSizeType returned;
  K_TRY(CheckDriver(Ask(nextDetectFinger, nextDetectionQuestion, &answer, sizeof answer, &returned)));
  *pIsThere = answer.value >= nextFinger;
  return 0;
}

// A sensor that has no image to give is no failure.
KResult NextDevice::ReadImage(const KImage& image, bool* pIsRead) const {
  *pIsRead = false;
  std::uint32_t size = sizeof size;
  KSizeType returned;
  K_TRY(CheckDriver(Ask(nextGetImage, nextImageQuestion, &size, sizeof size, &returned)));
  if (returned != sizeof size || size < sizeof(NextImage) || size > K_INT_MAX) return BadLength();
  KListOf<KUInt8> answer;
  K_TRY(KListSetCount(&answer, KInt32(size)));
  auto& taken = *reinterpret_cast<NextImage*>(answer.begin());
  taken.size = size;
  const platform::Error error = Ask(nextGetImage, nextImageQuestion, &taken, size, &returned);
  if (error == nextHasNoImage) return 0;
  K_TRY(CheckDriver(error));
  if (returned < sizeof taken || returned > size || taken.pixelCount > sizeof taken.columns)
    return BadLength();
  for (KUInt32 y = 0; y < nextHeight; y++)
    for (KUInt32 x = 0; x < nextWidth; x++) image.Row(y)[x] = taken.columns[x][nextHeight - 1 - y];
  MendImage(image.Row(0));
  *pIsRead = true;
  return 0;
}

KResult NextDevice::Begin(KdmCapture& capture) {
  missingBackgrounds = 1;
  for (KRef<KImage>* pImage : {&background, &capture.image})
    K_TRY(KdmImageCreate(nextWidth, nextHeight, nextResolution, nextResolution, nullptr, pImage->Out()));
  return OpenDriver();
}

// Once a finger has lain there, two images in a row have to be free of it.
KResult NextDevice::GrabBackground(Status* pStatus) {
  bool isRead, isFingerThere;
  K_TRY(ReadImage(*HKImage(background), &isRead));
  K_TRY(DetectFinger(&isFingerThere));
  if (isFingerThere) {
    missingBackgrounds = 2;
    *pStatus = Status::ObjectsNotRemoved;
    return 0;
  }
  missingBackgrounds -= isRead;
  return kdmNothingNew;
}

KResult NextDevice::Grab(KdmCapture& capture, Status* pStatus) {
  if (missingBackgrounds > 0) return GrabBackground(pStatus);
  KUInt8* pPixels = capture.WhitePixels();
  bool isRead, isFingerThere;
  K_TRY(ReadImage(*HKImage(capture.image), &isRead));
  if (!isRead) return 0;
  const KUInt8* pBackground = background->Row(0);
  for (KInt32 i = 0; i < nextWidth * nextHeight; i++)
    pPixels[i] = KUInt8(std::clamp(pPixels[i] - pBackground[i] + 255, 0, 255));
  K_TRY(DetectFinger(&isFingerThere));
  *pStatus = isFingerThere ? Status::Ok : Status::ObjectNotFound;
  return 0;
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  for (const platform::DevicePointer& present : platform::PresentDevices())
    if (present->interfaceClass == nextInterfaceClass && present->openDriver &&
        present->name.find("NEXT Biometrics") != std::string::npos)
      pFound->push_back(std::make_shared<NextDevice>(present));
  return 0;
}

constexpr const KWChar* usbVendorIds[] = {u"298D"};

constexpr KdmFamily family{K_SCANNER_FAMILY(NextBiometrics, "NextBiometrics"),
                           .make = nullptr,
                           .usbVendorIds = usbVendorIds,
                           .list = List,
                           .capturesManually = true,
                           .startsWithoutFinger = true,
                           .refreshesWhileCapturing = true,
                           .leavesOutBroken = true,
                           .hasSerialNumbers = true};

}  // namespace

K_SCANNER_MODULE(KdmNextBiometricsModuleOf, family)
