// Makes one template of several samples of the same finger.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/model/KFRecord.h"

// Any two of the samples must match. With a generalizationBestTemplateCount of 1 the result is the sample
// that matches the others best; else it has what enough samples agree on. No record: the status says why.
KResult KFGeneralizeRecordsEx(const KFExtractionParams* pParams, const HKFRecord* arhRecords,
                              KInt32 recordCount, KBiometricStatus* pStatus, KInt32* pBaseTemplateIndex,
                              HKFRecord* phRecord);

// Makes one main sub-record of all that a record has.
KResult KFGeneralizeMainSubRecord(HKFRecord hRecord, const KFExtractionParams* pParams,
                                  HKFRecord* phGeneralizedRecord);
