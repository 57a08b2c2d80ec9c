// The functions of Koehlke's KoehlkeApi, which drives one scanner.

#pragma once

#include <cstdint>

extern "C" {

using KoehlkeStatus = std::int32_t;  // 0: success

enum : KoehlkeStatus {
  koehlkeFingerLies = -1,  // of KoehlkeAPI_CheckFinger
  koehlkeNotTaken = -1,    // of KoehlkeAPI_Capture: not yet
  koehlkeNoScanner = -19
};

KoehlkeStatus KoehlkeAPI_Open(std::int32_t kind);
KoehlkeStatus KoehlkeAPI_Close();
KoehlkeStatus KoehlkeAPI_StartCap();
KoehlkeStatus KoehlkeAPI_Capture();  // the final image
KoehlkeStatus KoehlkeAPI_EndCap();
KoehlkeStatus KoehlkeAPI_CheckFinger();
KoehlkeStatus KoehlkeAPI_SnapShot();                       // a frame
KoehlkeStatus KoehlkeAPI_GetImage(std::uint8_t* pPixels);  // the latest of either, 8-bit grey
KoehlkeStatus KoehlkeAPI_Dimension(std::int32_t reserved, std::int32_t* pWidth, std::int32_t* pHeight);

}  // extern "C"

// clang-format off
#define K_KOEHLKE_API(required, optional)                                                        \
  required(KoehlkeAPI_Open) required(KoehlkeAPI_Close) required(KoehlkeAPI_StartCap)             \
  required(KoehlkeAPI_Capture) required(KoehlkeAPI_EndCap) required(KoehlkeAPI_CheckFinger)      \
  required(KoehlkeAPI_SnapShot) required(KoehlkeAPI_GetImage) required(KoehlkeAPI_Dimension)
// clang-format on
