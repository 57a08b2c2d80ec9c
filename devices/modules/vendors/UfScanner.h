// The functions of Suprema's UFScanner that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using UfsStatus = std::int32_t;  // 0: success
using UfsHandle = void*;

enum UfsParameter : std::int32_t { ufsTimeout = 201, ufsSerialNumber = 204 };

// Called on a thread of the library with 8-bit grey pixels; 0 ends the capture.
using UfsFrameProc = std::int32_t (*)(UfsHandle handle, std::int32_t isFingerOn, const std::uint8_t* pPixels,
                                      std::int32_t width, std::int32_t height, std::int32_t resolution,
                                      void* pParam);

UfsStatus UFS_GetErrorString(UfsStatus code,
                             char* text);  // texts have at most 1024 characters, here and below
UfsStatus UFS_Init();
UfsStatus UFS_Update();
UfsStatus UFS_Uninit();
UfsStatus UFS_GetScannerNumber(std::int32_t* pNumber);
UfsStatus UFS_GetScannerHandle(std::int32_t index, UfsHandle* pHandle);
UfsStatus UFS_GetScannerID(UfsHandle handle, char* text);
UfsStatus UFS_GetScannerType(UfsHandle handle, std::int32_t* pType);
UfsStatus UFS_GetParameter(UfsHandle handle, UfsParameter parameter, void* pValue);
UfsStatus UFS_SetParameter(UfsHandle handle, UfsParameter parameter, const void* pValue);
UfsStatus UFS_IsSensorOn(UfsHandle handle, std::int32_t* pIsOn);
UfsStatus UFS_IsFingerOn(UfsHandle handle, std::int32_t* pIsOn);
UfsStatus UFS_StartCapturing(UfsHandle handle, UfsFrameProc proc, void* pParam);
UfsStatus UFS_IsCapturing(UfsHandle handle, std::int32_t* pIsCapturing);
UfsStatus UFS_AbortCapturing(UfsHandle handle);
UfsStatus UFS_GetCaptureImageBufferInfo(UfsHandle handle, std::int32_t* pWidth, std::int32_t* pHeight,
                                        std::int32_t* pResolution);
UfsStatus UFS_GetCaptureImageBuffer(UfsHandle handle, std::uint8_t* pPixels);
UfsStatus UFS_ClearCaptureImageBuffer(UfsHandle handle);

}  // extern "C"

// clang-format off
#define K_UF_SCANNER(required, optional)                                                          \
  required(UFS_GetErrorString) required(UFS_Init) required(UFS_Update) required(UFS_Uninit)       \
  required(UFS_GetScannerNumber) required(UFS_GetScannerHandle) required(UFS_GetScannerID)        \
  required(UFS_GetScannerType) required(UFS_GetParameter) required(UFS_SetParameter)              \
  required(UFS_IsSensorOn) required(UFS_IsFingerOn) required(UFS_StartCapturing)                  \
  required(UFS_IsCapturing) required(UFS_AbortCapturing) required(UFS_GetCaptureImageBufferInfo)  \
  required(UFS_GetCaptureImageBuffer) required(UFS_ClearCaptureImageBuffer)
// clang-format on
