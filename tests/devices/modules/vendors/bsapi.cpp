#include "devices/modules/vendors/Bsapi.h"

#include <cstdlib>
#include <cstring>

#include "tests/devices/modules/ScriptedScanner.h"

namespace {

enum : ABSStatus { noSuchDevice = -5008 };

ScriptedScanner& scanner = *TheScriptedScanner();

template <class T>
T* Allocate(std::size_t extraSize = 0) {
  return static_cast<T*>(std::calloc(1, sizeof(T) + extraSize));
}

// What the library asks from time to time while it waits for a finger.
ABSStatus Await(const ABSOperation& operation, int milliseconds) {
  using Event = ScriptedScanner::Event;
  constexpr int step = 5;
  for (int waited = 0; waited < milliseconds; waited += step) {
    const Event event = scanner.AwaitFinger(step);
    operation.callback(&operation, 0, nullptr);
    if (event == Event::Finger) return 0;
    if (event == Event::Canceled) return ABSCanceled;
    if (event == Event::Unplugged) return noSuchDevice;
  }
  return ABSTimeout;
}

}  // namespace

ABSStatus ABSInitialize() { return scanner.Enter(__func__); }
ABSStatus ABSTerminate() { return scanner.Enter(__func__); }
ABSStatus ABSClose(ABSConnection) { return scanner.Enter(__func__); }
ABSStatus ABSCheckLatent(ABSConnection) { return scanner.Enter(__func__); }
void ABSFree(void* pResult) { std::free(pResult); }

ABSStatus ABSOpen(const char*, ABSConnection* pConnection) {
  *pConnection = 7;
  scanner.Open();
  return scanner.Enter(__func__);
}

ABSStatus ABSEnumerateDevices(const char*, ABSDeviceList** ppList) {
  *ppList = Allocate<ABSDeviceList>();
  (*ppList)->count = scanner.IsPlugged();
  std::strcpy((*ppList)->entries[0].connectionString, "usb:1");
  return scanner.Enter(__func__);
}

ABSStatus ABSGetDeviceProperty(ABSConnection, std::uint32_t property, std::uint8_t** ppData) {
  *ppData = Allocate<std::uint8_t>(8);
  (*ppData)[4] = property == ABSSensorTypeProperty ? 32 : 0;
  return scanner.Enter(__func__);
}

ABSStatus ABSListImageFormats(ABSConnection, std::uint32_t* pCount, ABSImageFormat** ppFormats,
                              std::uint32_t) {
  *pCount = 1;
  *ppFormats = Allocate<ABSImageFormat>();
  (*ppFormats)->horzResolution = (*ppFormats)->vertResolution = ScriptedScanner::resolution;
  return scanner.Enter(__func__);
}

ABSStatus ABSDetectFinger(ABSConnection, const ABSOperation* pOperation, void*, std::uint32_t) {
  if (const ABSStatus answer = scanner.Enter(__func__)) return answer;
  return Await(*pOperation, 5);  // in place of the second that was asked for
}

ABSStatus ABSRawGrabImage(ABSConnection, const ABSOperation* pOperation, void*, std::uint32_t,
                          const ABSImageFormat*, ABSImage** ppImage, ABSGrabInfo** ppInfo, void*,
                          std::uint32_t) {
  if (const ABSStatus answer = scanner.Enter(__func__)) return answer;
  if (const ABSStatus answer = Await(*pOperation, pOperation->timeout)) return answer;
  const auto& print = ScriptedScanner::Print();
  *ppImage = Allocate<ABSImage>(print.size());
  (*ppImage)->width = ScriptedScanner::width;
  (*ppImage)->height = ScriptedScanner::height;
  (*ppImage)->horzResolution = (*ppImage)->vertResolution = ScriptedScanner::resolution;
  std::memcpy((*ppImage)->pixels, print.data(), print.size());
  *ppInfo = Allocate<ABSGrabInfo>();
  return 0;
}

ABSStatus ABSCancelOperation(ABSConnection, std::uint32_t) {
  const ABSStatus answer = scanner.Enter(__func__);
  scanner.Cancel();
  return answer;
}

ABSStatus ABSGetLastErrorInfo(ABSStatus* pCode, const char** pMessage) {
  *pCode = 0;
  *pMessage = "";
  return 0;
}
