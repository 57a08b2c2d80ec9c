// Makes the template of one face whose place in its image is known. What was calculated on the way stays with
// the attributes, and serves the next call while the face stays where it is.
//
//   KLExtractionParams working;
//   K_TRY(KLExtractParamsCopy(&params.extraction, &working));  // which chooses the network
//   K_TRY(KLExtractTemplateFromAttributes(hAttributes, &working, &status, faceTemplate.Out()));

#pragma once

#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

// A face that is too bad or not alive gives no template, but a status that says why.
KResult KLExtractTemplateFromAttributes(HKLAttributes hAttributes, const KLExtractionParams* pParamsExtract,
                                        KBiometricStatus* pStatus, HKLTemplate* phTemplate);
KResult KLExtractRecord(const KLExtractionParams* pParamsExtract, HKLAttributes hAttributes,
                        KBiometricStatus* pStatus, HKLRecord hRecord);

// Its first steps by themselves: what the face looks like, and whether the image of it is good enough, which
// the attributes' working data tell.
KResult KLDetectAttributes(const KLExtractionParams* pParamsExtract, HKLAttributes hAttributes);
KResult KLDetectQuality(const KLExtractionParams* pParamsExtract, HKLAttributes hAttributes);

// Fails when nothing makes templates of the size: for who wants to know before there is a face.
KResult KLCheckTemplateSize(const KLExtractionParams* pParamsExtract);
