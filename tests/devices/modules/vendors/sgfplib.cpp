#include <cstring>
#include <string>

#include "devices/modules/vendors/SgFpLib.h"
#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : SgStatus { deviceNotFound = 55 };
constexpr std::uint32_t ourModel = 4;

ScriptedScanner& scanner = *TheScriptedScanner();

SgStatus Enter(const char* function) { return SgStatus(scanner.Enter(function)); }

SgStatus Init(SgObject*, std::uint32_t family) {
  const SgStatus answer = Enter(("Init " + std::to_string(family)).c_str());
  return family == ourModel ? answer : SgStatus(sgNoDriver);
}

SgStatus EnumerateDevice(SgObject*, std::uint32_t* pCount, const SgDeviceEntry** ppEntries) {
  static constexpr SgDeviceEntry entries[] = {{ourModel, 0, 0, "S-1", 0}, {ourModel, 1, 0, "S-2", 0}};
  *pCount = std::uint32_t(scanner.Count());
  *ppEntries = entries;
  return Enter(__func__);
}

SgStatus GetDeviceInfo(SgObject*, SgDeviceInfo* pInfo) {
  std::strcpy(pInfo->serialNumber, "S-1");
  pInfo->width = ScriptedScanner::width;
  pInfo->height = ScriptedScanner::height;
  pInfo->resolution = ScriptedScanner::resolution;
  return Enter(__func__);
}

SgStatus GetImage(SgObject*, std::uint8_t* pPixels) {
  using Event = ScriptedScanner::Event;
  if (const SgStatus answer = Enter(__func__)) return answer;
  const Event event = scanner.AwaitFinger(5);
  if (event == Event::Unplugged) return deviceNotFound;
  if (event != Event::Finger) return sgNoFinger;
  std::memcpy(pPixels, ScriptedScanner::Print().data(), ScriptedScanner::Print().size());
  return 0;
}

SgStatus GetImageQuality(SgObject*, std::uint32_t, std::uint32_t, const std::uint8_t*,
                         std::uint32_t* pQuality) {
  *pQuality = 41;
  return Enter(__func__);
}

SgStatus OpenDevice(SgObject*, std::uint32_t) { return Enter(__func__); }
SgStatus CloseDevice(SgObject*) { return Enter(__func__); }

constexpr SgMethods methods{.Init = Init,
                            .EnumerateDevice = EnumerateDevice,
                            .OpenDevice = OpenDevice,
                            .CloseDevice = CloseDevice,
                            .GetDeviceInfo = GetDeviceInfo,
                            .GetImage = GetImage,
                            .GetImageQuality = GetImageQuality};

}  // namespace

SgStatus CreateSGFPMObject(SgObject** ppObject) {
  *ppObject = new SgObject{&methods};
  return Enter(__func__);
}

SgStatus DestroySGFPMObject(SgObject* pObject) {
  delete pObject;
  return Enter(__func__);
}
