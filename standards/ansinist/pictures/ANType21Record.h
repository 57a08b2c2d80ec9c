// What was around when biometric data were taken: the scene, sounds, medical devices.

#pragma once

#include "standards/ansinist/pictures/ANAsciiBinaryRecord.h"
#include "standards/ansinist/pictures/ANSegment.h"

struct ANMedicalDevice {
  KRef<KString> deviceType, deviceManufacturer, deviceMake, deviceModel, deviceSerialNumber, comment;
  bool operator==(const ANMedicalDevice&) const = default;
};
K_DECLARE_TYPE(ANMedicalDevice);

struct ANType21Record final : ANAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
};
using HANType21Record = ANType21Record*;
K_DECLARE_TYPE(ANType21Record);
extern const ANFieldTable anType21Fields;

K_DECLARE_AN_OPTIONAL(ANType21Record, AssociatedContextFormat, ANFileFormat);
K_DECLARE_AN_VALUE(ANType21Record, AssociatedContextNumber, KUInt32);  // 0: none
K_DECLARE_AN_TEXT(ANType21Record, CaptureDateRange);                   // such as "Y2M6"
K_DECLARE_AN_TEXT(ANType21Record, Comment);
K_DECLARE_AN_COLLECTION(ANType21Record, MedicalDevice, MedicalDevices, ANMedicalDevice);
K_DECLARE_AN_CAPACITY(ANType21Record, MedicalDevice);
K_DECLARE_AN_SEGMENTS(ANType21Record);
