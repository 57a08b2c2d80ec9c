#include "biometrics/samples/KFAttributes.h"

#include "biometrics/samples/KFrictionRidge.h"

namespace {

template <KSizeType index>
KResult GetMetric(HKFAttributes hAttributes, KSingle* pValue) {
  return KCopyOut(hAttributes->nfiq2Metrics[index], pValue);
}
template <KSizeType index>
KResult SetMetric(HKFAttributes hAttributes, KSingle value) {
  hAttributes->nfiq2Metrics[index] = value;
  return 0;
}
template <KSizeType index>
constexpr KMember MetricOf(const KWChar* name) {
  return KPropertyOf<GetMetric<index>, SetMetric<index>>(name).Hidden();
}

constexpr KMethod constructors[] = {KMethodOf<KFAttributesCreateEx>(u"KFAttributesCreateEx")};

constexpr KMember properties[] = {
    KFieldOf<&KFAttributes::fromExtractor>(u"FromExtractor").Hidden(),
    KPropertyOf<KFAttributesGetTemplate, KFAttributesSetTemplateChecked>(u"Template"),
    KPropertyOf<KFAttributesGetImpressionType, KFAttributesSetImpressionType>(u"ImpressionType"),
    KPropertyOf<KFAttributesGetPosition, KFAttributesSetPosition>(u"Position"),
    KPropertyOf<KFAttributesGetImageIndex, KFAttributesSetImageIndex>(u"ImageIndex")
        .Range(-1, K_INT_MAX)
        .Default(-1),
    KPropertyOf<KFAttributesGetBoundingRect, KFAttributesSetBoundingRect>(u"BoundingRect"),
    KPropertyOf<KFAttributesGetRotation, KFAttributesSetRotation>(u"Rotation"),
    KPropertyOf<KFAttributesGetPatternClass, KFAttributesSetPatternClass>(u"PatternClass"),
    KPropertyOf<KFAttributesGetPatternClassConfidence, KFAttributesSetPatternClassConfidence>(
        u"PatternClassConfidence")
        .Default(kbqUnknown),
    MetricOf<0>(u"Nfiq2MetricsOclMu"),
    MetricOf<1>(u"Nfiq2MetricsOclSigma"),
    MetricOf<2>(u"Nfiq2MetricsLcsMu"),
    MetricOf<3>(u"Nfiq2MetricsLcsSigma"),
    MetricOf<4>(u"Nfiq2MetricsFdaMu"),
    MetricOf<5>(u"Nfiq2MetricsFdaSigma"),
    MetricOf<6>(u"Nfiq2MetricsRvuMu"),
    MetricOf<7>(u"Nfiq2MetricsRvuSigma"),
    MetricOf<8>(u"Nfiq2MetricsOflMu"),
    MetricOf<9>(u"Nfiq2MetricsOflSigma"),
    MetricOf<10>(u"Nfiq2MetricsMu"),
    MetricOf<11>(u"Nfiq2MetricsMmb"),
    MetricOf<12>(u"Nfiq2MetricsMinCnt"),
    MetricOf<13>(u"Nfiq2MetricsMinCom"),
    MetricOf<14>(u"Nfiq2MetricsMinMu"),
    MetricOf<15>(u"Nfiq2MetricsMinOcl"),
    MetricOf<16>(u"Nfiq2MetricsArea"),
    MetricOf<17>(u"Nfiq2MetricsCohSum"),
    MetricOf<18>(u"Nfiq2MetricsCohRel"),
    KPropertyOf<KFAttributesGetLivenessConfidence, KFAttributesSetLivenessConfidence>(u"LivenessConfidence")
        .Default(kbqUnknown),
};
constexpr KCollectionMember collections[] = {K_POSSIBLE_POSITIONS_OF(KFAttributes)};

KResult CheckIsFree(HKFAttributes hAttributes, const KWChar* message) {
  return hAttributes->owner.Get() ? KErrorReportW(keInvalidOperation, message) : KResult(0);
}

KResult CheckTemplate(HKFAttributes hAttributes, HKFRecord hRecord) {
  using Operations = KBiometricOperations;
  const KRef<KObject> owner = hAttributes->owner.Get();
  const auto sample = static_cast<HKFrictionRidge>(HKObject(owner));
  const bool isCutOut = KHas(hAttributes->operationsDone, Operations::DetectSegments | Operations::Segment);
  if (isCutOut || (sample && !KFPositionIsPalm(sample->position) && !KFPositionIsOneFinger(sample->position)))
    return KErrorReportW(keInvalidOperation, u"Can not set template for this attribute");
  if (hRecord && hRecord->position != hAttributes->position)
    return KErrorReportW(keInvalidOperation,
                         u"Can not set template for this attribute: positions does not match");
  if (hRecord && hRecord->impressionType != hAttributes->impressionType)
    return KErrorReportW(keInvalidOperation,
                         u"Can not set template for this attribute: impression type does not match");
  return 0;
}

// Another place in the image shows something else.
template <class V>
KResult Move(HKFAttributes hAttributes, V& field, const V& value, const KWChar* name) {
  if (field == value) return 0;
  KResult result = KSet(hAttributes, field, value, name);
  if (!hAttributes->isUpdating) KKeepFirst(result, KFAttributesResetFindings(hAttributes, false));
  return result;
}

}  // namespace

K_OBJECT_TYPE(KFAttributes, KBiometricAttributes, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KFrictionRidgeTypeOf)
K_POSSIBLE_POSITIONS(KFAttributes, hAttributes)

KResult KFAttributesCreateEx(HKFAttributes* phAttributes) {
  K_NOT_NULL(phAttributes);
  return KCreate(phAttributes);
}

KResult KFAttributesCreateInternal(KFImpressionType impressionType, KFPosition position,
                                   HKFAttributes* phAttributes) {
  K_ARGUMENT(KFImpressionTypeIsValid(impressionType), impressionType, keArgumentEnum,
             "is an invalid enum value");
  K_ARGUMENT(KFPositionIsValid(position), position, keArgumentEnum, "is an invalid enum value");
  if (!KFPositionIsCompatibleWithImpressionType(position, impressionType))
    return KErrorReportW(keArgument,
                         u"The specified position is not compatible with the specified impressionType");
  if (!KFPositionIsPrint(position, impressionType))
    return KErrorReportW(keArgument, u"The specified position is not supported (it is not finger or palm)",
                         u"position");
  K_NOT_NULL(phAttributes);
  KRef<KFAttributes> attributes;
  K_TRY(KCreate(attributes.Out()));
  K_TRY(KBiometricAttributesInit(attributes,
                                 KFPositionIsPalm(position) ? KBiometricType::Palm : KBiometricType::Finger));
  attributes->impressionType = impressionType;
  attributes->position = position;
  *phAttributes = attributes.Detach();
  return 0;
}

KResult KFAttributesGetTemplate(HKFAttributes hAttributes, HKFRecord* phValue) {
  K_GET(hAttributes, record, phValue);
}
KResult KFAttributesGetImpressionType(HKFAttributes hAttributes, KFImpressionType* pValue) {
  K_GET(hAttributes, impressionType, pValue);
}
KResult KFAttributesGetPosition(HKFAttributes hAttributes, KFPosition* pValue) {
  K_GET(hAttributes, position, pValue);
}
KResult KFAttributesGetImageIndex(HKFAttributes hAttributes, KInt32* pValue) {
  K_GET(hAttributes, imageIndex, pValue);
}
KResult KFAttributesGetBoundingRect(HKFAttributes hAttributes, KRect* pValue) {
  K_GET(hAttributes, boundingRect, pValue);
}
KResult KFAttributesGetRotation(HKFAttributes hAttributes, KSingle* pValue) {
  K_GET(hAttributes, rotation, pValue);
}
KResult KFAttributesGetPatternClass(HKFAttributes hAttributes, KFPatternClass* pValue) {
  K_GET(hAttributes, patternClass, pValue);
}
KResult KFAttributesGetPatternClassConfidence(HKFAttributes hAttributes, KUInt8* pValue) {
  K_GET(hAttributes, patternClassConfidence, pValue);
}
KResult KFAttributesGetLivenessConfidence(HKFAttributes hAttributes, KUInt8* pValue) {
  K_GET(hAttributes, livenessConfidence, pValue);
}

KResult KFAttributesSetImpressionType(HKFAttributes hAttributes, KFImpressionType value) {
  K_NOT_NULL(hAttributes);
  if (value == hAttributes->impressionType) return 0;
  K_TRY(CheckIsFree(hAttributes, u"Can not change owned attributes impression"));
  return KFAttributesSetImpressionTypeInternal(hAttributes, value);
}

KResult KFAttributesSetImpressionTypeInternal(HKFAttributes hAttributes, KFImpressionType value) {
  K_NOT_NULL(hAttributes);
  K_VALID(KFImpressionTypeIsValid(value), value);
  if (value == hAttributes->impressionType) return 0;
  if (hAttributes->record) K_TRY(KFRecordSetImpressionType(hAttributes->record, value));
  return KSet(hAttributes, hAttributes->impressionType, value, u"ImpressionType");
}

KResult KFAttributesSetPosition(HKFAttributes hAttributes, KFPosition value) {
  K_NOT_NULL(hAttributes);
  if (value == hAttributes->position) return 0;
  K_TRY(CheckIsFree(hAttributes, u"Can not change owned attributes position"));
  return KFAttributesSetPositionInternal(hAttributes, value);
}

KResult KFAttributesSetPositionInternal(HKFAttributes hAttributes, KFPosition value) {
  K_NOT_NULL(hAttributes);
  K_VALID(KFPositionIsValid(value), value);
  if (value == hAttributes->position) return 0;
  if (hAttributes->record) K_TRY(KFRecordSetPosition(hAttributes->record, value));
  return KSet(hAttributes, hAttributes->position, value, u"Position");
}

KResult KFAttributesSetImageIndex(HKFAttributes hAttributes, KInt32 value) {
  K_NOT_NULL(hAttributes);
  K_ARGUMENT(value >= -1, value, keArgumentOutOfRange, "is less than minus one");
  return KSet(hAttributes, hAttributes->imageIndex, value, u"ImageIndex");
}

KResult KFAttributesSetBoundingRect(HKFAttributes hAttributes, const KRect& value) {
  K_NOT_NULL(hAttributes);
  return Move(hAttributes, hAttributes->boundingRect, value, u"BoundingRect");
}

KResult KFAttributesSetRotation(HKFAttributes hAttributes, KSingle value) {
  K_NOT_NULL(hAttributes);
  return Move(hAttributes, hAttributes->rotation, value, u"Rotation");
}

KResult KFAttributesResetFindings(HKFAttributes hAttributes, KBoolean resetGeometry) {
  K_NOT_NULL(hAttributes);
  KFAttributes& a = *hAttributes;
  KResult result = KFAttributesSetTemplate(&a, nullptr);  // first: others may have it and its values
  KKeepFirst(result, KSet(&a, a.patternClass, KFPatternClass::Unknown, u"PatternClass"));
  KKeepFirst(result, KSet(&a, a.patternClassConfidence, kbqUnknown, u"PatternClassConfidence"));
  KKeepFirst(result, KFAttributesSetNfiq2Metrics(&a, {}));
  KKeepFirst(result, KSet(&a, a.livenessConfidence, kbqUnknown, u"LivenessConfidence"));
  if (resetGeometry) {
    KKeepFirst(result, KSet(&a, a.boundingRect, {}, u"BoundingRect"));
    KKeepFirst(result, KSet(&a, a.rotation, 0, u"Rotation"));
  }
  KKeepFirst(result, KBiometricAttributesReset(&a));
  return result;
}

KResult KFAttributesSetTemplate(HKFAttributes hAttributes, HKFRecord hRecord) {
  K_NOT_NULL(hAttributes);
  KUInt8 quality = kbqUnknown, nfiq1 = kbqUnknown, nfiq2 = kbqUnknown;
  if (hRecord) {
    if (KBiometricQualityIsValid(hRecord->quality)) quality = hRecord->quality;  // files may say anything
    K_TRY(KFRecordGetNfiq(hRecord, nfiqVersion1, &nfiq1));
    K_TRY(KFRecordGetNfiq(hRecord, nfiqVersion2, &nfiq2));
  }
  hAttributes->nfiq1 = nfiq1;
  hAttributes->nfiq2 = nfiq2;
  KResult result = KSet(hAttributes, hAttributes->record, KRef<KFRecord>(hRecord), u"Template");
  KKeepFirst(result, KBiometricAttributesSetQuality(hAttributes, quality));
  return result;
}

KResult KFAttributesSetTemplateChecked(HKFAttributes hAttributes, HKFRecord hRecord) {
  K_NOT_NULL(hAttributes);
  K_TRY(CheckTemplate(hAttributes, hRecord));
  const KResult result = KFAttributesSetTemplate(hAttributes, hRecord);
  if (hAttributes->isUpdating) return result;
  hAttributes->fromExtractor = false;
  if (hRecord)
    hAttributes->operationsDone = hAttributes->operationsDone | KBiometricOperations::CreateTemplate;
  return result;
}

KResult KFAttributesSetInternalValue(HKFAttributes hAttributes, KBoolean value) {
  K_NOT_NULL(hAttributes);
  hAttributes->fromExtractor = value;
  return 0;
}

KResult KFAttributesSetPatternClass(HKFAttributes hAttributes, KFPatternClass value) {
  K_NOT_NULL(hAttributes);
  K_ARGUMENT(KFPatternClassIsValidForPosition(value, hAttributes->position), value, keArgumentEnum,
             "is an invalid enum value");
  if (hAttributes->record) K_TRY(KFRecordSetPatternClass(hAttributes->record, value));
  return KSet(hAttributes, hAttributes->patternClass, value, u"PatternClass");
}

KResult KFAttributesSetPatternClassConfidence(HKFAttributes hAttributes, KUInt8 value) {
  K_NOT_NULL(hAttributes);
  K_VALID_QUALITY(value);
  return KSet(hAttributes, hAttributes->patternClassConfidence, value, u"PatternClassConfidence");
}

KResult KFAttributesSetLivenessConfidence(HKFAttributes hAttributes, KUInt8 value) {
  K_NOT_NULL(hAttributes);
  K_VALID_QUALITY(value);
  return KSet(hAttributes, hAttributes->livenessConfidence, value, u"LivenessConfidence");
}

KResult KFAttributesGetNfiq(HKFAttributes hAttributes, KUInt16 nfiqVersion, KUInt8* pValue) {
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pValue);
  K_TRY(NfiqCheckVersion(nfiqVersion));
  *pValue = nfiqVersion == nfiqVersion1 ? hAttributes->nfiq1 : hAttributes->nfiq2;
  return 0;
}

KResult KFAttributesSetNfiq(HKFAttributes hAttributes, KUInt16 nfiqVersion, KUInt8 score) {
  K_NOT_NULL(hAttributes);
  KBoolean isValid;
  K_TRY(NfiqScoreIsValid(nfiqVersion, score, &isValid));
  const bool isFirst = nfiqVersion == nfiqVersion1;
  if (!isValid) return KErrorReportW(keArgument, isFirst ? u"Invalid NFIQ1 score" : u"Invalid NFIQ2 score");
  KUInt8& current = isFirst ? hAttributes->nfiq1 : hAttributes->nfiq2;
  if (score == current) return 0;
  if (hAttributes->record) K_TRY(KFRecordSetNfiq(hAttributes->record, nfiqVersion, score));
  current = score;
  return 0;
}

KResult KFAttributesSetNfiq2Metrics(HKFAttributes hAttributes, const Nfiq2Metrics& metrics) {
  K_NOT_NULL(hAttributes);
  return KSet(hAttributes, hAttributes->nfiq2Metrics, metrics, u"Nfiq2Metrics");
}
