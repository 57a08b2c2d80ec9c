#include <cstring>
#include <string>

#include "devices/modules/vendors/SgFpLib.h"
#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : SgStatus { deviceNotFound = 55 };
constexpr std::uint32_t ourModel = 4;

ScriptedScanner& scanner = *TheScriptedScanner();

SgStatus Enter(const char* function) { return SgStatus(scanner.Enter(function)); }

std::uint32_t openId;

std::string SerialOf(
    std::uint32_t id) {  // when the first goes, the second takes its place, and a third comes
  return "S-" + std::to_string(id + (scanner.Enter("the first has gone") ? 2 : 1));
}

SgStatus Init(SgObject*, std::uint32_t family) {
  const SgStatus answer = Enter(("Init " + std::to_string(family)).c_str());
  return family == ourModel ? answer : SgStatus(sgNoDriver);
}

SgStatus EnumerateDevice(SgObject*, std::uint32_t* pCount, const SgDeviceEntry** ppEntries) {
  static SgDeviceEntry entries[] = {{ourModel, 0, 0, "", 0}, {ourModel, 1, 0, "", 0}};
  for (SgDeviceEntry& entry : entries) std::strcpy(entry.serialNumber, SerialOf(entry.id).c_str());
  *pCount = std::uint32_t(scanner.Count());
  *ppEntries = entries;
  return Enter(__func__);
}

SgStatus GetDeviceInfo(SgObject*, SgDeviceInfo* pInfo) {
  std::strcpy(pInfo->serialNumber, SerialOf(openId).c_str());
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

SgStatus OpenDevice(SgObject*, std::uint32_t id) {
  scanner.Open();
  openId = id;
  return Enter(__func__);
}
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
