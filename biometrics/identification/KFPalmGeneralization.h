// Chooses the template that speaks best for several samples of the same palm.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/identification/KMCore.h"

// The record is a copy of the one that matches all others best; none, when that has too few minutiae. The
// core ends what it was doing.
KResult KFPalmGeneralize(KMCore* pCore, const KFPalmExtractionParams* pParams, const HKFRecord* arhRecords,
                         KInt32 recordCount, KBiometricStatus* pStatus, KInt32* pBaseTemplateIndex,
                         HKFRecord* phRecord);
