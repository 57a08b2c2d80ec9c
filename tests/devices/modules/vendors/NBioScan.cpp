#include "devices/modules/vendors/NBioScan.h"

#include <string>

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : NBioScanStatus { deviceDisconnected = 269 };

ScriptedScanner& scanner = *TheScriptedScanner();

NBioScanStatus Enter(const char* function) { return NBioScanStatus(scanner.Enter(function)); }

}  // namespace

NBioScanStatus NBioScan_Init(NBioScanHandle* pLibrary) {
  *pLibrary = 1;
  return Enter(__func__);
}

NBioScanStatus NBioScan_EnumerateDevice(NBioScanHandle, std::uint32_t* pCount, const std::uint16_t** ppIds,
                                        const NBioScanEntry** ppEntries) {
  static constexpr std::uint16_t ids[] = {1, 2};
  static constexpr NBioScanEntry entries[] = {{1, 0, "DFDU-500P", "Test reader", true, {}},
                                              {2, 0, "DFDU-500P", "Test reader", true, {}}};
  *pCount = std::uint32_t(scanner.Count());
  *ppIds = ids;
  *ppEntries = entries;
  return Enter(__func__);
}

NBioScanStatus NBioScan_GetDeviceInfo(NBioScanHandle, std::uint16_t, std::uint8_t,
                                      NBioScanDeviceInfo* pInfo) {
  pInfo->plainWidth = ScriptedScanner::width;
  pInfo->plainHeight = ScriptedScanner::height;
  pInfo->rolledWidth = pInfo->rolledHeight = 800;
  return Enter(__func__);
}

// Shows one frame, and waits a little in place of the time that it was given.
NBioScanStatus NBioScan_Capture(NBioScanHandle, NBioScanImage* pImage, const NBioScanOptions* pOptions) {
  using Event = ScriptedScanner::Event;
  static const std::vector<std::uint8_t> empty(ScriptedScanner::Print().size(), 255);
  scanner.Enter(("mode " + std::to_string(pOptions->mode)).c_str());
  if (const NBioScanStatus answer = Enter(__func__)) return answer;
  const Event event = scanner.AwaitFinger(5);
  if (event == Event::Unplugged) return deviceDisconnected;
  const NBioScanPreview preview{(event == Event::Finger ? ScriptedScanner::Print() : empty).data()};
  if (pOptions->mode != nbioScanRolled && pOptions->preview(&preview, pOptions->pParam)) return 0;
  if (event == Event::TimedOut) return nbioScanTimeout;
  pImage->width = ScriptedScanner::width;
  pImage->height = ScriptedScanner::height;
  pImage->pixels = ScriptedScanner::Print().data();
  return 0;
}

NBioScanStatus NBioScan_Terminate(NBioScanHandle) { return Enter(__func__); }
NBioScanStatus NBioScan_OpenDevice(NBioScanHandle, std::uint16_t) {
  scanner.Open();
  return Enter(__func__);
}
NBioScanStatus NBioScan_CloseDevice(NBioScanHandle, std::uint16_t) { return Enter(__func__); }
NBioScanStatus NBioScan_FreeImage(NBioScanHandle, NBioScanImage*) { return Enter(__func__); }
NBioScanStatus NBioScan_CheckFinger(NBioScanHandle, std::int32_t*) { return 0; }
NBioScanStatus NBioScan_NoComposeRollCapture(NBioScanHandle, NBioScanImage*, const NBioScanOptions*) {
  return 0;
}
