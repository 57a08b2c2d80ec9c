// The functions of Upek's BSAPI that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using ABSStatus = std::int32_t;  // 0: success
using ABSConnection = std::uint32_t;

enum : ABSStatus { ABSTimeout = -5009, ABSCanceled = -5012, ABSOperationNotFound = -5013 };
enum : std::uint32_t { ABSSensorTypeProperty = 4, ABSSerialNumberProperty = 12 };

struct ABSDeviceEntry {
  char connectionString[516];
};
struct ABSDeviceList {
  std::uint32_t count;
  ABSDeviceEntry entries[1];
};
struct ABSImageFormat {
  std::uint16_t reserved[2];
  std::uint16_t horzResolution, vertResolution;
  std::uint16_t reserved2;
};
struct ABSOperation {
  std::uint32_t id;
  void* context;
  void (*callback)(const ABSOperation* pOperation, std::uint32_t message, const void* pData);
  std::int32_t timeout;  // milliseconds
  std::uint32_t flags;
};
struct ABSImage {
  std::uint32_t width, height, reserved;
  std::uint32_t horzResolution, vertResolution;  // pixels per inch
  std::uint8_t pixels[1];                        // 8-bit grey
};
struct ABSGrabInfo {
  std::uint32_t reserved[2];
  std::uint32_t quality;
};

ABSStatus ABSInitialize();
ABSStatus ABSTerminate();
ABSStatus ABSOpen(const char* connectionString, ABSConnection* pConnection);
ABSStatus ABSClose(ABSConnection connection);
ABSStatus ABSEnumerateDevices(const char* bus, ABSDeviceList** ppList);
ABSStatus ABSGetDeviceProperty(ABSConnection connection, std::uint32_t property, std::uint8_t** ppData);
void ABSFree(void* pResult);
ABSStatus ABSCheckLatent(ABSConnection connection);
ABSStatus ABSListImageFormats(ABSConnection connection, std::uint32_t* pCount, ABSImageFormat** ppFormats,
                              std::uint32_t flags);
ABSStatus ABSDetectFinger(ABSConnection connection, const ABSOperation* pOperation, void* reserved,
                          std::uint32_t flags);
ABSStatus ABSRawGrabImage(ABSConnection connection, const ABSOperation* pOperation, void* reserved,
                          std::uint32_t flags, const ABSImageFormat* pFormat, ABSImage** ppImage,
                          ABSGrabInfo** ppInfo, void* reserved2, std::uint32_t flags2);
ABSStatus ABSCancelOperation(ABSConnection connection, std::uint32_t operationId);
ABSStatus ABSGetLastErrorInfo(ABSStatus* pCode, const char** pMessage);

}  // extern "C"

// clang-format off
#define K_BSAPI(required, optional)                                                     \
  required(ABSInitialize) required(ABSTerminate) required(ABSOpen) required(ABSClose)   \
  required(ABSEnumerateDevices) required(ABSGetDeviceProperty) required(ABSFree)        \
  required(ABSCheckLatent) required(ABSListImageFormats) required(ABSDetectFinger)      \
  required(ABSRawGrabImage) required(ABSCancelOperation) required(ABSGetLastErrorInfo)
// clang-format on
