#include "devices/modules/vendors/NBioBsp.h"

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : NBioStatus { deviceWasLost = 267 };
enum : NBioHandle { library = 1, print, audit };

ScriptedScanner& scanner = *TheScriptedScanner();

// Waits a little in place of the time that it was given.
NBioStatus Capture(const char* function, NBioHandle* pTemplate, NBioHandle* pAudit,
                   const NBioWindowOption& option) {
  using Event = ScriptedScanner::Event;
  if (const NBioStatus answer = NBioStatus(scanner.Enter(function))) return answer;
  const Event event = scanner.AwaitFinger(5);
  if (event == Event::Unplugged) return deviceWasLost;
  if (option.mayGoOn(nullptr, option.pMayGoOnParam) == nbioStop) return nbioCanceled;
  if (event == Event::TimedOut) return nbioTimeout;
  scanner.Enter("gives handles");
  *pTemplate = print;
  *pAudit = audit;
  return option.finished(nullptr, option.pFinishedParam);
}

}  // namespace

NBioStatus NBioAPI_Init(NBioHandle* pLibrary) {
  *pLibrary = library;
  return NBioStatus(scanner.Enter(__func__));
}

NBioStatus NBioAPI_EnumerateDeviceEx(NBioHandle, std::uint32_t* pCount, const NBioDeviceId** ppIds,
                                     const NBioDeviceEntry** ppEntries) {
  static constexpr NBioDeviceId ids[] = {0x201, 0x202};
  static constexpr NBioDeviceEntry entries[] = {{2, 1, "FDU05", "Test reader"},
                                                {2, 2, "FDU05", "Test reader"}};
  *pCount = std::uint32_t(scanner.Count());
  *ppIds = ids;
  *ppEntries = entries;
  return NBioStatus(scanner.Enter(__func__));
}

NBioStatus NBioAPI_GetDeviceInfo(NBioHandle, NBioDeviceId, std::uint8_t, NBioDeviceInfo* pInfo) {
  pInfo->width = ScriptedScanner::width;
  pInfo->height = ScriptedScanner::height;
  return NBioStatus(scanner.Enter(__func__));
}

NBioStatus NBioAPI_Capture(NBioHandle, std::uint8_t, NBioHandle* pTemplate, std::int32_t, NBioHandle* pAudit,
                           const NBioWindowOption* pOption) {
  return Capture(__func__, pTemplate, pAudit, *pOption);
}
NBioStatus NBioAPI_RollCapture(NBioHandle, std::uint8_t, std::int32_t, NBioHandle* pTemplate,
                               NBioHandle* pAudit, const NBioWindowOption* pOption) {
  return Capture(__func__, pTemplate, pAudit, *pOption);
}

NBioStatus NBioAPI_NBioBSPToImage(NBioHandle, const NBioInput* pAudit, NBioExport* pExport) {
  static const NBioImageData data{0, ScriptedScanner::Print().data()};
  static const NBioImageRecord record{{}, &data};
  if (*pAudit->pHandle != audit) return 1;
  pExport->width = ScriptedScanner::width;
  pExport->height = ScriptedScanner::height;
  pExport->pRecord = &record;
  return NBioStatus(scanner.Enter(__func__));
}

NBioStatus NBioAPI_Terminate(NBioHandle) { return NBioStatus(scanner.Enter(__func__)); }
NBioStatus NBioAPI_OpenDevice(NBioHandle, NBioDeviceId) {
  scanner.Open();
  return NBioStatus(scanner.Enter(__func__));
}
NBioStatus NBioAPI_CloseDevice(NBioHandle, NBioDeviceId) { return NBioStatus(scanner.Enter(__func__)); }
NBioStatus NBioAPI_SetDeviceInfo(NBioHandle, NBioDeviceId, std::uint8_t, const NBioDeviceInfo*) { return 0; }
NBioStatus NBioAPI_CheckFinger(NBioHandle, std::int32_t*) { return 0; }
NBioStatus NBioAPI_FreeFIRHandle(NBioHandle, NBioHandle) { return NBioStatus(scanner.Enter(__func__)); }
NBioStatus NBioAPI_FreeExportAuditData(NBioHandle, NBioExport*) {
  return NBioStatus(scanner.Enter(__func__));
}
