// From the image of an eye to its template, and to an image of it that others can read.
//
//   KRef<KIris> iris;  // with its image
//   K_TRY(KEIrisExtractSample(extractParams, segmentParams, iris));
//   if (iris->status == KBiometricStatus::Ok) ...  // its object has the template
//
// That takes trained networks. Without them, extractParams has to bring the edges (useExternalBoundaries) and
// ask for a compact template. KemMatching.h compares two irises; KMCore.h seeks one among many.

#pragma once

#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"
#include "biometrics/samples/KIris.h"

// What an engine does with a sample of one eye. Its object is made where there is none yet.
KResult KEIrisExtractSample(const KEIrisExtractParams& extractParams,
                            const KEIrisSegmentParams& segmentParams, HKIris hIris);

// The image is in 8-bit grey here and below.
KResult KEIrisCreateTemplate(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                             HKImage hImage, KEImageType imageType, HKEAttributes hAttributes,
                             KBiometricStatus* pStatus);
// Marks of the mask cover the eye; it may be NULL. Without the status Ok there is no record.
KResult KEIrisExtract(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                      HKImage hImage, HKImage hMask, KEPosition position, KEIrisDetails* pDetails,
                      HKEAttributes hAttributes, HKERecord* phRecord);
// Also tells the record where the iris is. Too small an image leaves the details as they are.
KResult KEIrisSegmentForRecord(const KEIrisSegmentParams* pSegment, HKImage hImage, HKImage* phOcclusionMask,
                               HKERecord hRecord, KEIrisDetails* pDetails);

// Both phAttributes and phImage may be NULL. Without the status Ok there are none.
KResult KEIrisSegment(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                      const KEIrisCreateParams* pCreate, HKImage hImage, KEImageType imageType,
                      HKEAttributes* phAttributes, KBiometricStatus* pStatus, HKImage* phImage);

KResult KEIrisCheckImage(HKImage hImage);
KResult KEIrisMaskUniformLines(HKImage hImage, HKImage hImageMask);  // where the camera gave no image
