// The functions of HFSecurity's fpengine, which drives one scanner.

#pragma once

#include <cstdint>

extern "C" {

enum : std::int32_t { fpEngineDone = 1 };                                                   // of the calls
enum : std::int32_t { fpEngineFailed = 1, fpEngineHasImage = 7, fpEngineHasTimedOut = 8 };  // of GetWorkMsg

std::int32_t OpenDevice(std::int32_t port, std::int32_t speed, std::int32_t flags);
std::int32_t LinkDevice();
std::int32_t CloseDevice();
std::int32_t GetFingerImage(std::uint8_t* pPixels, std::int32_t* pSize);  // 256 x 288, 8-bit grey
void SetTimeOut(double seconds);
std::int32_t GetWorkMsg();  // how far the capture is
void CaptureImage();        // starts it
std::int32_t GetImage();
std::int32_t GenFpChar();

}  // extern "C"

// clang-format off
#define K_FP_ENGINE(required, optional)                                                          \
  required(OpenDevice) required(LinkDevice) required(CloseDevice) required(GetFingerImage)       \
  required(SetTimeOut) required(GetWorkMsg) required(CaptureImage) required(GetImage)            \
  required(GenFpChar)
// clang-format on
