#include "tests/devices/modules/vendors/NextBiometricsDriver.h"

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

ScriptedScanner& scanner = *TheScriptedScanner();

std::size_t TellInformation(void* pOutput) {
  auto& information = *static_cast<NextInformation*>(pOutput);
  std::u16string_view(u"NEXT").copy(information.make, 256);
  std::u16string_view(u"NB-1010-U").copy(information.model, 256);
  std::u16string_view(u"X-1").copy(information.serialNumber, 256);
  return sizeof information;
}

// An empty sensor shows the same white in each image.
std::size_t GiveImage(void* pOutput, std::size_t outputSize, bool isFingerThere) {
  auto& image = *static_cast<NextImage*>(pOutput);
  if (outputSize == sizeof image.size) {
    image.size = sizeof image;
    return outputSize;
  }
  const auto print = ScriptedScanner::PrintOf(nextWidth, nextHeight);
  image.pixelCount = sizeof image.columns;
  for (int x = 0; x < nextWidth; x++)
    for (int y = 0; y < nextHeight; y++)
      image.columns[x][nextHeight - 1 - y] = isFingerThere ? print[std::size_t(y * nextWidth + x)] : 255;
  if (scanner.Enter("dark lines"))
    for (int x = 0; x < nextWidth; x++)
      for (int y = 0; y < nextHeight; y++)
        if (x == 60 || x == 61 || y == 100) image.columns[x][nextHeight - 1 - y] = 0;
  return sizeof image;
}

struct ScriptedDriver final : platform::DeviceDriver {
  bool isFingerThere = false;

  platform::Error Control(std::uint32_t request, const void*, std::size_t, void* pOutput,
                          std::size_t outputSize, std::int32_t, std::size_t* pReturned) override {
    if (!scanner.IsConnected()) return platform::ReadFault;
    if (request == nextGetInformation) *pReturned = TellInformation(pOutput);
    if (request == nextGetImage) {
      if (outputSize == sizeof(NextImage)) {
        if (const int answer = scanner.Enter("GetImage")) return answer;
        isFingerThere = scanner.HasFinger();
      }
      *pReturned = GiveImage(pOutput, outputSize, isFingerThere);
    }
    if (request == nextDetectFinger) {
      static_cast<NextDetection*>(pOutput)->value = isFingerThere ? nextFinger : nextFinger - 1;
      *pReturned = outputSize;
    }
    return 0;
  }
};

}  // namespace

platform::Error OpenNextBiometricsDriver(std::unique_ptr<platform::DeviceDriver>* pDriver) {
  *pDriver = std::make_unique<ScriptedDriver>();
  scanner.Open();
  return scanner.IsPlugged() ? 0 : platform::FileNotFound;
}
