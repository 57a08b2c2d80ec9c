// Whose the fields from 180 on of a Type-9 record are, since 5.0: the owner, the algorithm that made them,
// the system that it ran on, and whom to ask. What has no owner must not be there.

#pragma once

#include "standards/ansinist/records/ANLayout.h"

struct ANType9Record;
using HANType9Record = ANType9Record*;

enum : KInt32 {
  anOwnerField = 176,
  anAlgorithmField = 177,
  anSystemField = 178,
  anContactField = 179,
  anLastFeatureField = 225,
};
extern const ANLayout anFeatureOwner, anFeatureAlgorithm, anFeatureSystem, anFeatureContact;

// A name that is there can be replaced, not cleared; a version can.
KResult ANType9RecordSetOwnerOrDeveloper(HANType9Record hRecord, const KText& hValue);
KResult ANType9RecordSetProcessingAlgorithmName(HANType9Record hRecord, const KText& hValue);
KResult ANType9RecordSetProcessingAlgorithmVersion(HANType9Record hRecord, const KText& hValue);
KResult ANType9RecordSetSystemOrDeviceName(HANType9Record hRecord, const KText& hValue);
KResult ANType9RecordSetSystemOrDeviceVersion(HANType9Record hRecord, const KText& hValue);
KResult ANType9RecordSetContactInformation(HANType9Record hRecord, const KText& hValue);

KResult ANOtherFeatureSetsCheck(const ANCheck& check);
