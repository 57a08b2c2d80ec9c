// A picture of a face or another part of a body, of scars, marks and tattoos, and what is known of them.

#pragma once

#include "standards/ansinist/faces/ANCheiloscopicData.h"
#include "standards/ansinist/faces/ANFaceImage.h"
#include "standards/ansinist/faces/ANFacialDescription.h"
#include "standards/ansinist/faces/ANFacialPoints.h"
#include "standards/ansinist/faces/ANImageType.h"
#include "standards/ansinist/faces/ANSmt.h"
#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANQualityMetric.h"

struct ANType10Record final : ANImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  ANPlaceFault FaultOfPlace(KInt32 fieldNumber, const ANCheck& check) const override;
  KResult ChangeVersion(KVersion oldVersion) override;
  KInt32 ImageProfile() const override;

 private:
  KResult AddMissing();
  KResult CheckFace(const ANCheck& check);
  KResult CheckProfile(const ANCheck& check, KInt32 profile, bool hasExpression);
  KResult CheckOthers(const ANCheck& check);
  KResult CheckFaceValues(const ANCheck& check);
  KResult CheckColors(const ANCheck& check);
};
using HANType10Record = ANType10Record*;
K_DECLARE_TYPE(ANType10Record);
extern const ANFieldTable anType10Fields;

// Numbers that can be missing read as -1, codes as 0.
K_DECLARE_AN_VALUE(ANType10Record, ImageType, ANImageType);
K_DECLARE_AN_VALUE(ANType10Record, Type10ReferenceNumber, KInt32);  // the same for pictures of the same part
K_DECLARE_AN_VALUE(ANType10Record, Type2ReferenceNumber, KInt32);
K_DECLARE_AN_TEXT(ANType10Record, CaptureDateRange);
K_DECLARE_AN_OPTIONAL(ANType10Record, Ruler, ANRuler);

// ---- Faces ----

K_DECLARE_AN_VALUE(ANType10Record, SubjectAcquisitionProfile, KInt32);
K_DECLARE_AN_OPTIONAL(ANType10Record, FaceImageBoundingBox, ANFaceImageBoundingBox);
K_DECLARE_AN_VALUE(ANType10Record, ImagePathBoundaryCode, ANBoundaryCode);  // before the path's vertices
K_DECLARE_AN_ONLY_GROUPS(ANType10Record, ImagePathVertex, ImagePathVertices, KPoint);
K_DECLARE_AN_OPTIONAL(ANType10Record, Distortion, ANDistortion);
K_DECLARE_AN_PLAIN_COLLECTION(ANType10Record, LightingArtifact, LightingArtifacts, ANLightingArtifact);
K_DECLARE_AN_VALUE(ANType10Record, SubjectPose, ANSubjectPose);
K_DECLARE_AN_OPTIONAL(ANType10Record, PoseOffsetAngle, KInt32);
K_DECLARE_AN_OPTIONAL(ANType10Record, SubjectPoseAngles, ANPoseAngles);
KResult ANType10RecordGetSubjectPoseAnglesYaw(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSubjectPoseAnglesPitch(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSubjectPoseAnglesRoll(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSubjectPoseAnglesYawUncertainty(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSubjectPoseAnglesPitchUncertainty(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSubjectPoseAnglesRollUncertainty(HANType10Record hRecord, KInt32* pValue);
K_DECLARE_AN_OPTIONAL(ANType10Record, PhotoAcquisitionSourceEx, ANImageSourceType);
KResult ANType10RecordGetPhotoAcquisitionSource(HANType10Record hRecord, BdifImageSourceType* pValue);
KResult ANType10RecordGetVendorPhotoAcquisitionSource(HANType10Record hRecord, HKString* phValue);
K_DECLARE_AN_COLLECTION(ANType10Record, SubjectQualityScore, SubjectQualityScores, ANQualityMetric, Ex);
K_DECLARE_AN_VALUE(ANType10Record, ImageTransformation, BdifFacePostAcquisitionProcessing);
K_DECLARE_AN_VALUE(ANType10Record, TieredMarkupCollection, KInt32);  // 0: none

K_DECLARE_AN_VALUE(ANType10Record, PhotoAttributes, BdifFaceProperties);
K_DECLARE_AN_TEXTS(ANType10Record, PhysicalPhotoCharacteristic, PhysicalPhotoCharacteristics);
K_DECLARE_AN_TEXTS(ANType10Record, OtherPhotoCharacteristic, OtherPhotoCharacteristics);
K_DECLARE_AN_VALUE(ANType10Record, SubjectFacialExpressionEx, BdifFaceExpressionBitMask);
K_DECLARE_AN_VALUE(ANType10Record, SubjectFacialAttributes, BdifFaceProperties);
K_DECLARE_AN_TEXTS(ANType10Record, SubjectFacialCharacteristic, SubjectFacialCharacteristics);
K_DECLARE_AN_VALUE(ANType10Record, SubjectEyeColor, BdifEyeColor);
K_DECLARE_AN_OPTIONAL(ANType10Record, SubjectHairColorEx, ANHairColor);
KResult ANType10RecordGetSubjectHairColor(HANType10Record hRecord, BdifHairColor* pValue);
KResult ANType10RecordGetBaldSubjectHairColor(HANType10Record hRecord, BdifHairColor* pValue);

K_DECLARE_AN_COLLECTION(ANType10Record, FacialFeaturePoint, FacialFeaturePoints, BdifFaceFeaturePoint, Ex);
K_DECLARE_AN_COLLECTION(ANType10Record, FacialFeature3DPoint, FacialFeature3DPoints, BdifFaceFeaturePoint);
K_DECLARE_AN_PLAIN_COLLECTION(ANType10Record, FeatureContourCode, FeatureContourCodes, ANFeatureContourCode);
K_DECLARE_AN_GROUPS(ANType10Record, FeatureContourVertex, FeatureContourVertices, KPoint);
K_DECLARE_AN_COLLECTION(ANType10Record, Occlusion, Occlusions, ANOcclusion);
K_DECLARE_AN_GROUPS(ANType10Record, OcclusionVertex, OcclusionVertices, KPoint);

// ---- Scars, marks, tattoos, and other parts of the body ----

K_DECLARE_AN_TEXTS(ANType10Record, NcicDesignationCode, NcicDesignationCodes);
K_DECLARE_AN_OPTIONAL(ANType10Record, SmtSize, KSize);
KResult ANType10RecordGetSmtCount(HANType10Record hRecord, KInt32* pValue);
KResult ANType10RecordGetSmt(HANType10Record hRecord, KInt32 index, ANSmt* pValue);
KResult ANType10RecordSetSmtEx(HANType10Record hRecord, KInt32 index, const ANSmt* pValue);
KResult ANType10RecordAddSmt(HANType10Record hRecord, const ANSmt* pValue, KInt32* pIndex = nullptr);
KResult ANType10RecordInsertSmtEx(HANType10Record hRecord, KInt32 index, const ANSmt* pValue);
KResult ANType10RecordRemoveSmtAt(HANType10Record hRecord, KInt32 index);
KResult ANType10RecordClearSmts(HANType10Record hRecord);
K_DECLARE_AN_COLLECTION(ANType10Record, PatternedInjury, PatternedInjuries, ANPatternedInjury);
K_DECLARE_AN_OPTIONAL(ANType10Record, CheiloscopicData, ANCheiloscopicData);
K_DECLARE_AN_OPTIONAL(ANType10Record, DentalVisualData, ANDentalVisualData);
