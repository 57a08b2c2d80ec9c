// Makes of an extracted record what a smart card can hold and compare.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/samples/KFrictionRidge.h"

struct KFPrintImages {  // that were made of a sample's own, and of the same size; each may be NULL
  KRef<KImage> binarized, ridgeSkeleton;
  KRect part;  // of the sample, when they and the record show no more; else empty
};

// The attributes get the template. The sample's image is cut to the part that the template shows.
KResult KFStoreMatchOnCardTemplate(const KFExtractionParams& params, HKFrictionRidge hFrictionRidge,
                                   HKFAttributes hAttributes, HKFRecord hRecord, const KFPrintImages& images);
