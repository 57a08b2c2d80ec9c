// The functions of id3CertisImage that we call, and what passes through them.

#pragma once

#include <cstdint>

extern "C" {

using Id3CerStatus = std::int32_t;  // 0: success
using Id3CerHandle = std::int32_t;  // -1: none

enum : Id3CerStatus { id3CerAborted = 0xF002, id3CerNoDevice = 0xF003, id3CerInvalidHandle = 0xF023 };

struct Id3CerImage {
  std::int32_t rows, columns;
  std::uint8_t* pixels;     // the caller's: 8-bit grey
  std::int32_t bufferSize;  // there
};

// Called on a thread of the library while it waits for a finger.
using Id3CerStatusProc = void (*)(void* pParam, std::int32_t* pAborts, Id3CerStatus status, std::int32_t rows,
                                  std::int32_t columns);

// Names stand one after the other, each with its NUL.
Id3CerStatus ID3CER_EnumDeviceNames(char* names, std::int32_t* pSize, std::int32_t* pCount);
Id3CerHandle ID3CER_OpenFromName(const char* name);
Id3CerStatus ID3CER_Close(Id3CerHandle handle);
Id3CerStatus ID3CER_GetDeviceType(Id3CerHandle handle, std::int32_t* pType);
Id3CerStatus ID3CER_GetDeviceVersion(Id3CerHandle handle, std::int32_t* pVersion);
Id3CerStatus ID3CER_CancelAcquisition(Id3CerHandle handle);
Id3CerStatus ID3CER_SetStatusCallback(Id3CerHandle handle, Id3CerStatusProc proc, void* pParam);
Id3CerStatus ID3CER_GetFingerprintImage(Id3CerHandle handle, Id3CerImage* pImage);

}  // extern "C"

// clang-format off
#define K_ID3_CERTIS_IMAGE(required, optional)                                                 \
  required(ID3CER_EnumDeviceNames) required(ID3CER_OpenFromName) required(ID3CER_Close)        \
  required(ID3CER_GetDeviceType) required(ID3CER_GetDeviceVersion)                             \
  required(ID3CER_CancelAcquisition) required(ID3CER_SetStatusCallback)                        \
  required(ID3CER_GetFingerprintImage)
// clang-format on
