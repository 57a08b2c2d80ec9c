#include "biometrics/samples/KEAttributes.h"

#include "biometrics/samples/KIris.h"

namespace {

using Attributes = KEAttributes;

struct MeasureRow {
  const KWChar* name;
  KUInt8 highest;
};
#define K_MEASURE_ROW(Name, highest) {u"" #Name, highest},
constexpr MeasureRow measureRows[] = {K_EYE_MEASURES(K_MEASURE_ROW)};

KResult SetMeasure(HKEAttributes hAttributes, Attributes::Measure measure, KUInt8 value) {
  K_NOT_NULL(hAttributes);
  const MeasureRow& row = measureRows[measure];
  K_ARGUMENT(value <= row.highest || value >= kbqUnknown, value, keArgumentOutOfRange, "is out of range");
  return KSet(hAttributes, hAttributes->measures[measure], value, row.name);
}

constexpr KMethod constructors[] = {KMethodOf<KEAttributesCreateEx>(u"KEAttributesCreateEx")};

#define K_MEASURE_OF(Name, highest) \
  KPropertyOf<KEAttributesGet##Name, KEAttributesSet##Name>(u"" #Name).Default(kbqUnknown),
constexpr KMember properties[] = {
    KPropertyOf<KEAttributesGetPosition, KEAttributesSetPosition>(u"Position"),
    KPropertyOf<KEAttributesGetBoundingRect, KEAttributesSetBoundingRect>(u"BoundingRect"),
    KPropertyOf<KEAttributesGetCropRect, KEAttributesSetCropRect>(u"CropRect"),
    KPropertyOf<KEAttributesGetTemplate, KEAttributesSetTemplate>(u"Template"),
    KPropertyOf<KEAttributesGetImageIndex, KEAttributesSetImageIndex>(u"ImageIndex")
        .Range(-1, K_INT_MAX)
        .Default(-1),
    K_EYE_MEASURES(K_MEASURE_OF)
        KPropertyOf<KEAttributesGetIsInnerBoundaryAvailable>(u"IsInnerBoundaryAvailable"),
    KPropertyOf<KEAttributesGetIsOuterBoundaryAvailable>(u"IsOuterBoundaryAvailable"),
};

#define K_BOUNDARY_OF(Side)                                                         \
  K_COLLECTION_OF(KEAttributes, Side##BoundaryPoint, Side##BoundaryPoints)          \
      .Changed(KEventOf<KEAttributesAdd##Side##BoundaryPointsCollectionChanged,     \
                        KEAttributesRemove##Side##BoundaryPointsCollectionChanged>( \
          u"" #Side "BoundaryPointsCollectionChanged"))
constexpr KCollectionMember collections[] = {K_BOUNDARY_OF(Inner), K_BOUNDARY_OF(Outer)};

KResult CheckIsEye(KEPosition position, const KWChar* parameter) {
  return KEPositionIsBoth(position)
             ? KErrorReportW(keArgument, u"The specified position is not the eye", parameter)
             : KResult(0);
}

KResult CheckTemplate(HKEAttributes hAttributes, HKERecord hRecord) {
  if (hRecord->position != hAttributes->position)
    return KErrorReportW(keInvalidOperation,
                         u"Can not set template for this attribute: positions does not match");
  KInt32 objectCount = 0;
  if (const KRef<KObject> iris = hAttributes->owner.Get())
    K_TRY(KIrisGetObjectCount(static_cast<HKIris>(HKObject(iris)), &objectCount));
  if (KHas(hAttributes->operationsDone, KBiometricOperations::Segment) || objectCount > 1 ||
      hAttributes->child.Get())
    return KErrorReportW(keInvalidOperation, u"Can not set template for this attribute");
  return 0;
}

KResult ResetFindings(HKEAttributes hAttributes) {
  KResult result = KEAttributesAttachTemplate(hAttributes, nullptr);  // first: others may have it
  for (KEBoundary* pBoundary : {&hAttributes->inner, &hAttributes->outer})
    KKeepFirst(result, pBoundary->points.Clear());
  for (KInt32 i = 0; i < Attributes::MeasureCount; i++)
    KKeepFirst(result, SetMeasure(hAttributes, Attributes::Measure(i), kbqUnknown));
  KKeepFirst(result, KBiometricAttributesReset(hAttributes));
  return result;
}

KResult Move(HKEAttributes hAttributes, KRect& field, const KRect& value, const KWChar* name) {
  if (field == value) return 0;
  KResult result = KSet(hAttributes, field, value, name);
  if (!hAttributes->isUpdating) KKeepFirst(result, ResetFindings(hAttributes));
  return result;
}

KResult SetPoint(HKEAttributes hAttributes, KEBoundary& boundary, KInt32 index, const KPoint* pValue) {
  K_INDEX(index, boundary.points.count);
  K_NOT_NULL(pValue);
  const KPoint value = *pValue, old = std::exchange(boundary.points[index], value);
  return KObjectRaiseItemChanged(hAttributes, index, &value, &old, &boundary.pointsChanged);
}

KResult InsertPoint(HKEAttributes hAttributes, KEBoundary& boundary, KInt32 index, const KPoint* pValue) {
  K_IN_RANGE(index, 0, boundary.points.count);
  K_NOT_NULL(pValue);
  const KPoint value = *pValue;
  K_TRY(boundary.points.Insert(index, value));
  return KObjectRaiseItemAdded(hAttributes, index, &value, &boundary.pointsChanged);
}

KResult RemovePoint(HKEAttributes hAttributes, KEBoundary& boundary, KInt32 index) {
  K_INDEX(index, boundary.points.count);
  const KPoint old = boundary.points[index];
  K_TRY(boundary.points.RemoveAt(index));
  return KObjectRaiseItemRemoved(hAttributes, index, &old, &boundary.pointsChanged);
}

KResult ClearPoints(HKEAttributes hAttributes, KEBoundary& boundary) {
  if (boundary.points.count == 0) return 0;
  K_TRY(boundary.points.Clear());
  return KObjectRaiseReset(hAttributes, &boundary.pointsChanged);
}

}  // namespace

K_OBJECT_TYPE(KEAttributes, KBiometricAttributes, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KIrisTypeOf)

KResult KEAttributes::Init() {
  constexpr KInt32 usualCount = 32;
  K_TRY(KBiometricAttributes::Init());
  K_TRY(KListSetCapacity(&inner.points, usualCount));
  return KListSetCapacity(&outer.points, usualCount);
}

KResult KEAttributesCreate(KEPosition position, HKEAttributes* phAttributes) {
  K_VALID_ENUM(position);
  K_TRY(CheckIsEye(position, u"position"));
  K_NOT_NULL(phAttributes);
  K_TRY(KCreate(phAttributes));
  (*phAttributes)->position = position;
  return 0;
}

KResult KEAttributesCreateEx(HKEAttributes* phAttributes) {
  return KEAttributesCreate(KEPosition::Unknown, phAttributes);
}

KResult KEAttributesGetPosition(HKEAttributes hAttributes, KEPosition* pValue) {
  K_GET(hAttributes, position, pValue);
}
KResult KEAttributesGetImageIndex(HKEAttributes hAttributes, KInt32* pValue) {
  K_GET(hAttributes, imageIndex, pValue);
}
KResult KEAttributesGetBoundingRect(HKEAttributes hAttributes, KRect* pValue) {
  K_GET(hAttributes, boundingRect, pValue);
}
KResult KEAttributesGetCropRect(HKEAttributes hAttributes, KRect* pValue) {
  K_GET(hAttributes, cropRect, pValue);
}
KResult KEAttributesGetTemplate(HKEAttributes hAttributes, HKERecord* phValue) {
  K_GET(hAttributes, record, phValue);
}

KResult KEAttributesSetPosition(HKEAttributes hAttributes, KEPosition value) {
  K_VALID_ENUM(value);
  K_TRY(CheckIsEye(value, u"value"));
  K_NOT_NULL(hAttributes);
  if (value == hAttributes->position) return 0;
  if (hAttributes->owner.Get())
    return KErrorReportW(
        keInvalidOperation,
        u"Can not change attribute position because attributes are already owned by another object");
  return KEAttributesSetPositionInternal(hAttributes, value);
}

KResult KEAttributesSetPositionInternal(HKEAttributes hAttributes, KEPosition value) {
  K_NOT_NULL(hAttributes);
  K_VALID(KEPositionIsValid(value), value);
  if (value == hAttributes->position) return 0;
  if (hAttributes->record) K_TRY(KERecordSetPosition(hAttributes->record, value));
  return KSet(hAttributes, hAttributes->position, value, u"Position");
}

KResult KEAttributesSetImageIndex(HKEAttributes hAttributes, KInt32 value) {
  K_NOT_NULL(hAttributes);
  K_ARGUMENT(value >= -1, value, keArgumentOutOfRange, "is less than minus one");
  return KSet(hAttributes, hAttributes->imageIndex, value, u"ImageIndex");
}

KResult KEAttributesSetBoundingRect(HKEAttributes hAttributes, const KRect& value) {
  K_NOT_NULL(hAttributes);
  return Move(hAttributes, hAttributes->boundingRect, value, u"BoundingRect");
}

KResult KEAttributesSetCropRect(HKEAttributes hAttributes, const KRect& value) {
  K_NOT_NULL(hAttributes);
  return Move(hAttributes, hAttributes->cropRect, value, u"CropRect");
}

KResult KEAttributesSetTemplate(HKEAttributes hAttributes, HKERecord hValue) {
  K_NOT_NULL(hValue);
  K_NOT_NULL(hAttributes);
  K_TRY(CheckTemplate(hAttributes, hValue));
  KResult result = KEAttributesAttachTemplate(hAttributes, hValue);
  KKeepFirst(result, KBiometricAttributesAddOperations(hAttributes, KBiometricOperations::CreateTemplate));
  return result;
}

KResult KEAttributesAttachTemplate(HKEAttributes hAttributes, HKERecord hRecord) {
  K_NOT_NULL(hAttributes);
  if (hRecord == hAttributes->record) return 0;
  KUInt8 quality = kbqUnknown;
  if (hRecord && KBiometricQualityIsValid(hRecord->quality))
    quality = hRecord->quality;  // files may say anything
  KResult result = KSet(hAttributes, hAttributes->record, KRef<KERecord>(hRecord), u"Template");
  KKeepFirst(result, KBiometricAttributesSetQuality(hAttributes, quality));
  return result;
}

#define K_MEASURE(Name, highest)                                             \
  KResult KEAttributesGet##Name(HKEAttributes hAttributes, KUInt8* pValue) { \
    K_GET(hAttributes, measures[KEAttributes::Name], pValue);                \
  }                                                                          \
  KResult KEAttributesSet##Name(HKEAttributes hAttributes, KUInt8 value) {   \
    return SetMeasure(hAttributes, KEAttributes::Name, value);               \
  }
K_EYE_MEASURES(K_MEASURE)

// Those of K_COLLECTION, which here tell the listeners.
#define K_BOUNDARY(Side, boundary)                                                                        \
  KResult KEAttributesGetIs##Side##BoundaryAvailable(HKEAttributes hAttributes, KBoolean* pValue) {       \
    K_NOT_NULL(pValue);                                                                                   \
    K_NOT_NULL(hAttributes);                                                                              \
    *pValue = hAttributes->boundary.points.count > 0;                                                     \
    return 0;                                                                                             \
  }                                                                                                       \
  KResult KEAttributesGet##Side##BoundaryPointCount(HKEAttributes hAttributes, KInt32* pValue) {          \
    K_GET(hAttributes, boundary.points.count, pValue);                                                    \
  }                                                                                                       \
  KResult KEAttributesGet##Side##BoundaryPoint(HKEAttributes hAttributes, KInt32 index, KPoint* pValue) { \
    K_NOT_NULL(hAttributes);                                                                              \
    return KCollectionGet(hAttributes->boundary.points, index, pValue);                                   \
  }                                                                                                       \
  KResult KEAttributesGet##Side##BoundaryPoints(HKEAttributes hAttributes, KPoint** parValues,            \
                                                KInt32* pValueCount) {                                    \
    K_NOT_NULL(hAttributes);                                                                              \
    return KCollectionToArray(hAttributes->boundary.points, parValues, pValueCount);                      \
  }                                                                                                       \
  KResult KEAttributesGet##Side##BoundaryPointCapacity(HKEAttributes hAttributes, KInt32* pValue) {       \
    K_GET(hAttributes, boundary.points.capacity, pValue);                                                 \
  }                                                                                                       \
  KResult KEAttributesSet##Side##BoundaryPointCapacity(HKEAttributes hAttributes, KInt32 value) {         \
    K_NOT_NULL(hAttributes);                                                                              \
    return KListSetCapacity(&hAttributes->boundary.points, value);                                        \
  }                                                                                                       \
  KResult KEAttributesSet##Side##BoundaryPoint(HKEAttributes hAttributes, KInt32 index,                   \
                                               const KPoint* pValue) {                                    \
    K_NOT_NULL(hAttributes);                                                                              \
    return SetPoint(hAttributes, hAttributes->boundary, index, pValue);                                   \
  }                                                                                                       \
  KResult KEAttributesAdd##Side##BoundaryPoint(HKEAttributes hAttributes, const KPoint* pValue,           \
                                               KInt32* pIndex) {                                          \
    K_NOT_NULL(hAttributes);                                                                              \
    const KInt32 index = hAttributes->boundary.points.count;                                              \
    K_TRY(InsertPoint(hAttributes, hAttributes->boundary, index, pValue));                                \
    if (pIndex) *pIndex = index;                                                                          \
    return 0;                                                                                             \
  }                                                                                                       \
  KResult KEAttributesInsert##Side##BoundaryPoint(HKEAttributes hAttributes, KInt32 index,                \
                                                  const KPoint* pValue) {                                 \
    K_NOT_NULL(hAttributes);                                                                              \
    return InsertPoint(hAttributes, hAttributes->boundary, index, pValue);                                \
  }                                                                                                       \
  KResult KEAttributesRemove##Side##BoundaryPointAt(HKEAttributes hAttributes, KInt32 index) {            \
    K_NOT_NULL(hAttributes);                                                                              \
    return RemovePoint(hAttributes, hAttributes->boundary, index);                                        \
  }                                                                                                       \
  KResult KEAttributesClear##Side##BoundaryPoints(HKEAttributes hAttributes) {                            \
    K_NOT_NULL(hAttributes);                                                                              \
    return ClearPoints(hAttributes, hAttributes->boundary);                                               \
  }                                                                                                       \
  K_COLLECTION_CHANGED(KEAttributes, hAttributes, Side##BoundaryPoints, hAttributes->boundary.pointsChanged)
K_BOUNDARY(Inner, inner)
K_BOUNDARY(Outer, outer)
