// What changes or measures a whole record: its main sub-record and the extra ones that count.

#pragma once

#include "biometrics/model/KFMinutiaOrder.h"
#include "biometrics/model/KFRecord.h"

KResult KFRecordSortMinutiae(HKFRecord hRecord, KFMinutiaOrder order);
KResult KFRecordTruncateMinutiae(HKFRecord hRecord, KFMinutiaTruncationAlgorithm minutiaeTruncation,
                                 KInt32 maximalCount);
KResult KFRecordTruncateMinutiaeByQuality(HKFRecord hRecord, KInt32 qualityThreshold, KInt32 maximalCount);
KResult KFRecordCrop(HKFRecord hRecord, KInt32 x, KInt32 y, KInt32 width, KInt32 height);
KResult KFRecordApplyRidgeCountsType(HKFRecord hRecord);

KResult KFRecordGetFeatureBounds(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY, KInt32* pMaxX,
                                 KInt32* pMaxY);
KResult KFRecordGetMinutiaBounds(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY, KInt32* pMaxX,
                                 KInt32* pMaxY);
KResult KFRecordGetMinutiaMinCoordinates(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY);
inline constexpr auto& KFRecordGetBounds = KFRecordGetFeatureBounds;

// New records: with fewer sub-records, or with the minutiae of one of them.
KResult KFRecordChangeTemplateSize(HKFRecord hSrcRecord, KTemplateSize dstTemplateSize, KUInt32 flags,
                                   HKFRecord* phDstRecord);
KResult KFRecordCreateFromSubRecord(HKFRecord hSrcRecord, KFSubRecordTypes subRecord, HKFRecord* phDstRecord);
inline constexpr auto& KFRecordCopy = KFRecordChangeTemplateSize;
inline constexpr auto& KFRecordExtractSubRecord = KFRecordCreateFromSubRecord;

// Rates the minutiae of the first sub-records by how well the others agree with them.
KResult KFRecordRefineMinutiaQuality(HKFRecord hRecord, KInt32 subRecordCount);
