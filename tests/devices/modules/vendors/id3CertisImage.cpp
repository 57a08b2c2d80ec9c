#include "devices/modules/vendors/Id3CertisImage.h"

#include <cstring>
#include <thread>

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : Id3CerStatus { sensorIsDisconnected = 0xF006, fingerIsBad = 0x1041 };

ScriptedScanner& scanner = *TheScriptedScanner();
Id3CerStatusProc tell;
void* pTellParam;

bool IsAborted() {  // as the caller says on the library's thread
  std::int32_t aborts = 0;
  std::thread([&] {
    tell(pTellParam, &aborts, fingerIsBad, ScriptedScanner::height, ScriptedScanner::width);
  }).join();
  return aborts != 0;
}

}  // namespace

Id3CerStatus ID3CER_EnumDeviceNames(char* names, std::int32_t*, std::int32_t* pCount) {
  if (!scanner.IsPlugged()) return id3CerNoDevice;
  std::strcpy(names, "certis-1");
  *pCount = 1;
  return scanner.Enter(__func__);
}

Id3CerHandle ID3CER_OpenFromName(const char*) {
  scanner.Open();
  return scanner.Enter(__func__) ? -1 : 0;
}

Id3CerStatus ID3CER_GetDeviceType(Id3CerHandle, std::int32_t* pType) {
  *pType = 1;
  return scanner.Enter(__func__);
}

Id3CerStatus ID3CER_GetDeviceVersion(Id3CerHandle, std::int32_t* pVersion) {
  *pVersion = 3;
  return scanner.Enter(__func__);
}

Id3CerStatus ID3CER_SetStatusCallback(Id3CerHandle, Id3CerStatusProc proc, void* pParam) {
  tell = proc;
  pTellParam = pParam;
  return scanner.Enter(__func__);
}

Id3CerStatus ID3CER_GetFingerprintImage(Id3CerHandle, Id3CerImage* pImage) {
  using Event = ScriptedScanner::Event;
  const auto& print = ScriptedScanner::Print();
  if (const Id3CerStatus answer = scanner.Enter(__func__)) return answer;
  for (;;) {
    if (IsAborted()) return id3CerAborted;
    const Event event = scanner.AwaitFinger(5);
    if (event == Event::Canceled) return id3CerAborted;
    if (event == Event::Unplugged) return sensorIsDisconnected;
    if (event == Event::Finger) break;
  }
  pImage->rows = ScriptedScanner::height;
  pImage->columns = ScriptedScanner::width;
  std::memcpy(pImage->pixels, print.data(), print.size());
  return 0;
}

Id3CerStatus ID3CER_CancelAcquisition(Id3CerHandle) {
  scanner.Cancel();
  return scanner.Enter(__func__);
}

Id3CerStatus ID3CER_Close(Id3CerHandle) { return scanner.Enter(__func__); }
