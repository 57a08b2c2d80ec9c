#include "devices/modules/vendors/UfScanner.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

ScriptedScanner& scanner = *TheScriptedScanner();
int another;  // that has taken its place, and captures
std::thread library;
std::atomic<bool> isCapturing;

void GiveFrames(UfsFrameProc proc, void* pParam) {
  static const std::vector<std::uint8_t> empty(ScriptedScanner::Print().size(), 255);
  while (isCapturing && scanner.IsConnected()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const bool isFingerOn = scanner.HasFinger();
    const auto& pixels = isFingerOn ? ScriptedScanner::Print() : empty;
    proc(&scanner, isFingerOn, pixels.data(), ScriptedScanner::width, ScriptedScanner::height,
         ScriptedScanner::resolution, pParam);
  }
}

}  // namespace

UfsStatus UFS_GetErrorString(UfsStatus, char* text) {
  std::strcpy(text, "scripted");
  return 0;
}

UfsStatus UFS_GetScannerNumber(std::int32_t* pNumber) {
  *pNumber = scanner.IsPlugged();
  return scanner.Enter(__func__);
}

UfsStatus UFS_GetScannerHandle(std::int32_t, UfsHandle* pHandle) {
  *pHandle = scanner.Enter("it is another") ? static_cast<UfsHandle>(&another) : &scanner;
  const UfsStatus answer = scanner.Enter(__func__);
  return scanner.IsPlugged() ? answer : -211;
}

UfsStatus UFS_GetScannerID(UfsHandle, char* text) {
  std::strcpy(text, "BioMini");
  return scanner.Enter(__func__);
}

UfsStatus UFS_GetScannerType(UfsHandle, std::int32_t* pType) {
  *pType = 1008;
  return scanner.Enter(__func__);
}

UfsStatus UFS_GetParameter(UfsHandle handle, UfsParameter, void* pValue) {
  std::strcpy(static_cast<char*>(pValue), handle == &another ? "B-13" : "B-12");
  return scanner.Enter(__func__);
}

UfsStatus UFS_IsSensorOn(UfsHandle handle, std::int32_t* pIsOn) {
  *pIsOn = handle == &another || scanner.IsConnected();
  return scanner.Enter(__func__);
}

UfsStatus UFS_StartCapturing(UfsHandle, UfsFrameProc proc, void* pParam) {
  if (library.joinable()) library.join();
  scanner.Open();
  isCapturing = true;
  library = std::thread(GiveFrames, proc, pParam);
  return scanner.Enter(__func__);
}

UfsStatus UFS_IsCapturing(UfsHandle handle, std::int32_t* pIsCapturing) {
  *pIsCapturing = handle == &another || isCapturing;
  return scanner.Enter(__func__);
}

UfsStatus UFS_AbortCapturing(UfsHandle) {
  isCapturing = false;
  return scanner.Enter(__func__);
}

UfsStatus UFS_Uninit() {
  isCapturing = false;
  if (library.joinable()) library.join();
  return scanner.Enter(__func__);
}

UfsStatus UFS_Init() { return scanner.Enter(__func__); }
UfsStatus UFS_Update() { return scanner.Enter(__func__); }
UfsStatus UFS_SetParameter(UfsHandle, UfsParameter, const void*) { return scanner.Enter(__func__); }
UfsStatus UFS_IsFingerOn(UfsHandle, std::int32_t*) { return scanner.Enter(__func__); }
UfsStatus UFS_GetCaptureImageBufferInfo(UfsHandle, std::int32_t*, std::int32_t*, std::int32_t*) {
  return scanner.Enter(__func__);
}
UfsStatus UFS_GetCaptureImageBuffer(UfsHandle, std::uint8_t*) { return scanner.Enter(__func__); }
UfsStatus UFS_ClearCaptureImageBuffer(UfsHandle) { return scanner.Enter(__func__); }
