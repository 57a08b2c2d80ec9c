// The functions that Startek's fm220api, fc320Uapi and fp360api have, one for each model.

#pragma once

#include <cstdint>

extern "C" {

using StartekHandle = std::intptr_t;  // 0: none

enum : StartekHandle { startekNotReady = -1 };  // of FP_ConnectCaptureDriver: a scanner is there
enum : std::int32_t { startekNoDriver = -10 };  // of FP_Capture

StartekHandle FP_ConnectCaptureDriver(std::int32_t reserved);
void FP_DisconnectCaptureDriver(StartekHandle connection);
void FP_GetImageDimension(StartekHandle connection, std::int32_t* pWidth, std::int32_t* pHeight);
std::int32_t FP_CheckBlank(StartekHandle connection);  // 0: nothing lies there
StartekHandle FP_CreateCaptureHandle(StartekHandle connection);
std::int32_t FP_Capture(StartekHandle connection, StartekHandle capture);  // 0: good; else what is wrong
std::int32_t FP_DestroyCaptureHandle(StartekHandle connection, StartekHandle capture);
StartekHandle FP_CreateImageHandle(StartekHandle connection, std::int32_t mode, std::int32_t wait);
const std::uint8_t* FP_GetImageData(StartekHandle connection, StartekHandle image);  // 8-bit grey
void FP_FreeImageData(StartekHandle connection, StartekHandle image, const std::uint8_t* pPixels);
std::int32_t FP_DestroyImageHandle(StartekHandle connection, StartekHandle image);

}  // extern "C"

// clang-format off
#define K_STARTEK_API(required, optional)                                                        \
  required(FP_ConnectCaptureDriver) required(FP_DisconnectCaptureDriver)                         \
  required(FP_GetImageDimension) required(FP_CheckBlank) required(FP_CreateCaptureHandle)        \
  required(FP_Capture) required(FP_DestroyCaptureHandle) required(FP_CreateImageHandle)          \
  required(FP_GetImageData) required(FP_FreeImageData) required(FP_DestroyImageHandle)
// clang-format on
