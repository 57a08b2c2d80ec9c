// One face in a record of faces: its picture, how it was taken, and whom it shows. Its record fixes the
// edition, and with it which of the values there are.

#pragma once

#include "standards/iso/common/BdifCaptureDateTime.h"
#include "standards/iso/common/BdifFields.h"
#include "standards/iso/common/BdifQualityBlock.h"
#include "standards/iso/faces/FcrEdition.h"

inline constexpr KInt32 FCRFI_MAX_FEATURE_POINT_COUNT = 65535;

// Flags, beside those of all records (BdifTypes.h).
inline constexpr KUInt32 FCR_NO_POINT_BOUNDS_CHECK = 0x8;    // of feature points; objects keep it
inline constexpr KUInt32 FCR_SKIP_FEATURE_POINTS = 0x10000;  // neither read nor written

struct FcrCapture {
  BdifCaptureDateTime dateAndTime;
  KUInt16 deviceVendorId = 0, deviceType = 0;
  BdifImageSourceType sourceType = BdifImageSourceType::Unspecified;
  KUInt8 vendorSourceType = 0;  // what a source of the type Vendor is
};

struct FcrPose {  // of the head, as codes: BdifPoseAngleToDegrees
  KUInt8 yaw = 0, pitch = 0, roll = 0;
};
inline constexpr KInt32 fcrMaxPoseCode = 181;

struct FcrPerson {
  BdifGender gender = BdifGender::Unspecified;
  BdifEyeColor eyeColor = BdifEyeColor::Unspecified;
  BdifHairColor hairColor = BdifHairColor::Unspecified;
  KUInt8 height = 0;
  BdifFaceProperties properties = BdifFaceProperties::NotSpecified;
  BdifExpression expression;
  FcrPose pose, poseUncertainty;
};

struct FcrPicture {
  FcrFaceImageType type = FcrFaceImageType::Basic;
  FcrImageDataType dataType = FcrImageDataType::JPEG;
  KUInt16 width = 0, height = 0;
  BdifFaceSpatialSamplingRateLevel samplingLevel = BdifFaceSpatialSamplingRateLevel::UpTo180;
  BdifFacePostAcquisitionProcessing processing =
      BdifFacePostAcquisitionProcessing::NoPostAcquisitionProcessing;
  KUInt16 crossReference = 0;  // the number, from 1, of the face that this one was made from; 0: none
  FcrImageColorSpace colorSpace = FcrImageColorSpace::Unspecified;
  KUInt8 vendorColorSpace = 0;
  KUInt16 quality = 0;  // nobody has defined other values
};

struct FcrFaceImage final : BdifView {
  FcrCapture capture;
  FcrPerson person;
  FcrPicture picture;
  KListOf<BdifQualityBlock> qualityBlocks;
  KListOf<BdifFaceFeaturePoint> featurePoints;
  KRef<KBuffer> imageData;  // an image file
};
using HFcrFaceImage = FcrFaceImage*;
K_DECLARE_TYPE(FcrFaceImage);

KResult FcrFaceImageCreate(BdifStandard standard, KVersion version, KUInt32 flags,
                           HFcrFaceImage* phFaceImage);

#define FCR_FACE_IMAGE_FIELDS(GETTER, FIELD, ...)                                                            \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                                 \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)                           \
  FIELD(__VA_ARGS__, CaptureDateAndTime, BdifCaptureDateTime, capture.dateAndTime, In30,                     \
        BdifCheckCaptureDateTime)                                                                            \
  FIELD(__VA_ARGS__, CaptureDeviceVendorId, KUInt16, capture.deviceVendorId, In30, KAcceptAny)               \
  GETTER(__VA_ARGS__, SourceType, BdifImageSourceType, capture.sourceType, BdifInAllEditions)                \
  GETTER(__VA_ARGS__, VendorSourceType, KUInt8, capture.vendorSourceType, BdifInAllEditions)                 \
  FIELD(__VA_ARGS__, Gender, BdifGender, person.gender, BdifInAllEditions, CheckGender)                      \
  FIELD(__VA_ARGS__, EyeColor, BdifEyeColor, person.eyeColor, BdifInAllEditions, CheckEyeColor)              \
  FIELD(__VA_ARGS__, HairColor, BdifHairColor, person.hairColor, BdifInAllEditions, CheckHairColor)          \
  FIELD(__VA_ARGS__, SubjectHeight, KUInt8, person.height, In30, KAcceptAny)                                 \
  FIELD(__VA_ARGS__, Properties, BdifFaceProperties, person.properties, BdifInAllEditions, CheckProperties)  \
  GETTER(__VA_ARGS__, Expression, BdifFaceExpression, person.expression.expression, In10)                    \
  GETTER(__VA_ARGS__, ExpressionBitMask, BdifFaceExpressionBitMask, person.expression.bitMask, In30)         \
  GETTER(__VA_ARGS__, VendorExpression, KUInt16, person.expression.vendorValue, BdifInAllEditions)           \
  FIELD(__VA_ARGS__, PoseAngleYaw, KUInt8, person.pose.yaw, BdifInAllEditions, CheckPose)                    \
  FIELD(__VA_ARGS__, PoseAnglePitch, KUInt8, person.pose.pitch, BdifInAllEditions, CheckPose)                \
  FIELD(__VA_ARGS__, PoseAngleRoll, KUInt8, person.pose.roll, BdifInAllEditions, CheckPose)                  \
  GETTER(__VA_ARGS__, PoseAngleUncertaintyYaw, KUInt8, person.poseUncertainty.yaw, BdifInAllEditions)        \
  GETTER(__VA_ARGS__, PoseAngleUncertaintyPitch, KUInt8, person.poseUncertainty.pitch, BdifInAllEditions)    \
  GETTER(__VA_ARGS__, PoseAngleUncertaintyRoll, KUInt8, person.poseUncertainty.roll, BdifInAllEditions)      \
  FIELD(__VA_ARGS__, FaceImageType, FcrFaceImageType, picture.type, BdifInAllEditions, CheckFaceImageType)   \
  FIELD(__VA_ARGS__, ImageDataType, FcrImageDataType, picture.dataType, BdifInAllEditions,                   \
        CheckImageDataType)                                                                                  \
  FIELD(__VA_ARGS__, Width, KUInt16, picture.width, BdifInAllEditions, KAcceptAny)                           \
  FIELD(__VA_ARGS__, Height, KUInt16, picture.height, BdifInAllEditions, KAcceptAny)                         \
  FIELD(__VA_ARGS__, SpatialSamplingRateLevel, BdifFaceSpatialSamplingRateLevel, picture.samplingLevel,      \
        In30, KAcceptAny)                                                                                    \
  FIELD(__VA_ARGS__, PostAcquisitionProcessing, BdifFacePostAcquisitionProcessing, picture.processing, In30, \
        CheckProcessing)                                                                                     \
  FIELD(__VA_ARGS__, CrossReference, KUInt16, picture.crossReference, In30, CheckCrossReference)             \
  GETTER(__VA_ARGS__, ImageColorSpace, FcrImageColorSpace, picture.colorSpace, BdifInAllEditions)            \
  GETTER(__VA_ARGS__, VendorImageColorSpace, KUInt8, picture.vendorColorSpace, BdifInAllEditions)            \
  FIELD(__VA_ARGS__, DeviceType, KUInt16, capture.deviceType, BdifInAllEditions, KAcceptAny)                 \
  FIELD(__VA_ARGS__, Quality, KUInt16, picture.quality, In10, CheckQuality)                                  \
  FIELD(__VA_ARGS__, ImageData, HKBuffer, imageData, BdifInAllEditions, KAcceptAny)
FCR_FACE_IMAGE_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, FcrFaceImage, hFaceImage)

// An expression in 1.0, a set of them in 3.0, and for a vendor's own its value, from 0x8000 on.
KResult FcrFaceImageSetExpression(HFcrFaceImage hFaceImage, BdifFaceExpression expression,
                                  BdifFaceExpressionBitMask expressionBitMask, KUInt16 vendorValue);

K_DECLARE_COLLECTION(FcrFaceImage, hFaceImage, QualityBlock, QualityBlocks, BdifQualityBlock);
K_DECLARE_COLLECTION(FcrFaceImage, hFaceImage, FeaturePoint, FeaturePoints, BdifFaceFeaturePoint);
inline constexpr auto& FcrFaceImageAddFeaturePointEx = FcrFaceImageAddFeaturePoint;
inline constexpr auto& FcrFaceImageGetFeaturePointsEx2 = FcrFaceImageGetFeaturePoints;

bool FcrFaceImageAllows(const FcrFaceImage& face, const BdifFaceFeaturePoint& point);
KResult FcrFaceImageValidate(HFcrFaceImage hFaceImage);  // before it is saved
