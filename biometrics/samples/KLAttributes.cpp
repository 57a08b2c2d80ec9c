#include "biometrics/samples/KLAttributes.h"

#include <algorithm>
#include <cmath>

#include "biometrics/samples/KFace.h"
#include "media/image/KImageCopy.h"

namespace {

struct QualityByte {
  KUInt8 KLAttributes::*field;
  const KWChar* name;
};
#define KL_ROW(Name, field) {&KLAttributes::field, u"" #Name},
constexpr QualityByte qualities[] = {KL_QUALITIES(KL_ROW)};
constexpr QualityByte estimates[] = {KL_ESTIMATES(KL_ROW)};
#undef KL_ROW

struct Center {
  KLFeaturePoint KLAttributes::*field;
  const KWChar* name;
  KUInt16 code;
};
constexpr Center centers[] = {
    {&KLAttributes::rightEyeCenter, u"RightEyeCenter", 450},
    {&KLAttributes::bothEyesCenter, u"BothEyesCenter", 1092},
    {&KLAttributes::leftEyeCenter, u"LeftEyeCenter", 449},
    {&KLAttributes::noseTip, u"NoseTip", 403},
    {&KLAttributes::mouthCenter, u"MouthCenter", 615},
};

template <auto field>
KResult GetWorking(HKLAttributes hAttributes, typename member::Out<member::ValueOf<field>>::Type* pValue) {
  return KCopyOut(hAttributes->workingData.*field, pValue);
}
template <auto eye, auto field>
KResult GetEye(HKLAttributes hAttributes, member::ValueOf<field>* pValue) {
  return KCopyOut(hAttributes->workingData.*eye.*field, pValue);
}

#define KL_PROPERTY_OF(Name) KPropertyOf<KLAttributesGet##Name, KLAttributesSet##Name>(u"" #Name)
#define KL_BYTE_PROPERTY_OF(Name, field) KL_PROPERTY_OF(Name).Default(kbqUnknown),

using Working = KLWorkingData;
constexpr KMethod constructors[] = {KMethodOf<KLAttributesCreate>(u"KLAttributesCreate")};
constexpr KMember properties[] = {
    KL_PROPERTY_OF(Template),
    KL_PROPERTY_OF(BoundingRect),
    KL_PROPERTY_OF(Yaw),
    KL_PROPERTY_OF(Pitch),
    KL_PROPERTY_OF(Roll),
    KL_PROPERTY_OF(Expression),
    KL_PROPERTY_OF(Properties),
    KL_QUALITIES(KL_BYTE_PROPERTY_OF)  //
    KL_PROPERTY_OF(RightEyeCenter),
    KL_PROPERTY_OF(BothEyesCenter),
    KL_PROPERTY_OF(LeftEyeCenter),
    KL_PROPERTY_OF(NoseTip),
    KL_PROPERTY_OF(MouthCenter),
    KL_PROPERTY_OF(Gender),
    KL_ESTIMATES(KL_BYTE_PROPERTY_OF)  //
    KL_PROPERTY_OF(BaseFrameIndex)
        .Default(-1),
    KL_PROPERTY_OF(Thumbnail),
    KL_PROPERTY_OF(LivenessAction),
    KL_PROPERTY_OF(LivenessScore).Default(kbqUnknown),
    KL_PROPERTY_OF(LivenessTargetYaw).Range(-90, 90),
    KL_PROPERTY_OF(LivenessTargetPitch).Range(-90, 90),
    KL_PROPERTY_OF(TokenImageRect),
    KL_PROPERTY_OF(IcaoWarnings),
    KFieldOf<&KLAttributes::tx>(u"Tx").Hidden(),
    KFieldOf<&KLAttributes::ty>(u"Ty").Hidden(),
    KFieldOf<&KLAttributes::tz>(u"Tz").Hidden(),
    KFieldOf<&KLAttributes::centerX>(u"CenterX").Hidden(),
    KFieldOf<&KLAttributes::centerY>(u"CenterY").Hidden(),
    KPropertyOf<GetWorking<&Working::status>>(u"InternalStatus").Hidden(),
    KPropertyOf<GetEye<&Working::rightEye, &KLEyePosition::x>>(u"FirstInternalEyeX").Hidden(),
    KPropertyOf<GetEye<&Working::rightEye, &KLEyePosition::y>>(u"FirstInternalEyeY").Hidden(),
    KPropertyOf<GetEye<&Working::rightEye, &KLEyePosition::confidence>>(u"FirstInternalEyeConfidence")
        .Hidden(),
    KPropertyOf<GetEye<&Working::leftEye, &KLEyePosition::x>>(u"SecondInternalEyeX").Hidden(),
    KPropertyOf<GetEye<&Working::leftEye, &KLEyePosition::y>>(u"SecondInternalEyeY").Hidden(),
    KPropertyOf<GetEye<&Working::leftEye, &KLEyePosition::confidence>>(u"SecondInternalEyeConfidence")
        .Hidden(),
    KPropertyOf<GetWorking<&Working::quality>>(u"InternalQuality").Hidden(),
    KPropertyOf<GetWorking<&Working::isQualityFailed>>(u"InternalQualityFailed").Hidden(),
    KPropertyOf<GetWorking<&Working::attributeCrop>>(u"Crop0").Hidden(),
    KPropertyOf<GetWorking<&Working::templateCrop>>(u"Crop2").Hidden(),
};
constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(KLAttributes, FeaturePoint, FeaturePoints),
    K_COLLECTION_OF(KLAttributes, InternalFeaturePoint, InternalFeaturePoints),
};

// Another place in the image shows something else.
template <class V>
KResult Move(HKLAttributes hAttributes, V& field, const V& value, const KWChar* name) {
  if (field == value) return 0;
  KResult result = KSet(hAttributes, field, value, name);
  if (!hAttributes->isUpdating) KKeepFirst(result, KLAttributesResetDerived(hAttributes, false));
  return result;
}

// The template was made with the old eyes.
KResult MoveEye(HKLAttributes hAttributes, KLFeaturePoint& field, const KLFeaturePoint& value,
                const KWChar* name) {
  if (field == value) return 0;
  KResult result = KSet(hAttributes, field, value, name);
  if (hAttributes->isUpdating) return result;
  KKeepFirst(result, KBiometricAttributesRemoveChild(hAttributes, true));
  KKeepFirst(result, KLAttributesSetTemplateInternal(hAttributes, nullptr));
  KKeepFirst(result, KLAttributesSetThumbnail(hAttributes, nullptr));
  return result;
}

KResult SetAngle(HKLAttributes hAttributes, KSingle& field, KSingle value, const KWChar* name) {
  constexpr KSingle epsilon = 0x1p-23f;
  return std::abs(value - field) <= epsilon ? KResult(0) : KSet(hAttributes, field, value, name);
}

// The centres are the right eye, the middle between both, the left eye and the mouth.
KLWorkingData::EyesSource SourceOfCorrectedEyes(const KLWorkingData& before,
                                                const KLFeaturePoint (&centers)[4]) {
  const auto isMoved = [&](KInt32 i) { return before.centers[i] != centers[i]; };
  return isMoved(1)                 ? KLWorkingData::Middle
         : isMoved(0) || isMoved(2) ? KLWorkingData::Eyes
                                    : std::max(before.eyesSource, KLWorkingData::Middle);
}

KUInt8 QualityOf(HKLTemplate hTemplate) {
  if (!hTemplate || hTemplate->records.count == 0) return kbqUnknown;
  const KUInt8 quality = static_cast<HKLRecord>(HKObject(hTemplate->records[0]))->quality;
  return KBiometricQualityIsValid(quality) ? quality : kbqUnknown;  // files may say anything
}

}  // namespace

K_OBJECT_TYPE(KLAttributes, KBiometricAttributes, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KFaceTypeOf)
K_COLLECTION(KLAttributes, hAttributes, FeaturePoint, FeaturePoints, KLFeaturePoint,
             hAttributes->featurePoints)
K_COLLECTION(KLAttributes, hAttributes, InternalFeaturePoint, InternalFeaturePoints, KLFeaturePoint,
             hAttributes->internalFeaturePoints)

KResult KLAttributes::Init() { return KLAttributesResetDerived(this, true); }

KResult KLAttributesCreate(HKLAttributes* phAttributes) {
  K_NOT_NULL(phAttributes);
  return KCreate(phAttributes);
}

#define KL_ACCESS(Name, Type, field, set)                                  \
  KResult KLAttributesGet##Name(HKLAttributes hAttributes, Type* pValue) { \
    K_GET(hAttributes, field, pValue);                                     \
  }                                                                        \
  KResult KLAttributesSet##Name(HKLAttributes hAttributes, Type value) {   \
    K_NOT_NULL(hAttributes);                                               \
    return set(hAttributes, hAttributes->field, value, u"" #Name);         \
  }
#define KL_BYTE_ACCESS(Name, field)                                          \
  KResult KLAttributesGet##Name(HKLAttributes hAttributes, KUInt8* pValue) { \
    K_GET(hAttributes, field, pValue);                                       \
  }                                                                          \
  KResult KLAttributesSet##Name(HKLAttributes hAttributes, KUInt8 value) {   \
    K_NOT_NULL(hAttributes);                                                 \
    K_VALID_QUALITY(value);                                                  \
    return KSet(hAttributes, hAttributes->field, value, u"" #Name);          \
  }
KL_ACCESS(BoundingRect, KRect, boundingRect, Move)
KL_ACCESS(Yaw, KSingle, yaw, Move)
KL_ACCESS(Pitch, KSingle, pitch, Move)
KL_ACCESS(Roll, KSingle, roll, Move)
KL_ACCESS(TokenImageRect, KRect, tokenImageRect, Move)
KL_ACCESS(RightEyeCenter, KLFeaturePoint, rightEyeCenter, MoveEye)
KL_ACCESS(BothEyesCenter, KLFeaturePoint, bothEyesCenter, MoveEye)
KL_ACCESS(LeftEyeCenter, KLFeaturePoint, leftEyeCenter, MoveEye)
KL_ACCESS(NoseTip, KLFeaturePoint, noseTip, KSet)
KL_ACCESS(MouthCenter, KLFeaturePoint, mouthCenter, KSet)
KL_QUALITIES(KL_BYTE_ACCESS)
KL_ESTIMATES(KL_BYTE_ACCESS)
KL_ACCESS(Expression, KLExpression, expression, KSet)
KL_ACCESS(Properties, KLProperties, properties, KSet)
KL_ACCESS(Gender, KGender, gender, KSet)
KL_ACCESS(IcaoWarnings, KIcaoWarnings, icaoWarnings, KSet)
KL_ACCESS(BaseFrameIndex, KInt32, baseFrameIndex, KSet)
KL_ACCESS(LivenessAction, KLivenessAction, livenessAction, KSet)
KL_ACCESS(LivenessScore, KUInt8, livenessScore, KSet)
KL_ACCESS(LivenessTargetYaw, KSingle, livenessTargetYaw, SetAngle)
KL_ACCESS(LivenessTargetPitch, KSingle, livenessTargetPitch, SetAngle)

KResult KLAttributesGetThumbnail(HKLAttributes hAttributes, HKImage* phValue) {
  K_GET(hAttributes, thumbnail, phValue);
}
KResult KLAttributesGetTemplate(HKLAttributes hAttributes, HKLTemplate* phValue) {
  K_GET(hAttributes, faceTemplate, phValue);
}

KResult KLAttributesSetThumbnail(HKLAttributes hAttributes, HKImage hValue) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->thumbnail, KRef<KImage>(hValue), u"Thumbnail");
}

KResult KLAttributesSetTemplate(HKLAttributes hAttributes, HKLTemplate hTemplate) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(hTemplate);
  if (hAttributes->child.Get())
    return KErrorReportW(keInvalidOperation, u"Can not set template for this attribute");
  return KLAttributesSetTemplateInternal(hAttributes, hTemplate);
}

KResult KLAttributesSetTemplateInternal(HKLAttributes hAttributes, HKLTemplate hTemplate) {
  K_NOT_NULL(hAttributes);
  constexpr auto creation = KBiometricOperations::CreateTemplate;
  hAttributes->operationsDone =
      (hAttributes->operationsDone & ~creation) | (hTemplate ? creation : KBiometricOperations::None);
  KResult result = KSet(hAttributes, hAttributes->faceTemplate, KRef<KLTemplate>(hTemplate), u"Template");
  KKeepFirst(result, KBiometricAttributesSetQuality(hAttributes, QualityOf(hTemplate)));
  return result;
}

KResult KLAttributesSetOriginalImage(HKLAttributes hAttributes, HKImage hOriginalImage, HKImage hGrayImage) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(hOriginalImage);
  if (hOriginalImage == hAttributes->originalImage) return 0;
  KRef<KImage> gray(hGrayImage);
  if (!gray) K_TRY(KImageCreateFromImage(kpfGrayscale8U, 0, hOriginalImage, 0, gray.Out()));
  const bool isAnother = hAttributes->originalImage != nullptr;
  hAttributes->originalImage = hOriginalImage;
  hAttributes->grayImage = std::move(gray);
  hAttributes->workingData = {};
  return isAnother ? KLAttributesSetTemplateInternal(hAttributes, nullptr) : KResult(0);
}

KResult KLAttributesResetDerived(HKLAttributes hDst, KBoolean full) {
  K_NOT_NULL(hDst);
  KLAttributes& a = *hDst;
  KResult result = a.featurePoints.Clear();
  const auto reset = [&]<class V>(V& field, const std::type_identity_t<V>& value, const KWChar* name) {
    KKeepFirst(result, KSet(hDst, field, value, name));
  };
  for (const auto& [field, name] : qualities) reset(a.*field, kbqUnknown, name);
  for (const auto& [field, name] : estimates) reset(a.*field, kbqUnknown, name);
  reset(a.livenessScore, kbqUnknown, u"LivenessScore");
  reset(a.expression, KLExpression::Unspecified, u"Expression");
  reset(a.baseFrameIndex, -1, u"BaseFrameIndex");
  reset(a.livenessAction, KLivenessAction::None, u"LivenessAction");
  reset(a.livenessTargetYaw, 0, u"LivenessTargetYaw");
  reset(a.livenessTargetPitch, 0, u"LivenessTargetPitch");
  a.workingData = {};
  a.tx = a.ty = a.tz = 0;  // it isn't followed from there
  KKeepFirst(result, KLAttributesSetTemplateInternal(hDst, nullptr));
  reset(a.thumbnail, nullptr, u"Thumbnail");
  reset(a.icaoWarnings, KIcaoWarnings::None, u"IcaoWarnings");
  if (!full) return result;

  for (const auto& [field, name, code] : centers) reset(a.*field, {code, 0, 0, kbqUnknown}, name);
  reset(a.yaw, 0, u"Yaw");
  reset(a.pitch, 0, u"Pitch");
  reset(a.roll, 0, u"Roll");
  reset(a.boundingRect, {}, u"BoundingRect");
  reset(a.tokenImageRect, {}, u"TokenImageRect");
  a.originalImage = a.grayImage = nullptr;
  KKeepFirst(result, KBiometricAttributesReset(hDst));
  return result;
}

KResult KLAttributesCopyFrom(HKLAttributes hDst, HKLAttributes hSrc, KBoolean estimatedOnly) {
  K_NOT_NULL(hDst);
  K_NOT_NULL(hSrc);
  if (hDst == hSrc) return 0;
  KResult result = 0;
  const auto copy = [&](auto field, const KWChar* name) {
    KKeepFirst(result, KSet(hDst, hDst->*field, hSrc->*field, name));
  };
  if (!estimatedOnly) {
    hDst->workingData = {};  // of another face
    K_TRY(hDst->featurePoints.CopyFrom(hSrc->featurePoints));
    K_TRY(hDst->internalFeaturePoints.CopyFrom(hSrc->internalFeaturePoints));
    KKeepFirst(result, KBiometricAttributesSetQuality(hDst, hSrc->quality));
    KKeepFirst(result, KBiometricAttributesSetDetectionConfidence(hDst, hSrc->detectionConfidence));
    copy(&KLAttributes::boundingRect, u"BoundingRect");
    copy(&KLAttributes::yaw, u"Yaw");
    copy(&KLAttributes::roll, u"Roll");
    copy(&KLAttributes::pitch, u"Pitch");
    for (const auto& [field, name, code] : centers) copy(field, name);
    copy(&KLAttributes::livenessAction, u"LivenessAction");
    copy(&KLAttributes::livenessScore, u"LivenessScore");
    copy(&KLAttributes::livenessTargetYaw, u"LivenessTargetYaw");
    copy(&KLAttributes::livenessTargetPitch, u"LivenessTargetPitch");
    copy(&KLAttributes::tokenImageRect, u"TokenImageRect");
    for (const auto& [field, name] : qualities) copy(field, name);
    copy(&KLAttributes::icaoWarnings, u"IcaoWarnings");
  }
  copy(&KLAttributes::expression, u"Expression");
  copy(&KLAttributes::properties, u"Properties");
  copy(&KLAttributes::gender, u"Gender");
  for (const auto& [field, name] : estimates) copy(field, name);
  return result;
}

KResult KLAttributesCheckWorkingData(HKLAttributes hAttributes, KBoolean isFound) {
  K_NOT_NULL(hAttributes);
  const KLAttributes& a = *hAttributes;
  const KLFeaturePoint centers[] = {a.rightEyeCenter, a.bothEyesCenter, a.leftEyeCenter, a.mouthCenter};
  KLWorkingData& data = hAttributes->workingData;
  const bool hasSamePoints = std::ranges::equal(data.featurePoints, a.featurePoints);
  if (isFound) data.eyesSource = KLWorkingData::FeaturePoints;
  if (data.isPlaced && hasSamePoints && std::ranges::equal(data.centers, centers)) return 0;
  const bool isAnother = data.isPlaced,
             isCorrected = isAnother && !isFound && (hasSamePoints || a.featurePoints.count == 0);
  const KLWorkingData::EyesSource source =
      isCorrected ? SourceOfCorrectedEyes(data, centers) : KLWorkingData::FeaturePoints;
  data = {};
  K_TRY(data.featurePoints.CopyFrom(a.featurePoints));
  std::ranges::copy(centers, data.centers);
  data.eyesSource = source;
  data.isPlaced = true;
  return isAnother ? KBiometricAttributesSetQuality(hAttributes, kbqUnknown) : KResult(0);
}
