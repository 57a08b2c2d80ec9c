// Sorting the minutiae of a sub-record, and leaving out those that matter least. Neighbours follow.

#pragma once

#include "biometrics/model/KFSubRecord.h"

K_ENUM_SET(KFMinutiaOrder, "KFMO", None = 0, Ascending = 1, Descending = 2, CartesianXY = 4, CartesianYX = 8,
           Angle = 12, Polar = 16, Quality = 0x01000000, Matching = -2147483648);

bool KFMinutiaOrderIsValid(KFMinutiaOrder value);  // none, for matching, or one kind with a direction

// The same orders as they are used: with their direction.
K_ENUM(KFMinutiaOrder_Alternative, "KFMO", None = 0, CartesianXYAscending = 5, CartesianXYDescending = 6,
       CartesianYXAscending = 9, CartesianYXDescending = 10, AngleAscending = 13, AngleDescending = 14,
       PolarAscending = 17, PolarDescending = 18, QualityAscending = 0x01000001,
       QualityDescending = 0x01000002, Matching = -2147483648);

K_ENUM(KFMinutiaTruncationAlgorithm, "KFMTA", ConvexHull = 0, CenterOfMass = 1, QualityAndCenterOfMass = 2);

// Without a direction the order ascends. arIndices may be NULL; it takes, for each new place, the old one.
KResult KFSubRecordGetMinutiaIndices(HKFSubRecord hSubRecord, KFMinutiaOrder order, KInt32* arIndices);

// Leave at most maximalCount minutiae.
KResult KFSubRecordTruncateConvexHull(HKFSubRecord hSubRecord, KInt32 maximalCount);
KResult KFSubRecordTruncateCenterOfMass(HKFSubRecord hSubRecord, KInt32 maximalCount);
KResult KFSubRecordTruncateQualityAndCenterOfMass(HKFSubRecord hSubRecord, KInt32 maximalCount);

// Leaves out minutiae below minQuality, the worst ones first, while more than minimalCount remain.
KResult KFSubRecordRemoveLowQualityMinutiae(HKFSubRecord hSubRecord, KInt32 minQuality, KInt32 minimalCount);
inline constexpr auto& KFSubRecordTruncateByQuality = KFSubRecordRemoveLowQualityMinutiae;
