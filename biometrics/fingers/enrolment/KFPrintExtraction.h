// What it takes to make the template of a finger as well as that of a palm: the sample and its image before,
// the record's place among the findings after.

#pragma once

#include "biometrics/fingers/segmentation/KFSegment.h"
#include "biometrics/samples/KFrictionRidge.h"
#include "core/services/tasks/KTaskObject.h"

struct KFPrintExtraction : KObject {
  KRef<KFrictionRidge> sample;
  KRef<KFAttributes> attributes;
  bool updates = false;  // the template that there is
  KRef<KImage> image;    // of the whole sample, as extraction sees it, or of the print alone
  KRect part;            // of the sample, when the image shows no more; else empty
  KPoint corner;         // of the part that shows the print

  KResult TakeSample(HKFrictionRidge hSample, KResult (*checkPlace)(const KFAttributes&));
  KResult TakeImage();
  KResult FindPrint(HKFSegment* phSegment);  // which gets no image when there is none
  void TakePrint(HKImage hPrint);            // that was found, for the whole image

  // What was made of the part, as the whole image has it.
  KResult PlaceRecord(HKFRecord hRecord) const;
  KResult PlaceImage(KRef<KImage>* pImage) const;  // on white

  KResult StoreRecord(HKFRecord hRecord) const;
  KResult SetStatus(KBiometricStatus status) const;
  KResult Refuse(KBiometricStatus status) const;  // also what an earlier extraction made
};
K_DECLARE_TYPE(KFPrintExtraction);
