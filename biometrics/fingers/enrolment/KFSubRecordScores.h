// How alike the variants of two prints are: each sub-record of one with each of the other.

#pragma once

#include "biometrics/model/KFRecord.h"

struct KFSubRecordScores {
  double of[KFRecord::subRecordCount][KFRecord::subRecordCount] = {};  // by the sub-records of both records
};
KResult KFCompareSubRecords(HKFRecord hRecord, HKFRecord hOtherRecord, KFSubRecordScores* pScores);
