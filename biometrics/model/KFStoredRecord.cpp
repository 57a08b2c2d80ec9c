#include "biometrics/model/KFStoredRecord.h"

#include <algorithm>

#include "biometrics/model/KFRecordQuality.h"
#include "biometrics/model/KFStoredRidgeCounts.h"

namespace {

using Format = KFMinutiaFormat;
using Type = KFRidgeCountsType;

constexpr KInt32 maxListCount = 255;

// An extension block begins with a tag, its version, its length and that of its header.
constexpr KInt32 blockHeaderSize = 7, featureHeaderSize = 10, featureDataSize = 128;
constexpr KUInt16 featureTag = 'C' | 'N' << 8, fieldsTag = 'O' | 'P' << 8, fieldsVersion = 0x0100;
constexpr KUInt16 fingerFeaturesVersion = 0x0101;

constexpr KInt32 fieldHeaderSize = 4;
constexpr KUInt16 imageIndexField = 1, globalOrientationField = 2;

KInt32 ExtensionFieldsSize(const KFRecord& record) {
  return (fieldHeaderSize + 1) * ((record.imageIndex != -1) + (record.globalOrientation != -1));
}

void PutField(KUInt16 type, KInt32 value, KFByteWriter& out) {
  if (value == -1) return;
  out.Put<KUInt16>(type);
  out.Put<KUInt16>(1);
  out.Put<KUInt8>(KUInt8(value));
}

KResult LoadFeatureBlock(KFRecord& record, KUInt16 version, std::span<const KUInt8> block) {
  const KSizeType headerSize = block[blockHeaderSize - 1];
  if (headerSize < featureHeaderSize || block.size() < featureHeaderSize) return KErrorReportW(keFormat);
  const KSizeType dataSize = KFBytesAt<KUInt16>(&block[8]);
  if (headerSize + dataSize > block.size()) return KErrorReportW(keFormat);
  K_TRY(KFRecordAddFeatureBlock(&record, version, block[7], block.subspan(headerSize, dataSize)));
  record.hasFingerFeatures = version == fingerFeaturesVersion;
  record.featuresVersion = std::max<KInt32>(record.featuresVersion, version);
  return 0;
}

KResult LoadExtensionBlock(KFRecord& record, KFByteReader& in) {
  K_TRY(in.Need(blockHeaderSize, nullptr, keEndOfStream));
  const KUInt16 tag = KFBytesAt<KUInt16>(in.at), version = KFBytesAt<KUInt16>(in.at + 2),
                size = KFBytesAt<KUInt16>(in.at + 4);
  if (size < blockHeaderSize) return KErrorReportW(keFormat);
  K_TRY(in.Need(size, nullptr, keEndOfStream));
  const std::span block(in.Take(size), size);
  if (tag == featureTag) return LoadFeatureBlock(record, version, block);
  if (tag != fieldsTag) return 0;  // of a later version
  const KSizeType headerSize = block[blockHeaderSize - 1];
  if (headerSize < blockHeaderSize || headerSize > size) return KErrorReportW(keFormat);
  return KFRecordReadExtensionFields(&record, &block[0] + headerSize, size - headerSize);
}

KResult LoadQualityBlock(KFRecord& record, KFByteReader& in) {
  KBiometricQualityBlock block;
  block.score = in.Get<KUInt8>();
  block.vendorId = in.Get<KUInt16>();
  block.algorithmId = in.Get<KUInt16>();
  KBoolean isValid;
  K_TRY(KBiometricQualityBlockIsValid(&block, &isValid));
  if (!isValid) return KErrorReportW(keFormat, u"KFRecord stored quality block is invalid");
  if (record.stored.major == 2 && block.vendorId == nfiq1VendorId && block.algorithmId == nfiq1AlgorithmId) {
    K_TRY(NfiqScoreIsValid(nfiqVersion1, block.score, &isValid));
    if (!isValid)
      return KErrorReportW(keFormat,
                           u"KFRecord stored quality block contains NFIQ1 score with invalid value");
  }
  return record.qualityBlocks.Add(block);
}

// A position of the record's kind; only version 3 knows palms.
bool IsPossiblePosition(const KFRecord& record, KFPosition position) {
  return (KFPositionIsSingleFinger(position) || (record.stored.major == 3 && KFPositionIsPalm(position))) &&
         KFPositionIsCompatibleWithImpressionType(position, record.impressionType);
}

// Ridge counts without indexes belong to the neighbours that the rule finds.
KResult DecodeRidgeCounts(KFSubRecord& subRecord, const KFStoredFormat& format) {
  const Type type = format.hasRidgeCounts ? format.ridgeCountsType : Type::None;
  const KInt32 alignment = format.major == 3 ? 4 : 1;
  if (format.hasRidgeCounts)
    K_TRY(
        KFStoredRidgeCountsLoad(subRecord, type, alignment,
                                {subRecord.stored.ridgeCounts, KSizeType(subRecord.stored.ridgeCountsSize)}));
  subRecord.neighborsType = type;
  subRecord.areNeighborsCurrent = !(subRecord.flags & KFR_PACKED_NEIGHBORS);
  if (!subRecord.areNeighborsCurrent || KFRidgeCountsTypeGetSectorCount(type) == 0 ||
      KFRidgeCountsTypeHasIndexes(type))
    return 0;
  K_TRY(KFSubRecordSetRidgeCountsType(&subRecord, type));
  KFSubRecordFillEmptyRidgeCounts(&subRecord);
  return 0;
}

KResult Decode(KFSubRecord& subRecord, const KFStoredFormat& format) {
  K_TRY(subRecord.minutiae.SetCount(subRecord.stored.count));
  K_TRY(KFSubRecordEmptyNeighbors(&subRecord));
  const auto decode = format.major == 2 ? KFMinutiaeDecodeV2 : KFMinutiaeDecodeV3;
  if (!decode(format, subRecord)) return KErrorReportW(keFormat);
  if (format.flags & (KFR_SKIP_QUALITIES | KFR_SKIP_CURVATURES | KFR_SKIP_GS))
    for (KFMinutia& minutia : subRecord.minutiae) {
      if (format.flags & KFR_SKIP_QUALITIES) minutia.quality = 0;
      if (format.flags & KFR_SKIP_CURVATURES) minutia.curvature = 255;
      if (format.flags & KFR_SKIP_GS) minutia.g = 255;
    }
  return DecodeRidgeCounts(subRecord, format);
}

}  // namespace

KResult KFSubRecordDecode(HKFSubRecord hSubRecord) {
  K_SUB_RECORD(hSubRecord);
  if (hSubRecord->isDecoded) return 0;
  if (const KResult result = Decode(*hSubRecord, hSubRecord->record->stored); result < 0) {
    K_TRY(hSubRecord->minutiae.Clear());
    K_TRY(hSubRecord->neighbors.Clear());
    return result;
  }
  hSubRecord->kind = hSubRecord->stored.kind;
  hSubRecord->isDecoded = true;
  return 0;
}

KResult KFStoredPointsCheck(const KFSaving& saving) {
  const KFRecord& record = saving.record;
  const auto areValid = [&](const auto& points) {
    return points.count <= record.MaxPointCount() &&
           std::ranges::all_of(points, [&](const auto& point) { return record.Accepts(point); });
  };
  const bool isValid = !saving.SavesPoints() ||
                       (areValid(record.cores) && areValid(record.deltas) && areValid(record.doubleCores));
  return isValid ? KResult(0) : KErrorReportW(keArgument);
}

KResult KFStoredMinutiaeCheck(const KFSubRecord& subRecord) {
  const KFRecord& record = *subRecord.record;
  if (subRecord.minutiae.count > record.MaxMinutiaCount())
    return KErrorReportW(keArgument, u"hSubRecord is invalid", u"hSubRecord");
  if (subRecord.minutiae.count != subRecord.neighbors.count) return KErrorReportW(keArgument);
  const KInt32 maxX = record.MaxX(), maxY = record.MaxY();
  bool areValid = true;
  for (const KFMinutia& m : subRecord.minutiae)
    areValid &= m.x <= maxX && m.y <= maxY && KUInt32(m.type) <= 3 && m.quality <= 100;
  return areValid ? KResult(0)
                  : KErrorReportW(keArgument, u"Minuatia location or type or quality cannot be serialized");
}

KInt32 KFStoredExtensionCount(const KFRecord& record) {
  return record.featureBlocks.count + (ExtensionFieldsSize(record) > 0);
}

KResult KFStoredListsGetSize(const KFSaving& saving, KInt64* pSize) {
  const KFRecord& record = saving.record;
  const KInt32 possiblePositionCount = record.possiblePositions.count;
  const KInt32 qualityBlockCount = record.qualityBlocks.count;
  const KInt32 knetFeaturesCount = record.featureBlocks.count;
  K_IN_RANGE(possiblePositionCount, 0, maxListCount);
  K_IN_RANGE(qualityBlockCount, 0, maxListCount);
  K_IN_RANGE(knetFeaturesCount, 0, maxListCount);
  if (KFStoredExtensionCount(record) > maxListCount) return KErrorReportW(keOverflow);
  const KInt32 fieldsSize = ExtensionFieldsSize(record);
  *pSize = possiblePositionCount + 5 * qualityBlockCount +
           (featureHeaderSize + featureDataSize) * knetFeaturesCount +
           (fieldsSize > 0 ? blockHeaderSize + fieldsSize : 0);
  return 0;
}

KResult KFStoredListsSave(const KFSaving& saving, KFByteWriter& out) {
  KFRecord& record = saving.record;
  for (const KFPosition position : record.possiblePositions) out.Put<KUInt8>(KUInt8(position));
  for (const KBiometricQualityBlock& block : record.qualityBlocks) {
    KBoolean isValid;
    K_TRY(KBiometricQualityBlockIsValid(&block, &isValid));
    if (!isValid) return KErrorReportW(keArgument);
    out.Put<KUInt8>(block.score);
    out.Put<KUInt16>(block.vendorId);
    out.Put<KUInt16>(block.algorithmId);
  }
  for (const KFFeatureBlock& block : record.featureBlocks) {
    if (block.size != featureDataSize) return KErrorReportW(keFailed);
    out.Put<KUInt16>(featureTag);
    out.Put<KUInt16>(block.version);
    out.Put<KUInt16>(featureHeaderSize + featureDataSize);
    out.Put<KUInt8>(featureHeaderSize);
    out.Put<KUInt8>(KUInt8(block.flags));
    out.Put<KUInt16>(featureDataSize);
    out.Put(KFRecordFeatureData(record, block));
  }
  const KInt32 fieldsSize = ExtensionFieldsSize(record);
  if (fieldsSize == 0) return 0;
  out.Put<KUInt16>(fieldsTag);
  out.Put<KUInt16>(fieldsVersion);
  out.Put<KUInt16>(KUInt16(blockHeaderSize + fieldsSize));
  out.Put<KUInt8>(blockHeaderSize);
  K_TRY(KFRecordWriteExtensionFields(&record, out.at, KSizeType(fieldsSize)));
  out.at += fieldsSize;
  return 0;
}

KResult KFStoredListsLoad(KFLoading& loading, const KFStoredLists& lists, KFByteReader& in) {
  KFRecord& record = loading.record;
  K_TRY(in.Need(lists.positionCount, u"Invalid stored KFRecord size: no space for possible positions"));
  for (KInt32 i = 0; i < lists.positionCount; i++) {
    const KFPosition position{in.Get<KUInt8>()};
    if (!IsPossiblePosition(record, position)) return KErrorReportW(keFormat);
    K_TRY(record.possiblePositions.Add(position));
  }
  K_TRY(in.Need(5 * lists.qualityBlockCount, u"Invalid stored KFRecord size: no space for quality blocks"));
  for (KInt32 i = 0; i < lists.qualityBlockCount; i++) K_TRY(LoadQualityBlock(record, in));
  for (KInt32 i = 0; i < lists.extensionCount; i++) K_TRY(LoadExtensionBlock(record, in));
  return 0;
}

void KFStoredFormatLoad(KFLoading& loading, KUInt8 major, KUInt8 minutiaFormat) {
  KFRecord& record = loading.record;
  KFStoredFormat& stored = record.stored;
  stored.major = major;
  stored.flags = loading.flags;
  stored.minutiaFormat = Format(minutiaFormat & 7);
  stored.maxX = record.MaxX();
  stored.maxY = record.MaxY();
  record.minutiaFormat = KFMinutiaFormatWithout(stored.minutiaFormat, loading.flags);
}

void KFStoredRidgeCountsTypeLoad(KFLoading& loading, KUInt8 ridgeCountsType) {
  KFStoredFormat& stored = loading.record.stored;
  stored.ridgeCountsType = Type(ridgeCountsType);
  stored.hasRidgeCounts = !(loading.flags & KFR_SKIP_RIDGE_COUNTS) && KEnumIsValid(stored.ridgeCountsType);
  loading.record.ridgeCountsType = stored.hasRidgeCounts ? stored.ridgeCountsType : Type::None;
}

KResult KFStoredMainSubRecordLoad(KFLoading& loading, KFByteReader& in, KFLoadSubRecordHeader loadHeader) {
  K_TRY(loadHeader(loading, 0, in));
  return loading.flags & KFR_DECODE_ON_DEMAND ? KResult(0) : KFSubRecordDecode(loading.record.subRecords[0]);
}

KResult KFStoredExtraSubRecordsLoad(KFLoading& loading, KFByteReader& in, KFLoadSubRecordHeader loadHeader) {
  KFRecord& record = loading.record;
  const bool areSkipped = loading.flags & KFR_SKIP_EXTRA_SUB_RECORDS;
  for (KInt32 i = 1; i < KFRecord::subRecordCount; i++) {
    if (!record.Has(i)) continue;
    K_TRY(loadHeader(loading, i, in));
    if (!areSkipped && !(loading.flags & KFR_DECODE_ON_DEMAND))
      K_TRY(KFSubRecordDecode(record.subRecords[i]));
  }
  return areSkipped ? KFRecordSetInternalKind(&record, KFSubRecordTypes::None) : KResult(0);
}

KResult KFRecordGetExtensionFieldsSize(HKFRecord hRecord, KSizeType* pSize) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pSize);
  *pSize = KSizeType(ExtensionFieldsSize(*hRecord));
  return 0;
}

KResult KFRecordWriteExtensionFields(HKFRecord hRecord, void* pBuffer, KSizeType size) {
  K_NOT_NULL(hRecord);
  if (size > 0) K_NOT_NULL(pBuffer);
  if (size != KSizeType(ExtensionFieldsSize(*hRecord))) return KErrorReportW(keFailed);
  KFByteWriter out{static_cast<KUInt8*>(pBuffer)};
  PutField(imageIndexField, hRecord->imageIndex, out);
  PutField(globalOrientationField, hRecord->globalOrientation, out);
  return 0;
}

KResult KFRecordReadExtensionFields(HKFRecord hRecord, const void* pBuffer, KSizeType length) {
  K_NOT_NULL(hRecord);
  if (length > 0) K_NOT_NULL(pBuffer);
  const KUInt8* const start = static_cast<const KUInt8*>(pBuffer);
  KFByteReader in{start, start + length};
  while (in.end - in.at > fieldHeaderSize) {
    const KUInt16 type = in.Get<KUInt16>(), size = in.Get<KUInt16>();
    K_TRY(in.Need(size, nullptr));
    const KUInt8* const value = in.Take(size);
    if (type != imageIndexField && type != globalOrientationField) continue;
    if (size != 1 || (type == imageIndexField && *value > KFRecord::maxImageIndex))
      return KErrorReportW(keFormat);
    if (type == imageIndexField)
      hRecord->imageIndex = *value;
    else
      hRecord->globalOrientation = *value;
  }
  return in.at == in.end ? KResult(0) : KErrorReportW(keFailed);
}
