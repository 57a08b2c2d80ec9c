// The functions that Hongda's drivers FPDrv, FPDrv_4F and FPDrvS680E have, each for some models, and those of
// GAMC0410, which looks at the images.

#pragma once

#include <cstdint>

extern "C" {

struct FpRect {
  std::int32_t left, top, right, bottom;
};
struct FpDeviceInfo {
  std::uint16_t model, interfaceNumber;  // say which scanner is meant
  std::uint16_t width, height;           // Fp_Init fills them in
};
struct FpLamps {
  std::uint8_t leftHand, thumbs, rightHand;
};
enum : std::int32_t { fpMaxDevices = 128, fpMaxMessage = 256 };

std::int32_t Fp_GetDevNum(std::int32_t reserved, std::uint16_t* arModels);
// These give 0 when they fail; Fp_GetImage also while there is no new image.
std::int32_t Fp_Init(std::int32_t reserved, const FpRect* pRect, FpDeviceInfo* pInfo, void* pAttributes);
std::int32_t Fp_Uninit(FpDeviceInfo* pInfo);
std::int32_t Fp_GetImage(std::int32_t reserved, std::uint8_t* pPixels);  // 8-bit grey
std::int32_t Fp_AccessLamp(const FpLamps* pLamps, std::int32_t reserved);
std::int32_t Fp_SetImgAttrib(const void* pAttributes);
std::int32_t Fp_GetLastError(char* message);  // the code

// Below 0: failures.
std::int32_t MOSAIC_Init();
std::int32_t MOSAIC_Close();
std::int32_t MOSAIC_IsFinger(const std::uint8_t* pPixels, std::int32_t width, std::int32_t height);
std::int32_t MOSAIC_FingerQuality(const std::uint8_t* pPixels, std::int32_t width, std::int32_t height);
std::int32_t MOSAIC_GetErrorInfo(std::int32_t code, char* message);  // 0: it has none

}  // extern "C"

// clang-format off
#define K_FP_DRV(required, optional)                                                             \
  required(Fp_GetDevNum) required(Fp_Init) required(Fp_Uninit) required(Fp_GetImage)             \
  required(Fp_GetLastError) required(Fp_SetImgAttrib) optional(Fp_AccessLamp)
#define K_MOSAIC(required, optional)                                                             \
  required(MOSAIC_Init) required(MOSAIC_Close) required(MOSAIC_IsFinger)                         \
  required(MOSAIC_GetErrorInfo) required(MOSAIC_FingerQuality)
// clang-format on
