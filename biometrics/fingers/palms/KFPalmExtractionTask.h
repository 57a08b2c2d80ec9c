// Makes the template of a palm sample, as KFCreateExtractionTask does of a finger.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/samples/KFrictionRidge.h"
#include "core/services/tasks/KTask.h"

KResult KFCreatePalmExtractionTask(const KFPalmExtractionParams* pParams, HKFrictionRidge hFrictionRidge,
                                   HKTask* phTask);
