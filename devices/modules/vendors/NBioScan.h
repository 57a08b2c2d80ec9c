// The functions of Nitgen's NBioScan that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using NBioScanStatus = std::uint32_t;  // 0: success
using NBioScanHandle = std::uint32_t;

enum : NBioScanStatus { nbioScanTimeout = 268, nbioScanFingerOnSensor = 271, nbioScanFingerSlid = 273 };

struct NBioScanEntry {
  std::uint16_t id, instance;
  char name[64], description[388];
  std::uint32_t canRoll;
  std::uint32_t reserved[3];
};
static_assert(sizeof(NBioScanEntry) == 472);
struct NBioScanDeviceInfo {
  std::uint32_t reserved;
  std::uint32_t plainWidth, plainHeight, rolledWidth, rolledHeight;
  std::uint32_t reserved2[59];
};
struct NBioScanImage {
  std::uint32_t width, height, reserved;
  const std::uint8_t* pixels;  // 8-bit grey
  std::uint32_t reserved2[2];
};
struct NBioScanPreview {
  const std::uint8_t* pixels;  // of the size that the image will have
};
enum NBioScanMode : std::uint32_t { nbioScanRolled = 0, nbioScanPlain = 1, nbioScanTwoFingers = 2 };
struct NBioScanOptions {
  std::uint32_t reserved;
  std::int32_t timeout;  // milliseconds; -1: none
  std::int32_t reserved2[2];
  NBioScanMode mode;
  std::uint32_t (*preview)(const NBioScanPreview* pPreview, void* pParam);  // 1: stop
  void* pParam;
};

NBioScanStatus NBioScan_Init(NBioScanHandle* pLibrary);
NBioScanStatus NBioScan_Terminate(NBioScanHandle library);
NBioScanStatus NBioScan_EnumerateDevice(NBioScanHandle library, std::uint32_t* pCount,
                                        const std::uint16_t** ppIds, const NBioScanEntry** ppEntries);
NBioScanStatus NBioScan_OpenDevice(NBioScanHandle library, std::uint16_t id);
NBioScanStatus NBioScan_CloseDevice(NBioScanHandle library, std::uint16_t id);
NBioScanStatus NBioScan_GetDeviceInfo(NBioScanHandle library, std::uint16_t id, std::uint8_t level,
                                      NBioScanDeviceInfo* pInfo);
NBioScanStatus NBioScan_Capture(NBioScanHandle library, NBioScanImage* pImage,
                                const NBioScanOptions* pOptions);
NBioScanStatus NBioScan_NoComposeRollCapture(NBioScanHandle library, NBioScanImage* pImage,
                                             const NBioScanOptions* pOptions);
NBioScanStatus NBioScan_FreeImage(NBioScanHandle library, NBioScanImage* pImage);
NBioScanStatus NBioScan_CheckFinger(NBioScanHandle library, std::int32_t* pIsThere);

}  // extern "C"

// clang-format off
#define K_NBIO_SCAN(required, optional)                                                    \
  required(NBioScan_Init) required(NBioScan_Terminate) required(NBioScan_EnumerateDevice)  \
  required(NBioScan_OpenDevice) required(NBioScan_CloseDevice)                             \
  required(NBioScan_GetDeviceInfo) required(NBioScan_Capture)                              \
  required(NBioScan_NoComposeRollCapture) required(NBioScan_FreeImage)                     \
  required(NBioScan_CheckFinger)
// clang-format on
