// A shape model for the 68 points of a face (FpHead.h), which knows which of them make up its eyes, nose and
// mouth, and how they lie in space.

#pragma once

#include "biometrics/faces/points/KLHeadPose.h"
#include "biometrics/model/FpModelFit.h"

struct FfpModel final : KObject {
  using Group = KListOf<KUInt8>;  // indexes of points; empty: the model has none

  KRef<FpModel> fpModel;
  Group rightEyeGroup, leftEyeGroup, noseTipGroup, mouthCenterGroup;
  Group poseGroup;
  KListOf<KSingle> poseTableA, poseTableB;  // for KleEstimateHeadPose: the points of the group, their inverse
  KListOf<KSingle> points3D;
};
using HKFfpModel = FfpModel*;
K_DECLARE_TYPE(FfpModel);

KResult FfpModelReadStream(HKBinaryReader hReader, KUInt32 recordSize, HKFfpModel* phFfpModel);

KResult FfpModelFitFromPose(HKFfpModel hFfpModel, HKImage hImage, KInt32 startCount, const KLHeadPose& pose,
                            std::span<KLFeaturePoint> points);
KResult FfpModelFit(HKFfpModel hFfpModel, HKImage hImage, KSingle x, KSingle y, KSingle width, KSingle height,
                    KSingle roll, KInt32 startCount, std::span<KLFeaturePoint> points);

// The mean of the group's points. Its code stays, and so does all of it where the model has no such group.
KResult FfpModelGetRightEyeCenter(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points,
                                  KLFeaturePoint* pValue);
KResult FfpModelGetLeftEyeCenter(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points,
                                 KLFeaturePoint* pValue);
KResult FfpModelGetNoseTip(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points,
                           KLFeaturePoint* pValue);
KResult FfpModelGetMouthCenter(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points,
                               KLFeaturePoint* pValue);

// How the head is turned; the pose stays as it is where that can't be told.
KResult FfpModelGetPose(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points, KLHeadPose* pPose);
