// One face that was found in an image: where it is, what it looks like and its template.

#pragma once

#include "biometrics/model/KLTemplate.h"
#include "biometrics/samples/KBiometricAttributes.h"
#include "biometrics/samples/KLWorkingData.h"
#include "core/object/KRect.h"
#include "core/services/lists/KCollection.h"

// The quality bytes of a face, with the fields that hold them: how good the image is, and what was estimated.
// clang-format off
#define KL_QUALITIES(row)                                                                     \
  row(Sharpness, sharpness) row(BackgroundUniformity, backgroundUniformity)                   \
  row(GrayscaleDensity, grayscaleDensity) row(Saturation, saturation) row(Contrast, contrast) \
  row(Noise, noise)
#define KL_ESTIMATES(row)                                                                                 \
  row(Age, age) row(GenderConfidence, genderConfidence) row(ExpressionConfidence, expressionConfidence)   \
  row(GlassesConfidence, glassesConfidence) row(GlassesReflectionConfidence, glassesReflectionConfidence) \
  row(DarkGlassesConfidence, darkGlassesConfidence) row(BlinkConfidence, blinkConfidence)                 \
  row(LookingAwayConfidence, lookingAwayConfidence) row(RedEyeConfidence, redEyeConfidence)               \
  row(FaceDarknessConfidence, faceDarknessConfidence)                                                     \
  row(UnnaturalSkinToneConfidence, unnaturalSkinToneConfidence)                                           \
  row(SkinReflectionConfidence, skinReflectionConfidence) row(WashedOutConfidence, washedOutConfidence)   \
  row(PixelationConfidence, pixelationConfidence) row(MouthOpenConfidence, mouthOpenConfidence)           \
  row(BeardConfidence, beardConfidence) row(MustacheConfidence, mustacheConfidence)                       \
  row(HatConfidence, hatConfidence) row(EmotionNeutralConfidence, emotionNeutralConfidence)               \
  row(EmotionAngerConfidence, emotionAngerConfidence)                                                     \
  row(EmotionContemptConfidence, emotionContemptConfidence)                                               \
  row(EmotionDisgustConfidence, emotionDisgustConfidence)                                                 \
  row(EmotionFearConfidence, emotionFearConfidence)                                                       \
  row(EmotionHappinessConfidence, emotionHappinessConfidence)                                             \
  row(EmotionSadnessConfidence, emotionSadnessConfidence)                                                 \
  row(EmotionSurpriseConfidence, emotionSurpriseConfidence)                                               \
  row(EthnicityWhiteConfidence, ethnicityWhiteConfidence)                                                 \
  row(EthnicityBlackConfidence, ethnicityBlackConfidence)                                                 \
  row(EthnicityAsianConfidence, ethnicityAsianConfidence)                                                 \
  row(EthnicityIndianConfidence, ethnicityIndianConfidence)                                               \
  row(EthnicityHispanicConfidence, ethnicityHispanicConfidence)                                           \
  row(FaceMaskConfidence, faceMaskConfidence) row(LivenessConfidence, livenessConfidence)
// clang-format on

struct KLAttributes final : KBiometricAttributes {
  KRef<KLTemplate> faceTemplate;
  KRect boundingRect, tokenImageRect;
  KSingle yaw = 0, pitch = 0, roll = 0;  // degrees
  KLExpression expression = KLExpression::Unspecified;
  KLProperties properties = KLProperties::NotSpecified;
  KGender gender = KGender::Unspecified;
#define KL_BYTE(Name, field) KUInt8 field = kbqUnknown;
  KL_QUALITIES(KL_BYTE)
  KL_ESTIMATES(KL_BYTE)  // the age in years
#undef KL_BYTE
  KLFeaturePoint rightEyeCenter, bothEyesCenter, leftEyeCenter, noseTip, mouthCenter;
  KListOf<KLFeaturePoint> featurePoints, internalFeaturePoints;
  KIcaoWarnings icaoWarnings = KIcaoWarnings::None;
  KInt32 baseFrameIndex = -1;
  KRef<KImage> thumbnail;
  KLivenessAction livenessAction = KLivenessAction::None;
  KUInt8 livenessScore = kbqUnknown;
  KSingle livenessTargetYaw = 0, livenessTargetPitch = 0;

  KSingle tx = 0, ty = 0, tz = 0, centerX = 0, centerY = 0;  // by which it is followed through a stream
  KRef<KImage> originalImage, grayImage;                     // the latter is for who measures the former
  KLWorkingData workingData;

  KLAttributes() { biometricType = KBiometricType::Face; }

  KResult Init() override;
};
using HKLAttributes = KLAttributes*;
K_DECLARE_TYPE(KLAttributes);
inline HKLAttributes KLAttributesOf(HKBiometricAttributes hObject) {  // of a KFace
  return static_cast<HKLAttributes>(hObject);
}

KResult KLAttributesCreate(HKLAttributes* phAttributes);

// The quality byte of a score from 0 to 1. One that is no number has failed.
constexpr KUInt8 KLPercentOf(KSingle score) {
  return score != score ? kbqFailed : KUInt8(score > 0 ? (score < 1 ? score * 100 + 0.5f : 100) : 0);
}

#define KL_PROPERTY(Name, Type)                                           \
  KResult KLAttributesGet##Name(HKLAttributes hAttributes, Type* pValue); \
  KResult KLAttributesSet##Name(HKLAttributes hAttributes, Type value)
#define KL_BYTE_PROPERTY(Name, field) KL_PROPERTY(Name, KUInt8);

// Where it is. Another place resets the findings unless the attributes are updating: processing sets it so.
KL_PROPERTY(BoundingRect, KRect);
KL_PROPERTY(Yaw, KSingle);
KL_PROPERTY(Pitch, KSingle);
KL_PROPERTY(Roll, KSingle);
KL_PROPERTY(TokenImageRect, KRect);
// Other eyes make only the template void.
KL_PROPERTY(RightEyeCenter, KLFeaturePoint);
KL_PROPERTY(BothEyesCenter, KLFeaturePoint);
KL_PROPERTY(LeftEyeCenter, KLFeaturePoint);
// The rest resets nothing.
KL_PROPERTY(NoseTip, KLFeaturePoint);
KL_PROPERTY(MouthCenter, KLFeaturePoint);
K_DECLARE_COLLECTION(KLAttributes, hAttributes, FeaturePoint, FeaturePoints, KLFeaturePoint);
K_DECLARE_COLLECTION(KLAttributes, hAttributes, InternalFeaturePoint, InternalFeaturePoints, KLFeaturePoint);

// What it looks like.
KL_QUALITIES(KL_BYTE_PROPERTY)
KL_ESTIMATES(KL_BYTE_PROPERTY)
KL_PROPERTY(Expression, KLExpression);
KL_PROPERTY(Properties, KLProperties);
KL_PROPERTY(Gender, KGender);
KL_PROPERTY(IcaoWarnings, KIcaoWarnings);

// What a stream of images tells.
KL_PROPERTY(BaseFrameIndex, KInt32);
KL_PROPERTY(LivenessAction, KLivenessAction);
KL_PROPERTY(LivenessScore, KUInt8);
KL_PROPERTY(LivenessTargetYaw, KSingle);
KL_PROPERTY(LivenessTargetPitch, KSingle);
#undef KL_BYTE_PROPERTY
#undef KL_PROPERTY

KResult KLAttributesGetThumbnail(HKLAttributes hAttributes, HKImage* phValue);
KResult KLAttributesSetThumbnail(HKLAttributes hAttributes, HKImage hValue);

// The quality comes with the template. The internal setter is for extraction, which may have none.
KResult KLAttributesGetTemplate(HKLAttributes hAttributes, HKLTemplate* phValue);
KResult KLAttributesSetTemplate(HKLAttributes hAttributes, HKLTemplate hTemplate);
KResult KLAttributesSetTemplateInternal(HKLAttributes hAttributes, HKLTemplate hTemplate);

// Without a grey image one is made of the original.
KResult KLAttributesSetOriginalImage(HKLAttributes hAttributes, HKImage hOriginalImage, HKImage hGrayImage);

// Forgets what was found of the face; with `full`, also where it is and its image.
KResult KLAttributesResetDerived(HKLAttributes hDst, KBoolean full);
// What was found, or only what was estimated. Templates and images stay where they are.
KResult KLAttributesCopyFrom(HKLAttributes hDst, HKLAttributes hSrc, KBoolean estimatedOnly);

// Extraction begins with it: when eyes, mouth or feature points have moved since the working data were made,
// those go, and the quality with them. Detection ends with it (`isFound`): who moves the eyes or the mouth
// afterwards knows better than the feature points that were found.
KResult KLAttributesCheckWorkingData(HKLAttributes hAttributes, KBoolean isFound);
