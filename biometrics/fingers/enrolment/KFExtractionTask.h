// Makes the template of a finger sample, as a task that splits itself among all processors:
//
//   KRef<KTask> task;
//   KRef<KAsyncOperation> operation;
//   K_TRY(KFCreateExtractionTask(&params, finger, task.Out()));
//   K_TRY(KTaskProcessorStartAsync(processor, task, operation.Out()));
//   K_TRY(KAsyncOperationWait(operation));
//
// The status of the sample and of its attributes then says whether these have a template, or why not. One
// that they had is replaced, or brought up to date when it asks for that.
//
// A picture that shows two people's prints gives a template by which both are known: enrol where somebody
// sees whose finger it is.
//
// Templates count places up to 4 inches from the image's upper left corner. Where a print lies further away
// on a page, it alone is taken for the image: the template's size and places and the returned images are its
// own. KFSegmentDetect says where on the page it is.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/samples/KFrictionRidge.h"
#include "core/services/tasks/KTask.h"

KResult KFCreateExtractionTask(const KFExtractionParams* pParams, HKFrictionRidge hFrictionRidge,
                               HKTask* phTask);
