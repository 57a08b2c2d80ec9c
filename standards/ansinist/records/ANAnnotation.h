// Values that many record types have: who processed the data and how, and the device that it came from. Their
// layouts stand in the field tables of all those types.

#pragma once

#include "standards/ansinist/records/ANLayout.h"

struct ANAnnotation {
  KDateTime gmt;
  KRef<KString> processingAlgorithmName, algorithmOwner, processDescription;
  bool operator==(const ANAnnotation&) const = default;
};
K_DECLARE_TYPE(ANAnnotation);
extern const ANLayout anAnnotations;
KResult ANAnnotationIsValid(const ANAnnotation* pValue, KVersion version, KBoolean strictLengths,
                            KBoolean* pResult);  // strict: 5.0 has shorter texts

struct ANMakeModelSerialNumber {
  KRef<KString> make, model, serialNumber;
  bool operator==(const ANMakeModelSerialNumber&) const = default;
};
K_DECLARE_TYPE(ANMakeModelSerialNumber);
extern const ANLayout anMakeModelSerialNumber;
KResult ANMakeModelSerialNumberIsValid(const ANMakeModelSerialNumber* pValue, KBoolean* pResult);

KResult ANRecordIsValidDeviceUniqueIdentifier(const KText& text, KInt32 recordTypeNumber, KVersion version,
                                              KBoolean* pResult);
bool ANIsDevice(const KRef<KString>& value, const ANContext& context);  // the same as a rule
