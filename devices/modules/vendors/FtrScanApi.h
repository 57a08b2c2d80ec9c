// The functions of Futronic's ftrScanAPI that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using FtrHandle = void*;  // NULL: none
using FtrBool = std::int32_t;

enum : std::uint32_t {  // what ftrScanGetLastError gives, beside the system's own numbers
  ftrSemaphoreTimeout = 121,
  ftrTimeout = 1460,
  ftrEmptyFrame = 4306,
  ftrNoStableImage = 0x20000001,
  ftrFakeFinger = 0x20000002,
  ftrCanceledByUser = 0x20000003,
  ftrRollNotStarted = 0x20000007,
  ftrRollGoesOn = 0x20000008,
  ftrRollRemoveFinger = 0x2000000C,
  ftrRollPutFinger = 0x2000000D,
  ftrRollPostProcessing = 0x2000000E,
};

struct FtrInterfaces {
  std::int32_t status[128];  // 0: a scanner is there
};
struct FtrDeviceInfo {
  std::uint32_t size;  // of this record
  std::uint8_t model;
  std::uint8_t reserved[3];
  std::uint32_t resolution;  // pixels per inch
};
struct FtrImageSize {
  std::int32_t width, height, size;
};
enum FtrFeature : std::int32_t {
  ftrDetectsFakes = 0,
  ftrHasDiodes = 1,
  ftrRolls = 2,
  ftrDetectsFakesWell = 3
};
enum : std::uint32_t { ftrOptionDetectFakes = 1, ftrOptionPreview = 64 };  // of ftrScanSetOptions

std::uint32_t ftrScanGetLastError();
FtrBool ftrScanGetInterfaces(FtrInterfaces* pInterfaces);
FtrHandle ftrScanOpenDeviceOnInterface(std::int32_t index);
void ftrScanCloseDevice(FtrHandle handle);
FtrBool ftrScanGetOptions(FtrHandle handle, std::uint32_t* pOptions);
FtrBool ftrScanSetOptions(FtrHandle handle, std::uint32_t mask, std::uint32_t options);
FtrBool ftrScanGetDeviceInfo(FtrHandle handle, FtrDeviceInfo* pInfo);
FtrBool ftrScanIsScannerFeaturePresent(FtrHandle handle, FtrFeature feature, FtrBool* pIsPresent);
FtrBool ftrScanGetSerialNumber(FtrHandle handle, char* serialNumber);  // with its NUL at most 32 characters
FtrBool ftrScanGetImageSize(FtrHandle handle, FtrImageSize* pSize);
FtrBool ftrScanGetFrame(FtrHandle handle, std::uint8_t* pPixels, void* reserved);
FtrBool ftrScanRollStart(FtrHandle handle);
FtrBool ftrScanRollAbort(FtrHandle handle);
FtrBool ftrScanRollGetImage(FtrHandle handle, std::uint8_t* pPixels, std::int32_t timeout);
FtrBool ftrScanControlPin3(FtrHandle handle, std::uint32_t mask, std::uint32_t pins);
FtrBool ftrScanSetDiodesStatus(FtrHandle handle, std::uint8_t green, std::uint8_t red);
FtrBool ftrScanGetDiodesStatus(FtrHandle handle, FtrBool* pIsGreenOn, FtrBool* pIsRedOn);
FtrBool ftrScanSetProperty(FtrHandle handle, std::int32_t property, std::int32_t value);

}  // extern "C"

// clang-format off
#define K_FTR_SCAN_API(required, optional)                                                       \
  required(ftrScanGetLastError) required(ftrScanGetInterfaces)                                   \
  required(ftrScanOpenDeviceOnInterface) required(ftrScanCloseDevice)                            \
  required(ftrScanGetOptions) required(ftrScanSetOptions) required(ftrScanGetDeviceInfo)         \
  required(ftrScanIsScannerFeaturePresent) required(ftrScanGetSerialNumber)                      \
  required(ftrScanGetImageSize) required(ftrScanGetFrame)                                        \
  optional(ftrScanRollStart) optional(ftrScanRollAbort) optional(ftrScanRollGetImage)            \
  optional(ftrScanControlPin3) optional(ftrScanSetDiodesStatus) optional(ftrScanGetDiodesStatus) \
  optional(ftrScanSetProperty)
// clang-format on
