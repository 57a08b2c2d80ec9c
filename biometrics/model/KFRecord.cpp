#include "biometrics/model/KFRecord.h"

#include <algorithm>

#include "core/object/KType.h"

namespace {

// What a collection accepts: valid values, and no more than it may hold.
KResult InvalidValue() { return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue"); }
KResult CheckRoom(KInt32 count, KInt32 maxCount, KInt32 replacedIndex) {
  return replacedIndex >= 0 || count < maxCount ? KResult(0) : KErrorReportW(keInvalidOperation);
}
KInt32 MaxPointCount(HKFRecord hRecord) { return hRecord->IsPalm() ? 255 : 15; }
bool IsAngle(KInt32 angle) { return angle >= kfNoAngle && angle <= 255; }

KResult CheckCore(HKFRecord hRecord, const KFCore& value, KInt32 replacedIndex) {
  if (!hRecord->HoldsPoint(value.x, value.y) || !IsAngle(value.angle)) return InvalidValue();
  return CheckRoom(hRecord->cores.count, MaxPointCount(hRecord), replacedIndex);
}
KResult CheckDelta(HKFRecord hRecord, const KFDelta& value, KInt32 replacedIndex) {
  if (!hRecord->HoldsPoint(value.x, value.y) || !IsAngle(value.angle1) || !IsAngle(value.angle2) ||
      !IsAngle(value.angle3))
    return InvalidValue();
  return CheckRoom(hRecord->deltas.count, MaxPointCount(hRecord), replacedIndex);
}
KResult CheckDoubleCore(HKFRecord hRecord, const KFDoubleCore& value, KInt32 replacedIndex) {
  if (!hRecord->HoldsPoint(value.x, value.y)) return InvalidValue();
  return CheckRoom(hRecord->doubleCores.count, MaxPointCount(hRecord), replacedIndex);
}
KResult CheckQualityBlock(HKFRecord hRecord, const KBiometricQualityBlock& value, KInt32 replacedIndex) {
  const KListOf<KBiometricQualityBlock>& blocks = hRecord->qualityBlocks;
  KBoolean isValid;
  K_TRY(KBiometricQualityBlockIsValid(&value, &isValid));
  if (!isValid) return InvalidValue();
  K_TRY(KBiometricQualityBlockCheckUnique(blocks.begin(), blocks.count, value, replacedIndex));
  return CheckRoom(blocks.count, 255, replacedIndex);
}

bool IsRecordPosition(KFPosition value) { return KFPositionIsSingleFinger(value) || KFPositionIsPalm(value); }

KResult CheckPosition(HKFRecord hRecord, KFPosition value) {
  const bool isValid =
      IsRecordPosition(value) && KFPositionIsCompatibleWithImpressionType(value, hRecord->impressionType);
  K_ARGUMENT(isValid, value, keArgumentEnum, "is an invalid enum value");
  return 0;
}

// A record without features may become one of the other kind.
bool IsEmpty(const KFRecord& record) {
  return record.possiblePositions.count + record.cores.count + record.deltas.count +
             record.doubleCores.count + record.subRecords[0]->minutiae.count ==
         0;
}

KResult DropOtherSubRecords(HKFRecord hRecord) {  // than those that count
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    if (!hRecord->Has(i)) K_TRY(KFSubRecordClear(hRecord->subRecords[i]));
  return 0;
}

void SetFlags(KFRecord& record, KUInt32 flags) {
  record.flags |= flags & kfrKeptFlags;
  for (const KRef<KFSubRecord>& subRecord : record.subRecords) subRecord->flags |= flags & kfrKeptFlags;
}

constexpr KMember properties[] = {
    KPropertyOf<KFRecordGetRequiresUpdate, KFRecordSetRequiresUpdate>(u"RequiresUpdate"),
    KPropertyOf<KFRecordGetWidth>(u"Width"),
    KPropertyOf<KFRecordGetHeight>(u"Height"),
    KPropertyOf<KFRecordGetHorzResolution>(u"HorzResolution"),
    KPropertyOf<KFRecordGetVertResolution>(u"VertResolution"),
    KFieldOf<&KFRecord::imageIndex>(u"ImageIndex").Range(-1, KFRecord::maxImageIndex).Default(-1),
    KFieldOf<&KFRecord::globalOrientation>(u"GlobalOrientation").Range(-1, 255).Default(-1),
    KPropertyOf<KFRecordGetPosition, KFRecordSetPosition>(u"Position"),
    KPropertyOf<KFRecordGetImpressionType, KFRecordSetImpressionType>(u"ImpressionType"),
    KPropertyOf<KFRecordGetPatternClass, KFRecordSetPatternClass>(u"PatternClass"),
    KPropertyOf<KFRecordGetQuality, KFRecordSetQuality>(u"Quality"),
    KPropertyOf<KFRecordGetG, KFRecordSetG>(u"G"),
    KPropertyOf<KFRecordGetCbeffProductType, KFRecordSetCbeffProductType>(u"CbeffProductType"),
    KPropertyOf<KFRecordGetRidgeCountsType, KFRecordSetRidgeCountsType>(u"RidgeCountsType"),
    KPropertyOf<KFRecordGetMinutiaFormat, KFRecordSetMinutiaFormat>(u"MinutiaFormat"),
};

constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(KFRecord, Core, Cores),
    K_COLLECTION_OF(KFRecord, Delta, Deltas),
    K_COLLECTION_OF(KFRecord, DoubleCore, DoubleCores),
    K_COLLECTION_OF(KFRecord, QualityBlock, QualityBlocks),
};

}  // namespace

K_OBJECT_TYPE(KFRecord, KObject, .properties = properties, .collections = collections)

KResult KFRecord::Init() {
  for (KRef<KFSubRecord>& subRecord : subRecords) K_TRY(KFSubRecordCreate(this, subRecord.Out()));
  return 0;
}

KResult KFRecord::Close() {
  KResult result = 0;
  for (KRef<KFSubRecord>& subRecord : subRecords) {
    if (!subRecord) continue;
    subRecord->record = nullptr;
    if (subRecord->side) KKeepFirst(result, KObjectOnOwnerChanged(subRecord));  // somebody listens
    KKeepFirst(result, subRecord.Release());
  }
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KFRecord::Clone(HKObject* phClone) {
  K_TRY(KFRecordUpdate(this));
  KRef<KFRecord> clone;
  K_TRY(KFRecordCreateEx(false, width, height, horzResolution, vertResolution, flags, clone.Out()));
  clone->position = position;
  clone->impressionType = impressionType;
  clone->patternClass = patternClass;
  clone->quality = quality;
  clone->g = g;
  clone->cbeffProductType = cbeffProductType;
  clone->subRecordTypes = subRecordTypes;
  clone->ridgeCountsType = ridgeCountsType;
  clone->minutiaFormat = minutiaFormat;
  clone->imageIndex = imageIndex;
  clone->globalOrientation = globalOrientation;
  for (KInt32 i = 0; i < subRecordCount; i++) K_TRY(KFSubRecordCopy(clone->subRecords[i], subRecords[i]));
  K_TRY(clone->cores.CopyFrom(cores));
  K_TRY(clone->deltas.CopyFrom(deltas));
  K_TRY(clone->doubleCores.CopyFrom(doubleCores));
  K_TRY(clone->possiblePositions.CopyFrom(possiblePositions));
  K_TRY(clone->qualityBlocks.CopyFrom(qualityBlocks));
  K_TRY(clone->featureBlocks.CopyFrom(featureBlocks));
  K_TRY(clone->featureData.CopyFrom(featureData));
  clone->hasFingerFeatures = hasFingerFeatures;
  clone->featuresVersion = featuresVersion;
  clone->blockOrientationsWidth = blockOrientationsWidth;
  clone->blockOrientationsHeight = blockOrientationsHeight;
  K_TRY(clone->blockOrientations.CopyFrom(blockOrientations));
  *phClone = clone.Detach();
  return 0;
}

// The last coordinate whose pixel, rounded, lies inside the image.
static KInt32 MaxCoordinate(const KFRecord& record, KInt32 pixelCount, KInt32 resolution) {
  const KInt32 limit = record.CoordinateLimit();
  if (record.flags & KFR_UNBOUNDED_COORDINATES) return limit;
  return std::min(limit, (500 * pixelCount - 251) / resolution);
}
KInt32 KFRecord::MaxX() const { return MaxCoordinate(*this, width, horzResolution); }
KInt32 KFRecord::MaxY() const { return MaxCoordinate(*this, height, vertResolution); }

KResult KFRecordCreateEx(KBoolean isPalm, KUInt16 width, KUInt16 height, KUInt16 horzResolution,
                         KUInt16 vertResolution, KUInt32 flags, HKFRecord* phRecord) {
  if (width == 0 || height == 0 || horzResolution == 0 || vertResolution == 0)
    return KErrorReportW(keArgument);
  K_NOT_NULL(phRecord);
  KRef<KFRecord> record;
  K_TRY(KCreate(record.Out()));
  SetFlags(*record, flags);
  if (isPalm) {
    record->position = KFPosition::UnknownPalm;
    record->impressionType = KFImpressionType::LiveScanPalm;
  }
  record->width = width;
  record->height = height;
  record->horzResolution = horzResolution;
  record->vertResolution = vertResolution;
  *phRecord = record.Detach();
  return 0;
}

KResult KFRecordReset(HKFRecord hRecord) {
  K_NOT_NULL(hRecord);
  KFRecord& r = *hRecord;
  const bool isPalm = r.IsPalm();
  r.requiresUpdate = false;
  r.width = r.height = r.horzResolution = r.vertResolution = 1;
  r.position = isPalm ? KFPosition::UnknownPalm : KFPosition::Unknown;
  r.impressionType = isPalm ? KFImpressionType::LiveScanPalm : KFImpressionType::LiveScanPlain;
  r.patternClass = KFPatternClass::Unknown;
  r.quality = kbqUnknown;
  r.g = 255;
  r.cbeffProductType = 0;
  r.subRecordTypes = KFSubRecordTypes::None;
  r.ridgeCountsType = KFRidgeCountsType::None;
  r.minutiaFormat = KFMinutiaFormat::None;
  r.imageIndex = r.globalOrientation = -1;
  r.blockOrientationsWidth = r.blockOrientationsHeight = 0;
  r.hasFingerFeatures = false;
  r.featuresVersion = 0;
  for (const KRef<KFSubRecord>& subRecord : r.subRecords) K_TRY(KFSubRecordClear(subRecord));
  K_TRY(r.stored.bytes.Clear());
  for (KList* pList : {static_cast<KList*>(&r.cores), static_cast<KList*>(&r.deltas),
                       static_cast<KList*>(&r.doubleCores), static_cast<KList*>(&r.possiblePositions),
                       static_cast<KList*>(&r.qualityBlocks), static_cast<KList*>(&r.blockOrientations),
                       static_cast<KList*>(&r.featureBlocks), static_cast<KList*>(&r.featureData)})
    K_TRY(KListClear(pList));
  return 0;
}

KResult KFRecordUpdate(HKFRecord hRecord) {
  K_NOT_NULL(hRecord);
  for (const KRef<KFSubRecord>& subRecord : hRecord->subRecords) K_TRY(KFSubRecordUpdate(subRecord));
  return 0;
}

KResult KFRecordGetRequiresUpdate(HKFRecord hRecord, KBoolean* pValue) {
  K_GET(hRecord, requiresUpdate, pValue);
}
KResult KFRecordGetWidth(HKFRecord hRecord, KUInt16* pValue) { K_GET(hRecord, width, pValue); }
KResult KFRecordGetHeight(HKFRecord hRecord, KUInt16* pValue) { K_GET(hRecord, height, pValue); }
KResult KFRecordGetHorzResolution(HKFRecord hRecord, KUInt16* pValue) {
  K_GET(hRecord, horzResolution, pValue);
}
KResult KFRecordGetVertResolution(HKFRecord hRecord, KUInt16* pValue) {
  K_GET(hRecord, vertResolution, pValue);
}
KResult KFRecordGetPosition(HKFRecord hRecord, KFPosition* pValue) { K_GET(hRecord, position, pValue); }
KResult KFRecordGetImpressionType(HKFRecord hRecord, KFImpressionType* pValue) {
  K_GET(hRecord, impressionType, pValue);
}
KResult KFRecordGetPatternClass(HKFRecord hRecord, KFPatternClass* pValue) {
  K_GET(hRecord, patternClass, pValue);
}
KResult KFRecordGetQuality(HKFRecord hRecord, KUInt8* pValue) { K_GET(hRecord, quality, pValue); }
KResult KFRecordGetG(HKFRecord hRecord, KUInt8* pValue) { K_GET(hRecord, g, pValue); }
KResult KFRecordGetCbeffProductType(HKFRecord hRecord, KUInt16* pValue) {
  K_GET(hRecord, cbeffProductType, pValue);
}
KResult KFRecordGetRidgeCountsType(HKFRecord hRecord, KFRidgeCountsType* pValue) {
  K_GET(hRecord, ridgeCountsType, pValue);
}
KResult KFRecordGetMinutiaFormat(HKFRecord hRecord, KFMinutiaFormat* pValue) {
  K_GET(hRecord, minutiaFormat, pValue);
}

KResult KFRecordSetRequiresUpdate(HKFRecord hRecord, KBoolean value) {
  K_NOT_NULL(hRecord);
  return KSet(hRecord, hRecord->requiresUpdate, value, u"RequiresUpdate");
}

KResult KFRecordSetPosition(HKFRecord hRecord, KFPosition value) {
  K_NOT_NULL(hRecord);
  K_TRY(CheckPosition(hRecord, value));
  return KSet(hRecord, hRecord->position, value, u"Position");
}

KResult KFRecordSetImpressionType(HKFRecord hRecord, KFImpressionType value) {
  K_NOT_NULL(hRecord);
  if (value == hRecord->impressionType) return 0;
  const auto suits = [=](KFPosition position) {
    return KFPositionIsCompatibleWithImpressionType(position, value);
  };
  K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));
  const bool isPalm = KFImpressionTypeIsPalm(value);
  const bool isKept = suits(hRecord->position);
  const KFPosition position = isKept   ? hRecord->position
                              : isPalm ? KFPosition::UnknownPalm
                                       : KFPosition::Unknown;
  const bool isValid = (isPalm || KFImpressionTypeIsValidFinger(value)) && suits(position) &&
                       (isKept ? std::ranges::all_of(hRecord->possiblePositions, suits) : IsEmpty(*hRecord));
  K_ARGUMENT(isValid, value, keArgumentEnum, "is an invalid enum value");
  hRecord->impressionType = value;
  K_TRY(KSet(hRecord, hRecord->position, position, u"Position"));
  return KObjectOnPropertyChangedW(hRecord, u"ImpressionType");
}

KResult KFRecordSetPatternClass(HKFRecord hRecord, KFPatternClass value) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(KFPatternClassIsValidForPosition(value, hRecord->position), value, keArgumentEnum,
             "is an invalid enum value");
  return KSet(hRecord, hRecord->patternClass, value, u"PatternClass");
}

KResult KFRecordSetQuality(HKFRecord hRecord, KUInt8 value) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(KBiometricQualityIsValid(value), value, keArgumentOutOfRange, "is out of range");
  return KSet(hRecord, hRecord->quality, value, u"Quality");
}

KResult KFRecordSetG(HKFRecord hRecord, KUInt8 value) {
  K_NOT_NULL(hRecord);
  return KSet(hRecord, hRecord->g, value, u"G");
}

bool KFSubRecordTypesAreAllowed(KFSubRecordTypes value, KUInt16 cbeffProductType) {
  using Types = KFSubRecordTypes;
  const KInt32 family = cbeffProductType >> 8;
  return value == Types::None || (value == Types::Inverted && (family == 1 || family == 2)) ||
         (family == 1 &&
          (value == Types::NotFilteredWithInverted || value == Types::NotFilteredAndLightWithInverted));
}

KResult KFRecordSetInternalKind(HKFRecord hRecord, KFSubRecordTypes value) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(KFSubRecordTypesAreAllowed(value, hRecord->cbeffProductType), value, keArgumentEnum,
             "is an invalid enum value");
  hRecord->subRecordTypes = value;
  return DropOtherSubRecords(hRecord);
}

KResult KFRecordSetCbeffProductType(HKFRecord hRecord, KUInt16 value) {
  K_NOT_NULL(hRecord);
  if (!KFSubRecordTypesAreAllowed(hRecord->subRecordTypes, value)) {
    hRecord->subRecordTypes = KFSubRecordTypes::None;
    K_TRY(DropOtherSubRecords(hRecord));
  }
  return KSet(hRecord, hRecord->cbeffProductType, value, u"CbeffProductType");
}

KResult KFRecordSetRidgeCountsType(HKFRecord hRecord, KFRidgeCountsType value) {
  K_NOT_NULL(hRecord);
  K_VALID_ENUM(value);
  if (value == hRecord->ridgeCountsType) return 0;
  const KFRidgeCountsType old = std::exchange(hRecord->ridgeCountsType, value);
  if (!(hRecord->flags & KFR_PACKED_NEIGHBORS)) {
    if (const KResult result = KFRecordUpdate(hRecord); result < 0) {
      hRecord->ridgeCountsType = old;
      return result;
    }
    if (value != KFRidgeCountsType::None) hRecord->requiresUpdate = true;
  }
  return KObjectOnPropertyChangedW(hRecord, u"RidgeCountsType");
}

KResult KFRecordSetMinutiaFormat(HKFRecord hRecord, KFMinutiaFormat value) {
  using Format = KFMinutiaFormat;
  K_NOT_NULL(hRecord);
  K_VALID_ENUM(value);
  for (const KRef<KFSubRecord>& subRecord : hRecord->subRecords) K_TRY(KFSubRecordDecode(subRecord));
  const Format removed = hRecord->minutiaFormat & ~value, added = value & ~hRecord->minutiaFormat;
  for (const KRef<KFSubRecord>& subRecord : hRecord->subRecords)
    for (KFMinutia& minutia : subRecord->minutiae) {
      if (KHas(removed, Format::HasQuality)) minutia.quality = 0;
      if (KHas(removed, Format::HasCurvature)) minutia.curvature = 255;
      if (KHas(removed, Format::HasG)) minutia.g = 255;
    }
  if (added != Format::None) hRecord->requiresUpdate = true;
  return KSet(hRecord, hRecord->minutiaFormat, value, u"MinutiaFormat");
}

K_COLLECTION(KFRecord, hRecord, Core, Cores, KFCore, hRecord->cores, CheckCore)
K_COLLECTION(KFRecord, hRecord, Delta, Deltas, KFDelta, hRecord->deltas, CheckDelta)
K_COLLECTION(KFRecord, hRecord, DoubleCore, DoubleCores, KFDoubleCore, hRecord->doubleCores, CheckDoubleCore)
K_COLLECTION(KFRecord, hRecord, QualityBlock, QualityBlocks, KBiometricQualityBlock, hRecord->qualityBlocks,
             CheckQualityBlock)

KResult KFRecordGetPossiblePositionCount(HKFRecord hRecord, KInt32* pValue) {
  K_GET(hRecord, possiblePositions.count, pValue);
}

KResult KFRecordGetPossiblePosition(HKFRecord hRecord, KInt32 index, KFPosition* pValue) {
  K_NOT_NULL(hRecord);
  return KCollectionGet(hRecord->possiblePositions, index, pValue);
}

KResult KFRecordSetPossiblePosition(HKFRecord hRecord, KInt32 index, KFPosition value) {
  K_NOT_NULL(hRecord);
  K_INDEX(index, hRecord->possiblePositions.count);
  K_TRY(CheckPosition(hRecord, value));
  hRecord->possiblePositions[index] = value;
  return 0;
}

KResult KFRecordGetPossiblePositionsEx(HKFRecord hRecord, KFPosition** parValues, KInt32* pValueCount) {
  K_NOT_NULL(hRecord);
  return KCollectionToArray(hRecord->possiblePositions, parValues, pValueCount);
}

KResult KFRecordAddPossiblePositionEx(HKFRecord hRecord, KFPosition value, KInt32* pIndex) {
  K_NOT_NULL(hRecord);
  const KInt32 index = hRecord->possiblePositions.count;
  K_TRY(KFRecordInsertPossiblePosition(hRecord, index, value));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult KFRecordInsertPossiblePosition(HKFRecord hRecord, KInt32 index, KFPosition value) {
  K_NOT_NULL(hRecord);
  K_TRY(CheckPosition(hRecord, value));
  K_TRY(CheckRoom(hRecord->possiblePositions.count, 255, -1));
  return hRecord->possiblePositions.Insert(index, value);
}

KResult KFRecordRemovePossiblePositionAt(HKFRecord hRecord, KInt32 index) {
  K_NOT_NULL(hRecord);
  return hRecord->possiblePositions.RemoveAt(index);
}

KResult KFRecordClearPossiblePositions(HKFRecord hRecord) {
  K_NOT_NULL(hRecord);
  return hRecord->possiblePositions.Clear();
}

// The minutiae that a record shows are those of its main sub-record.
#define K_MAIN(Operation, Parameters, ...)                                            \
  KResult KFRecord##Operation Parameters {                                            \
    K_NOT_NULL(hRecord);                                                              \
    K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));                                 \
    return KFSubRecord##Operation(hRecord->subRecords[0] __VA_OPT__(, ) __VA_ARGS__); \
  }
K_MAIN(GetMinutiaCount, (HKFRecord hRecord, KInt32* pValue), pValue)
K_MAIN(GetMinutia, (HKFRecord hRecord, KInt32 index, KFMinutia* pValue), index, pValue)
K_MAIN(SetMinutia, (HKFRecord hRecord, KInt32 index, const KFMinutia* pValue), index, pValue)
K_MAIN(GetMinutiaCapacity, (HKFRecord hRecord, KInt32* pValue), pValue)
K_MAIN(SetMinutiaCapacity, (HKFRecord hRecord, KInt32 value), value)
K_MAIN(InsertMinutia, (HKFRecord hRecord, KInt32 index, const KFMinutia* pValue), index, pValue)
K_MAIN(RemoveMinutiaAt, (HKFRecord hRecord, KInt32 index), index)
K_MAIN(ClearMinutiae, (HKFRecord hRecord))
K_MAIN(GetMinutiaNeighborCount, (HKFRecord hRecord, KInt32 minutiaIndex, KInt32* pValue), minutiaIndex,
       pValue)
K_MAIN(GetMinutiaNeighbor, (HKFRecord hRecord, KInt32 minutiaIndex, KInt32 index, KFMinutiaNeighbor* pValue),
       minutiaIndex, index, pValue)
K_MAIN(SetMinutiaNeighbor,
       (HKFRecord hRecord, KInt32 minutiaIndex, KInt32 index, const KFMinutiaNeighbor* pValue), minutiaIndex,
       index, pValue)

KResult KFRecordGetMinutiae(HKFRecord hRecord, KFMinutia** parValues, KInt32* pValueCount) {
  K_NOT_NULL(hRecord);
  K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));
  return KCollectionToArray(hRecord->subRecords[0]->minutiae, parValues, pValueCount);
}

KResult KFRecordAddMinutia(HKFRecord hRecord, const KFMinutia* pValue, KInt32* pIndex) {
  K_NOT_NULL(hRecord);
  K_TRY(KFSubRecordDecode(hRecord->subRecords[0]));
  const KInt32 index = hRecord->subRecords[0]->minutiae.count;
  K_TRY(KFRecordInsertMinutia(hRecord, index, pValue));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult KFRecordGetMinutiaNeighbors(HKFRecord hRecord, KInt32 minutiaIndex, KFMinutiaNeighbor** parValues,
                                    KInt32* pValueCount) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  KFMinutiaNeighbor values[KFNeighbors::capacity];
  const KResult count =
      KFSubRecordGetMinutiaNeighbors(hRecord->subRecords[0], minutiaIndex, values, KFNeighbors::capacity);
  K_TRY(count);
  void* pValues = nullptr;
  K_TRY(KMemoryCopyValuesAlloc(sizeof values[0], nullptr, values, count, &pValues, pValueCount));
  *parValues = static_cast<KFMinutiaNeighbor*>(pValues);
  return 0;
}
