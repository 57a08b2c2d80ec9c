#include "devices/modules/vendors/FpEngine.h"

#include <algorithm>

#include "tests/devices/modules/ScriptedScanner.h"

static ScriptedScanner& scanner = *TheScriptedScanner();

static std::int32_t Answer(const char* function) {
  const std::int32_t answer = scanner.Enter(function);
  return answer ? answer : std::int32_t(fpEngineDone);
}

std::int32_t OpenDevice(std::int32_t, std::int32_t, std::int32_t) {
  scanner.Open();
  return scanner.IsPlugged() ? Answer(__func__) : 0;
}
std::int32_t LinkDevice() { return Answer(__func__); }
std::int32_t CloseDevice() { return Answer(__func__); }
void SetTimeOut(double seconds) { scanner.Enter(("SetTimeOut " + std::to_string(int(seconds))).c_str()); }
void CaptureImage() { scanner.Enter(__func__); }

std::int32_t GetWorkMsg() {
  using Event = ScriptedScanner::Event;
  if (const std::int32_t answer = scanner.Enter(__func__)) return answer;
  const Event event = scanner.AwaitFinger(5);
  return event == Event::Finger ? fpEngineHasImage : event == Event::Unplugged ? fpEngineFailed : 0;
}

std::int32_t GetFingerImage(std::uint8_t* pPixels, std::int32_t* pSize) {
  const auto print = ScriptedScanner::PrintOf(256, 288);
  std::ranges::copy(print, pPixels);
  *pSize = std::int32_t(print.size());
  return Answer(__func__);
}

std::int32_t GetImage() { return Answer(__func__); }
std::int32_t GenFpChar() { return Answer(__func__); }
