// The functions of Nitgen's NBioBSP that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using NBioStatus = std::uint32_t;  // 0: success
using NBioHandle = std::uint32_t;
using NBioDeviceId = std::uint16_t;

enum : NBioStatus { nbioSensorIsDirty = 266, nbioCanceled = 513, nbioTimeout = 515, nbioFakeFinger = 516 };

struct NBioDeviceEntry {
  std::uint16_t nameId, instance;
  char name[64], description[432];
};
static_assert(sizeof(NBioDeviceEntry) == 500);
struct NBioDeviceInfo {
  std::uint32_t reserved;
  std::uint32_t width, height;
  std::uint32_t reserved2[61];
};
struct NBioWindowOption {
  std::uint32_t size, style, reserved[3];                        // size: of this record
  std::uint32_t (*mayGoOn)(const void* reserved, void* pParam);  // nbioStop: no
  void* pMayGoOnParam;
  std::uint32_t hasFinished;
  std::uint32_t (*finished)(const void* reserved, void* pParam);
  void* pFinishedParam;
  std::uint32_t reserved2[3];
};
enum : std::uint32_t { nbioGoOn = 0, nbioStop = 4 };
struct NBioInput {
  std::uint8_t form;  // 2: a handle
  const NBioHandle* pHandle;
};
struct NBioImageData {
  std::uint32_t reserved;
  const std::uint8_t* pixels;  // 8-bit grey
};
struct NBioImageRecord {
  std::uint32_t reserved[2];
  const NBioImageData* pData;
};
struct NBioExport {
  std::uint32_t reserved[2];
  std::uint32_t width, height;
  const NBioImageRecord* pRecord;
  std::uint32_t reserved2[16];
};

NBioStatus NBioAPI_Init(NBioHandle* pLibrary);
NBioStatus NBioAPI_Terminate(NBioHandle library);
NBioStatus NBioAPI_EnumerateDeviceEx(NBioHandle library, std::uint32_t* pCount, const NBioDeviceId** ppIds,
                                     const NBioDeviceEntry** ppEntries);
NBioStatus NBioAPI_OpenDevice(NBioHandle library, NBioDeviceId id);
NBioStatus NBioAPI_CloseDevice(NBioHandle library, NBioDeviceId id);
NBioStatus NBioAPI_GetDeviceInfo(NBioHandle library, NBioDeviceId id, std::uint8_t level,
                                 NBioDeviceInfo* pInfo);
NBioStatus NBioAPI_SetDeviceInfo(NBioHandle library, NBioDeviceId id, std::uint8_t level,
                                 const NBioDeviceInfo* pInfo);
NBioStatus NBioAPI_CheckFinger(NBioHandle library, std::int32_t* pIsThere);
NBioStatus NBioAPI_Capture(NBioHandle library, std::uint8_t purpose, NBioHandle* pTemplate,
                           std::int32_t milliseconds, NBioHandle* pAudit, const NBioWindowOption* pOption);
NBioStatus NBioAPI_RollCapture(NBioHandle library, std::uint8_t purpose, std::int32_t milliseconds,
                               NBioHandle* pTemplate, NBioHandle* pAudit, const NBioWindowOption* pOption);
NBioStatus NBioAPI_FreeFIRHandle(NBioHandle library, NBioHandle record);
NBioStatus NBioAPI_NBioBSPToImage(NBioHandle library, const NBioInput* pAudit, NBioExport* pExport);
NBioStatus NBioAPI_FreeExportAuditData(NBioHandle library, NBioExport* pExport);

}  // extern "C"

// clang-format off
#define K_NBIO_BSP(required, optional)                                                                   \
  required(NBioAPI_Init) required(NBioAPI_Terminate) required(NBioAPI_EnumerateDeviceEx)                 \
  required(NBioAPI_OpenDevice) required(NBioAPI_CloseDevice) required(NBioAPI_GetDeviceInfo)             \
  required(NBioAPI_SetDeviceInfo) required(NBioAPI_CheckFinger) required(NBioAPI_Capture)                \
  required(NBioAPI_FreeFIRHandle) required(NBioAPI_NBioBSPToImage) required(NBioAPI_FreeExportAuditData) \
  optional(NBioAPI_RollCapture)
// clang-format on
