// SecuGen's sgfplib: an object for each family of scanners, and what passes through its methods.

#pragma once

#include <cstdint>

extern "C" {

using SgStatus = std::uint32_t;  // 0: success

enum : SgStatus { sgNoDriver = 6, sgNoFinger = 57 };

struct SgDeviceEntry {
  std::uint32_t family, id;
  std::uint16_t reserved;
  char serialNumber[16];
  std::uint16_t reserved2;
};
static_assert(sizeof(SgDeviceEntry) == 28);
struct SgDeviceInfo {
  std::uint32_t id;
  char serialNumber[16];
  std::uint32_t reserved[2];
  std::uint32_t width, height;
  std::uint32_t reserved2[3];
  std::uint32_t resolution;  // pixels per inch
  std::uint32_t reserved3[19];
};

struct SgObject {
  const struct SgMethods* methods;
};
struct SgMethods {
  using Empty = void (*)();

  Empty empty0[2];
  SgStatus (*Init)(SgObject* pObject, std::uint32_t family);  // 2
  Empty empty3[2];
  SgStatus (*EnumerateDevice)(SgObject* pObject, std::uint32_t* pCount,
                              const SgDeviceEntry** ppEntries);  // 5
  SgStatus (*OpenDevice)(SgObject* pObject, std::uint32_t id);
  SgStatus (*CloseDevice)(SgObject* pObject);
  SgStatus (*GetDeviceInfo)(SgObject* pObject, SgDeviceInfo* pInfo);
  Empty empty9[3];
  SgStatus (*GetImage)(SgObject* pObject, std::uint8_t* pPixels);  // 12
  Empty empty13[2];
  SgStatus (*GetImageQuality)(SgObject* pObject, std::uint32_t width, std::uint32_t height,
                              const std::uint8_t* pPixels, std::uint32_t* pQuality);  // 15
};
static_assert(sizeof(SgMethods) == 16 * sizeof(void*));

SgStatus CreateSGFPMObject(SgObject** ppObject);
SgStatus DestroySGFPMObject(SgObject* pObject);

}  // extern "C"

#define K_SG_FP_LIB(required, optional) required(CreateSGFPMObject) required(DestroySGFPMObject)
