#include "biometrics/model/KFRecordEditing.h"

#include <algorithm>

namespace {

using Types = KFSubRecordTypes;

template <class F>
KResult ForEachSubRecord(HKFRecord hRecord, F operation) {  // that counts, brought up to date
  K_TRY(KFRecordUpdate(hRecord));
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    if (hRecord->Has(i)) K_TRY(operation(hRecord->subRecords[i]));
  return 0;
}

KResult CheckMaximalCount(const KFRecord& record, KInt32 maximalCount) {
  const bool isValid = maximalCount >= 0 && maximalCount <= record.MaxMinutiaCount();
  return isValid ? KResult(0) : KErrorReportW(keArgumentOutOfRange);
}

struct Bounds {
  KInt32 minX = K_INT_MAX, minY = K_INT_MAX, maxX = 0, maxY = 0;

  void Widen(KInt32 left, KInt32 top, KInt32 right, KInt32 bottom) {
    minX = std::min(minX, left);
    minY = std::min(minY, top);
    maxX = std::max(maxX, right);
    maxY = std::max(maxY, bottom);
  }
  template <class T>
  void Widen(const KListOf<T>& points) {
    for (const T& point : points) Widen(point.x, point.y, point.x, point.y);
  }
};

KResult GetMinutiaBounds(HKFRecord hRecord, Bounds* pBounds) {
  return ForEachSubRecord(hRecord, [=](HKFSubRecord hSubRecord) {
    KInt32 minX, minY, maxX, maxY;
    K_TRY(KFSubRecordGetBounds(hSubRecord, &minX, &minY, &maxX, &maxY));
    pBounds->Widen(minX, minY, maxX, maxY);
    return KResult(0);
  });
}

KResult GetBounds(HKFRecord hRecord, bool withPoints, KInt32* pMinX, KInt32* pMinY, KInt32* pMaxX,
                  KInt32* pMaxY) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pMinX);
  K_NOT_NULL(pMinY);
  K_NOT_NULL(pMaxX);
  K_NOT_NULL(pMaxY);
  Bounds bounds;
  K_TRY(GetMinutiaBounds(hRecord, &bounds));
  if (withPoints) {
    bounds.Widen(hRecord->cores);
    bounds.Widen(hRecord->deltas);
    bounds.Widen(hRecord->doubleCores);
  }
  *pMinX = bounds.minX;
  *pMinY = bounds.minY;
  *pMaxX = bounds.maxX;
  *pMaxY = bounds.maxY;
  return 0;
}

template <class T>
KResult CropPoints(KListOf<T>& points, const KFArea& area) {
  KInt32 kept = 0;
  for (T point : points) {
    if (!area.Holds(point)) continue;
    area.MoveToOrigin(point);
    points[kept++] = point;
  }
  return points.SetCount(kept);
}

KResult CloneRecord(HKFRecord hRecord, KRef<KFRecord>* pClone) {
  HKObject hClone;
  K_TRY(KObjectClone(hRecord, &hClone));
  *pClone->Out() = static_cast<HKFRecord>(hClone);
  return 0;
}

}  // namespace

KResult KFRecordSortMinutiae(HKFRecord hRecord, KFMinutiaOrder order) {
  K_NOT_NULL(hRecord);
  if (!KFMinutiaOrderIsValid(order)) return KErrorReportW(keArgument);
  return ForEachSubRecord(hRecord,
                          [=](HKFSubRecord h) { return KFSubRecordGetMinutiaIndices(h, order, nullptr); });
}

KResult KFRecordTruncateMinutiae(HKFRecord hRecord, KFMinutiaTruncationAlgorithm minutiaeTruncation,
                                 KInt32 maximalCount) {
  static constexpr KResult (*truncations[])(HKFSubRecord, KInt32) = {
      KFSubRecordTruncateConvexHull, KFSubRecordTruncateCenterOfMass,
      KFSubRecordTruncateQualityAndCenterOfMass};
  K_NOT_NULL(hRecord);
  K_ARGUMENT(KEnumIsValid(minutiaeTruncation), minutiaeTruncation, keArgumentOutOfRange, "is out of range");
  K_TRY(CheckMaximalCount(*hRecord, maximalCount));
  const auto truncate = truncations[KInt32(minutiaeTruncation)];
  return ForEachSubRecord(hRecord, [=](HKFSubRecord h) { return truncate(h, maximalCount); });
}

KResult KFRecordTruncateMinutiaeByQuality(HKFRecord hRecord, KInt32 qualityThreshold, KInt32 maximalCount) {
  K_NOT_NULL(hRecord);
  K_IN_RANGE(qualityThreshold, 0, 100);
  K_TRY(CheckMaximalCount(*hRecord, maximalCount));
  if (!KHas(hRecord->minutiaFormat, KFMinutiaFormat::HasQuality)) return 0;
  return ForEachSubRecord(hRecord, [=](HKFSubRecord h) {
    return KFSubRecordRemoveLowQualityMinutiae(h, qualityThreshold, maximalCount);
  });
}

KResult KFRecordCrop(HKFRecord hRecord, KInt32 x, KInt32 y, KInt32 width, KInt32 height) {
  K_NOT_NULL(hRecord);
  K_NOT_NEGATIVE(x);
  K_NOT_NEGATIVE(y);
  K_NOT_NEGATIVE(width);
  K_NOT_NEGATIVE(height);
  if (x > K_INT_MAX - width) return KErrorReportW(keArgumentOutOfRange, u"x and width are out of range");
  if (y > K_INT_MAX - height) return KErrorReportW(keArgumentOutOfRange, u"y and height are out of range");
  K_TRY(ForEachSubRecord(hRecord,
                         [=](HKFSubRecord h) { return KFSubRecordCrop(h, x, y, width, height, true); }));
  const KFArea area{x, y, width, height};
  K_TRY(CropPoints(hRecord->cores, area));
  K_TRY(CropPoints(hRecord->doubleCores, area));
  return CropPoints(hRecord->deltas, area);
}

KResult KFRecordApplyRidgeCountsType(HKFRecord hRecord) {
  K_NOT_NULL(hRecord);
  const KFRidgeCountsType type = hRecord->ridgeCountsType;
  if (KFRidgeCountsTypeGetSectorCount(type) == 0) return KErrorReportW(keInvalidOperation);
  for (KInt32 i = 0; i < KFRecord::subRecordCount; i++)
    if (hRecord->Has(i)) K_TRY(KFSubRecordSetRidgeCountsType(hRecord->subRecords[i], type));
  return 0;
}

KResult KFRecordGetFeatureBounds(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY, KInt32* pMaxX,
                                 KInt32* pMaxY) {
  return GetBounds(hRecord, true, pMinX, pMinY, pMaxX, pMaxY);
}

KResult KFRecordGetMinutiaBounds(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY, KInt32* pMaxX,
                                 KInt32* pMaxY) {
  return GetBounds(hRecord, false, pMinX, pMinY, pMaxX, pMaxY);
}

KResult KFRecordGetMinutiaMinCoordinates(HKFRecord hRecord, KInt32* pMinX, KInt32* pMinY) {
  KInt32 maxX, maxY;
  return GetBounds(hRecord, false, pMinX, pMinY, &maxX, &maxY);
}

KResult KFRecordChangeTemplateSize(HKFRecord hSrcRecord, KTemplateSize dstTemplateSize, KUInt32,
                                   HKFRecord* phDstRecord) {
  K_NOT_NULL(hSrcRecord);
  const Types types = hSrcRecord->subRecordTypes;
  K_VALID(types == Types::None || types == Types::Inverted || types == Types::NotFilteredAndLightWithInverted,
          hSrcRecord);
  K_ARGUMENT(KEnumIsValid(dstTemplateSize) && dstTemplateSize != KTemplateSize::Medium, dstTemplateSize,
             keArgumentEnum, "is an invalid enum value");
  const bool isLarge = dstTemplateSize == KTemplateSize::Large;
  if (isLarge && types == Types::None)
    return KErrorReportW(keArgument, u"hSrcRecord already has smaller template size", u"hSrcRecord");
  K_NOT_NULL(phDstRecord);
  KRef<KFRecord> record;
  K_TRY(CloneRecord(hSrcRecord, &record));
  K_TRY(KFRecordSetInternalKind(record, isLarge ? types : Types::None));
  *phDstRecord = record.Detach();
  return 0;
}

KResult KFRecordCreateFromSubRecord(HKFRecord hSrcRecord, KFSubRecordTypes subRecord,
                                    HKFRecord* phDstRecord) {
  static constexpr Types choices[KFRecord::subRecordCount] = {Types::None,        Types::Inverted,
                                                              Types::NotFiltered, Types::NotFilteredInverted,
                                                              Types::Light,       Types::LightInverted};
  K_NOT_NULL(hSrcRecord);
  K_VALID(hSrcRecord->subRecordTypes == Types::NotFilteredAndLightWithInverted, hSrcRecord);
  if (subRecord == Types::NotFilteredWithInverted || subRecord == Types::NotFilteredAndLightWithInverted)
    return KErrorReportW(keArgument, u"subrecord is invalid", u"subRecord");
  K_NOT_NULL(phDstRecord);
  const auto choice = std::ranges::find(choices, subRecord);
  K_ARGUMENT(choice != std::end(choices), subRecord, keArgumentEnum, "is an invalid enum value");
  KRef<KFRecord> record;
  K_TRY(CloneRecord(hSrcRecord, &record));
  std::swap(record->subRecords[0], record->subRecords[choice - choices]);
  K_TRY(KFRecordSetInternalKind(record, Types::None));
  *phDstRecord = record.Detach();
  return 0;
}
