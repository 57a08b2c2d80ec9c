// Finds the faces of an image, also those that stand on their heads when the parameters ask for them:
//
//   KListOf<KDetectedFace> faces;  // the best one first
//   K_TRY(KleDetectFaces(hImage, &params.detection, &faces));
//   if (faces.count > 0) K_TRY(KleSetAttributesFromDetectedFace(hAttributes, &faces[0], 50, true, false));

#pragma once

#include "biometrics/faces/detection/KDetectedFace.h"
#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"
#include "core/services/tasks/KTaskObject.h"

inline constexpr KLProperties klpFaceMask{0x8000000};

KResult KleDetectFaces(HKImage hImage, const KLDetectionParams* pParams, KListOf<KDetectedFace>* pFaces);

// The same as a task, whose result is an array of KDetectedFace.
KResult KleCreateDetectionTask(HKImage hImage, const KLDetectionParams* pParams, HKTask* phTask);

// Whether somebody's rectangle shows a face. Without one pVerified stays as it is.
KResult KleVerifyFaceRect(HKImage hImage, const KLDetectionParams* pParams, const KRect* pFace,
                          KDetectedFace* pVerified, KBoolean* pIsFace);

// What is less certain than the threshold is no face mask.
KResult KleSetAttributesFromDetectedFace(HKLAttributes hAttributes, const KDetectedFace* pFace,
                                         KUInt8 faceMaskThreshold, KBoolean setStatus,
                                         KBoolean keepOperations);
