// The stored form of neighbour tables. Slots are stored in pairs: fingers take a byte for an index and four
// bits for a ridge count, palms two bytes and one.

#pragma once

#include "biometrics/model/KFBytes.h"
#include "biometrics/model/KFSubRecord.h"

// The bytes that the tables take. `alignment` rounds them up.
KInt64 KFStoredRidgeCountsGetSize(const KFSubRecord& subRecord, KFRidgeCountsType type, KInt32 alignment);
void KFStoredRidgeCountsSave(const KFSubRecord& subRecord, KFRidgeCountsType type, KFByteWriter& out);

// Into empty tables. The data must have the size that they take, and name minutiae that exist.
KResult KFStoredRidgeCountsLoad(KFSubRecord& subRecord, KFRidgeCountsType type, KInt32 alignment,
                                std::span<const KUInt8> data);
