#include "devices/modules/vendors/TouchLab.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <utility>

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : std::int32_t { noFinger = 15, tooFarSouth = 4 };

ScriptedScanner& scanner = *TheScriptedScanner();
std::thread library;
std::atomic<bool> isScanning;
thread_local std::int32_t lastError;
TlPreviewProc preview;
TlImageProc takeImage;
void* pParam;
std::function<void()> tellLate;  // what the last scan found, once the next one has begun

bool Enter(const char* function) {
  lastError = scanner.Enter(function);
  return lastError == 0;
}

void Scan(TlPreviewProc show, TlImageProc take, void* p) {
  static std::vector<std::uint8_t> print = ScriptedScanner::Print(), empty(print.size(), 255);
  if (const auto tell = std::exchange(tellLate, nullptr)) {
    tell();
    scanner.Enter("told late");
    return;
  }
  while (isScanning) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    if (!scanner.IsConnected()) continue;  // it doesn't tell
    if (!scanner.HasFinger()) {
      show(p, empty.data(), noFinger);
      continue;
    }
    if (scanner.Enter("evaluation") == 0) return take(p, print.data(), tooFarSouth, nullptr);
    tellLate = [=] {
      show(p, print.data(), tooFarSouth);
      take(p, print.data(), tooFarSouth, nullptr);
    };
    return;
  }
}

void End() {
  isScanning = false;
  if (library.joinable()) library.join();
}

}  // namespace

bool TL_Finalize() { return End(), Enter(__func__); }

bool TL_GetScannerList(TlScannerList** ppList) {
  static constexpr const char* names[] = {nullptr, "J-1"};
  *ppList = new TlScannerList{scanner.IsPlugged() ? 2u : 1u, names};
  return Enter(__func__);
}
bool TL_FreeScannerList(TlScannerList* pList) {
  delete pList;
  return Enter(__func__);
}

bool TL_OpenScanner(TlScanner* pScanner, const char*) {
  *pScanner = &scanner;
  scanner.Open();
  return Enter(__func__);
}

bool TL_GetScannerType(const char*, std::int32_t* pType) {
  *pType = 170;
  return Enter(__func__);
}

bool TL_GetLastError(std::uint32_t* pKind, char* message, std::int32_t* pCode) {
  *pKind = 1;
  *pCode = lastError;
  std::strcpy(message, "scripted");
  return true;
}

bool TL_Evaluation_WasAttackDetected(TlEvaluation, std::uint8_t* pWasDetected) {
  *pWasDetected = !Enter(__func__);
  return true;
}

bool TL_Scanner_IsValid(TlScanner, std::uint8_t* pIsValid) {
  *pIsValid = scanner.IsConnected();
  return true;
}

bool TL_Scanner_RegisterCallbackPreviewImage(TlScanner, TlPreviewProc proc, void* p) {
  preview = proc;
  pParam = p;
  return Enter(__func__);
}
bool TL_Scanner_RegisterCallbackScanImageAvailable(TlScanner, TlImageProc proc, void*) {
  takeImage = proc;
  return Enter(__func__);
}

bool TL_Scanner_StartAutoScan(TlScanner, std::int32_t mode, std::uint32_t fingers, std::int32_t) {
  scanner.Enter(("mode " + std::to_string(mode) + " for " + std::to_string(fingers)).c_str());
  if (!Enter(__func__)) return false;
  End();
  isScanning = true;
  library = std::thread(Scan, preview, takeImage, pParam);
  return true;
}

bool TL_Scanner_AbortPreview(TlScanner) {
  isScanning = false;
  return Enter(__func__);
}

bool TL_Scanner_GetCapabilities(TlScanner, TlCapabilities* pCapabilities) {
  pCapabilities->rolls = true;
  return Enter(__func__);
}

bool TL_GrayscaleImage_GetWidth(TlImage, std::uint32_t* pWidth) {
  *pWidth = ScriptedScanner::width;
  return true;
}
bool TL_GrayscaleImage_GetHeight(TlImage, std::uint32_t* pHeight) {
  *pHeight = ScriptedScanner::height;
  return true;
}
bool TL_GrayscaleImage_GetData(TlImage image, const std::uint8_t** ppPixels) {
  *ppPixels = static_cast<const std::uint8_t*>(image);
  return true;
}

bool TL_Initialize() { return Enter(__func__); }
bool TL_CloseScanner(TlScanner) { return Enter(__func__); }
bool TL_GrayscaleImage_Release(TlImage) { return Enter(__func__); }
bool TL_RegisterCallbackScannerListChanged(void (*)(void*), void*) { return true; }
bool TL_GetScannerTypeInformation(std::int32_t, void*) { return true; }
bool TL_Scanner_StartScan(TlScanner) { return true; }
