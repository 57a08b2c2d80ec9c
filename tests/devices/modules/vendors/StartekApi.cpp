#include "devices/modules/vendors/StartekApi.h"

#include <string_view>

#include "tests/devices/modules/ScriptedScanner.h"

static ScriptedScanner& scanner = *TheScriptedScanner();

StartekHandle FP_ConnectCaptureDriver(std::int32_t) {
  constexpr bool isOurs = std::string_view(VENDOR_LIBRARY) == "fc320Uapi";
  if (!isOurs || !scanner.IsPlugged()) return 0;
  scanner.Open();
  const int answer = scanner.Enter(__func__);
  return answer ? answer : 7;
}
void FP_DisconnectCaptureDriver(StartekHandle) { scanner.Enter(__func__); }

void FP_GetImageDimension(StartekHandle, std::int32_t* pWidth, std::int32_t* pHeight) {
  *pWidth = ScriptedScanner::width;
  *pHeight = ScriptedScanner::height;
}

std::int32_t FP_CheckBlank(StartekHandle) { return scanner.Enter(__func__); }

std::int32_t FP_Capture(StartekHandle, StartekHandle) {
  constexpr std::int32_t isTooSoft = 0x40;
  if (const int answer = scanner.Enter(__func__)) return answer;
  return !scanner.IsConnected() ? startekNoDriver : scanner.HasFinger() ? 0 : isTooSoft;
}

const std::uint8_t* FP_GetImageData(StartekHandle, StartekHandle) {
  return scanner.Enter(__func__) ? nullptr : ScriptedScanner::Print().data();
}
void FP_FreeImageData(StartekHandle, StartekHandle, const std::uint8_t*) { scanner.Enter(__func__); }

StartekHandle FP_CreateCaptureHandle(StartekHandle) { return scanner.Enter(__func__) ? 0 : 8; }
StartekHandle FP_CreateImageHandle(StartekHandle, std::int32_t, std::int32_t) {
  return scanner.Enter(__func__) ? 0 : 9;
}
std::int32_t FP_DestroyCaptureHandle(StartekHandle, StartekHandle) { return scanner.Enter(__func__); }
std::int32_t FP_DestroyImageHandle(StartekHandle, StartekHandle) { return scanner.Enter(__func__); }
