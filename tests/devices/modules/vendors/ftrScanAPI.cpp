#include <cstring>

#include "devices/modules/vendors/FtrScanApi.h"
#include "tests/devices/modules/ScriptedScanner.h"

namespace {

constexpr int interface = 5;
ScriptedScanner& scanner = *TheScriptedScanner();
thread_local std::uint32_t lastError;

FtrBool Answer(const char* function) {
  lastError = std::uint32_t(scanner.Enter(function));
  return lastError == 0;
}

FtrBool GiveFrame(const char* function, std::uint8_t* pPixels) {
  if (!Answer(function)) return false;
  if (!scanner.IsConnected() || !scanner.HasFinger()) {  // it doesn't tell the two apart
    lastError = ftrEmptyFrame;
    return false;
  }
  std::memcpy(pPixels, ScriptedScanner::Print().data(), ScriptedScanner::Print().size());
  return true;
}

}  // namespace

std::uint32_t ftrScanGetLastError() { return lastError; }

FtrBool ftrScanGetInterfaces(FtrInterfaces* pInterfaces) {
  for (std::int32_t& status : pInterfaces->status) status = 1;
  pInterfaces->status[interface] = !scanner.IsPlugged();
  return Answer(__func__);
}

FtrHandle ftrScanOpenDeviceOnInterface(std::int32_t index) {
  scanner.Open();
  return Answer(__func__) && index == interface ? &scanner : nullptr;
}
void ftrScanCloseDevice(FtrHandle) { scanner.Enter(__func__); }

FtrBool ftrScanGetDeviceInfo(FtrHandle, FtrDeviceInfo* pInfo) {
  pInfo->model = 8;
  pInfo->resolution = ScriptedScanner::resolution;
  return Answer(__func__);
}

FtrBool ftrScanIsScannerFeaturePresent(FtrHandle, FtrFeature feature, FtrBool* pIsPresent) {
  *pIsPresent = feature == ftrHasDiodes || (feature == ftrRolls && scanner.Enter("ftrRolls") == 0);
  return Answer(__func__);
}

FtrBool ftrScanGetSerialNumber(FtrHandle, char* serialNumber) {
  std::strcpy(serialNumber, "F-77");
  return Answer(__func__);
}

FtrBool ftrScanGetImageSize(FtrHandle, FtrImageSize* pSize) {
  *pSize = {ScriptedScanner::width, ScriptedScanner::height,
            ScriptedScanner::width * ScriptedScanner::height};
  return Answer(__func__);
}

FtrBool ftrScanGetDiodesStatus(FtrHandle, FtrBool* pIsGreenOn, FtrBool* pIsRedOn) {
  *pIsGreenOn = *pIsRedOn = false;
  return Answer(__func__);
}

FtrBool ftrScanGetFrame(FtrHandle, std::uint8_t* pPixels, void*) { return GiveFrame(__func__, pPixels); }
FtrBool ftrScanRollGetImage(FtrHandle, std::uint8_t* pPixels, std::int32_t) {
  return GiveFrame(__func__, pPixels);
}
FtrBool ftrScanRollStart(FtrHandle) { return Answer(__func__); }
FtrBool ftrScanRollAbort(FtrHandle) { return Answer(__func__); }
FtrBool ftrScanGetOptions(FtrHandle, std::uint32_t*) { return Answer(__func__); }
FtrBool ftrScanSetOptions(FtrHandle, std::uint32_t, std::uint32_t) { return Answer(__func__); }
FtrBool ftrScanControlPin3(FtrHandle, std::uint32_t, std::uint32_t) { return Answer(__func__); }
FtrBool ftrScanSetDiodesStatus(FtrHandle, std::uint8_t, std::uint8_t) { return Answer(__func__); }
FtrBool ftrScanSetProperty(FtrHandle, std::int32_t, std::int32_t) { return Answer(__func__); }
