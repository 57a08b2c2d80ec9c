// The functions of Jenetric's TouchLab that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using TlScanner = void*;
using TlImage = void*;
using TlEvaluation = void*;

struct TlScannerList {
  std::uint32_t count;
  const char* const* names;  // some may be NULL
};
struct TlCapabilities {
  std::uint8_t reserved[3];
  std::uint8_t rolls;
};
enum : std::uint32_t { tlExternalError = 4 };  // of TL_GetLastError: the code isn't a result

// Called on a thread of the library; the image has to be given back.
using TlPreviewProc = void (*)(void* pParam, TlImage image, std::int32_t status);
using TlImageProc = void (*)(void* pParam, TlImage image, std::int32_t status, TlEvaluation evaluation);

// All say whether they succeeded.
bool TL_Initialize();
bool TL_Finalize();
bool TL_GetScannerList(TlScannerList** ppList);
bool TL_FreeScannerList(TlScannerList* pList);
bool TL_RegisterCallbackScannerListChanged(void (*proc)(void* pParam), void* pParam);
bool TL_OpenScanner(TlScanner* pScanner, const char* name);
bool TL_CloseScanner(TlScanner scanner);
bool TL_GetScannerType(const char* name, std::int32_t* pType);
bool TL_GetScannerTypeInformation(std::int32_t type, void* pInformation);
bool TL_GetLastError(std::uint32_t* pKind, char* message, std::int32_t* pCode);  // of 256 characters
bool TL_Evaluation_WasAttackDetected(TlEvaluation evaluation, std::uint8_t* pWasDetected);
bool TL_Scanner_IsValid(TlScanner scanner, std::uint8_t* pIsValid);
bool TL_Scanner_RegisterCallbackPreviewImage(TlScanner scanner, TlPreviewProc proc, void* pParam);
bool TL_Scanner_RegisterCallbackScanImageAvailable(TlScanner scanner, TlImageProc proc, void* pParam);
bool TL_Scanner_AbortPreview(TlScanner scanner);
bool TL_Scanner_StartScan(TlScanner scanner);
bool TL_Scanner_StartAutoScan(TlScanner scanner, std::int32_t mode, std::uint32_t fingers,
                              std::int32_t reserved);
bool TL_Scanner_GetCapabilities(TlScanner scanner, TlCapabilities* pCapabilities);
bool TL_GrayscaleImage_GetWidth(TlImage image, std::uint32_t* pWidth);
bool TL_GrayscaleImage_GetHeight(TlImage image, std::uint32_t* pHeight);
bool TL_GrayscaleImage_GetData(TlImage image, const std::uint8_t** ppPixels);
bool TL_GrayscaleImage_Release(TlImage image);

}  // extern "C"

// clang-format off
#define K_TOUCH_LAB(required, optional)                                                               \
  required(TL_Initialize) required(TL_Finalize) required(TL_GetScannerList)                           \
  required(TL_FreeScannerList) required(TL_RegisterCallbackScannerListChanged)                        \
  required(TL_OpenScanner) required(TL_CloseScanner) required(TL_GetScannerType)                      \
  required(TL_GetScannerTypeInformation) required(TL_GetLastError)                                    \
  required(TL_Evaluation_WasAttackDetected) required(TL_Scanner_IsValid)                              \
  required(TL_Scanner_RegisterCallbackPreviewImage)                                                   \
  required(TL_Scanner_RegisterCallbackScanImageAvailable) required(TL_Scanner_AbortPreview)           \
  required(TL_Scanner_StartScan) required(TL_Scanner_StartAutoScan)                                   \
  required(TL_Scanner_GetCapabilities) required(TL_GrayscaleImage_GetWidth)                           \
  required(TL_GrayscaleImage_GetHeight) required(TL_GrayscaleImage_GetData)                           \
  required(TL_GrayscaleImage_Release)
// clang-format on
