// Finger images as other systems exchange them: ISO/IEC 19794-4 and ANSI INCITS 381, in two editions each.
//
//   K_TRY(FIRecordCreateFromMemory(pBuffer, size, BDIF_LENIENT_READ, BdifStandard::Iso, NULL, record.Out()));
//   K_TRY(FIRecordGetFingerView(record, 0, view.Out()));
//   K_TRY(FirFingerViewToKImage(view, 0, image.Out()));    from FirImages.h, as is the way back

#pragma once

#include <vector>

#include "standards/iso/fingers/FirFingerView.h"

// Flags, beside those of a view and of all records (BdifTypes.h).
inline constexpr KUInt32 FIR_FIRST_FINGER_ONLY = bdifFirstGroupOnly;
inline constexpr KUInt32 FIR_FIRST_VIEW_PER_FINGER_ONLY = bdifFirstViewOfGroupOnly;

struct FIRecord final : BdifRecord {
  KUInt32 cbeffProductId = 0;
  KUInt16 captureDeviceId = 0, imageAcquisitionLevel = 0;
  FirImageSettings image;  // what the views don't say
  KBoolean certificationFlag = false;

  std::vector<FirImageSettings> Images() const;  // one for all views where they have it together
  const BdifViewRules& ViewRules() const override;
  KResult Write(BdifWriter& io) const override;
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) override;
  KResult Clone(HKObject* phClone) override;
};
using HFIRecord = FIRecord*;
K_DECLARE_TYPE(FIRecord);

KResult FIRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HFIRecord* phRecord);
KResult FIRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                                 BdifStandard standard, KSizeType* pSize, HFIRecord* phRecord);
KResult FIRecordCreateFromKBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                  HFIRecord* phRecord);
KResult FIRecordCreateFromFIRecord(HFIRecord hSrcRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HFIRecord* phRecord);

#define FI_RECORD_FIELDS(GETTER, FIELD, ...)                                                             \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)                       \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                             \
  FIELD(__VA_ARGS__, CertificationFlag, KBoolean, certificationFlag, In20, KAcceptAny)                   \
  FIELD(__VA_ARGS__, CaptureDeviceId, KUInt16, captureDeviceId, BdifInAllEditions, CheckCaptureDeviceId) \
  FIELD(__VA_ARGS__, ImageAcquisitionLevel, KUInt16, imageAcquisitionLevel, NotIn20, CheckLevel)         \
  FIR_IMAGE_FIELDS(FIELD, __VA_ARGS__)
FI_RECORD_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, FIRecord, hRecord)
KResult FIRecordGetCbeffProductId(HFIRecord hRecord, KUInt32* pValue);
KResult FIRecordSetCbeffProductId(HFIRecord hRecord, KUInt32 value);  // ISO records have none and stay at 0

KResult FIRecordAddFingerViewEx(HFIRecord hRecord, HFirFingerView* phFingerView);
K_DECLARE_VIEWS(FIRecord, hRecord, FingerView, FingerViews, FirFingerView);

// A view in the edition of the record, which doesn't have it yet.
KResult FirFingerViewConvert(HFIRecord hRecord, HFirFingerView hSrcFingerView, BdifFPPosition position,
                             KUInt32 flags, HFirFingerView* phFingerView);
