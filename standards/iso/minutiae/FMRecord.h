// Finger minutiae as other systems exchange them: ISO/IEC 19794-2 and ANSI INCITS 378, in three editions.
//
//   K_TRY(FMRecordCreateFromMemory(pBuffer, size, BdifStandard::Iso, BdifEncoding::Binary,
//                                  BDIF_LENIENT_READ, nullptr, record.Out()));
//   K_TRY(KObjectSaveToMemoryN(record, 0, buffer.Out()));

#pragma once

#include "standards/iso/minutiae/FmrFingerView.h"

K_ENUM_SET(FmrCaptureEquipmentCompliance, "FMRCEC", None = 0, ISO = 0x01, FBI = 0x80);
K_ENUM(BdifEncoding, "BE", Binary = 0, Xml = 1);

// Flags, beside those of a view.
inline constexpr KUInt32 FMR_ALLOW_ANY_CBEFF_PRODUCT_ID = BDIF_ANY_CBEFF_PRODUCT_ID;
inline constexpr KUInt32 FMR_FIRST_FINGER_ONLY = bdifFirstGroupOnly;
inline constexpr KUInt32 FMR_FIRST_VIEW_PER_FINGER_ONLY = bdifFirstViewOfGroupOnly;

struct FMRecord final : BdifRecord {
  KUInt32 cbeffProductId = 0;
  FmrCaptureEquipmentCompliance captureEquipmentCompliance = FmrCaptureEquipmentCompliance::None;
  KUInt16 captureEquipmentId = 0;
  KUInt16 sizeX = 0, sizeY = 0, resolutionX = 0, resolutionY = 0;  // of 2.0; else the views have them
  KBoolean certificationFlag = false;

  const BdifViewRules& ViewRules() const override;
  KResult Write(BdifWriter& io) const override;
  KResult Clone(HKObject* phClone) override;
};
using HFMRecord = FMRecord*;
K_DECLARE_TYPE(FMRecord);

KResult FMRecordCreateEx(BdifStandard standard, KVersion version, KUInt32 flags, HFMRecord* phRecord);
KResult FMRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, BdifStandard standard,
                                 BdifEncoding encodingType, KUInt32 flags, KSizeType* pSize,
                                 HFMRecord* phRecord);
KResult FMRecordCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                 HFMRecord* phRecord);

#define FM_RECORD_FIELDS(GETTER, FIELD, ...)                                                                \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)                          \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                                \
  FIELD(__VA_ARGS__, CertificationFlag, KBoolean, certificationFlag, In30, KAcceptAny)                      \
  FIELD(__VA_ARGS__, CaptureEquipmentCompliance, FmrCaptureEquipmentCompliance, captureEquipmentCompliance, \
        NotIn30, CheckCompliance)                                                                           \
  FIELD(__VA_ARGS__, CaptureEquipmentId, KUInt16, captureEquipmentId, NotIn30, CheckEquipmentId)            \
  FIELD(__VA_ARGS__, SizeX, KUInt16, sizeX, In20, KAcceptAny)                                               \
  FIELD(__VA_ARGS__, SizeY, KUInt16, sizeY, In20, KAcceptAny)                                               \
  FIELD(__VA_ARGS__, ResolutionX, KUInt16, resolutionX, In20, CheckResolutionX)                             \
  FIELD(__VA_ARGS__, ResolutionY, KUInt16, resolutionY, In20, CheckResolutionY)
FM_RECORD_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, FMRecord, hRecord)
KResult FMRecordGetCbeffProductId(HFMRecord hRecord, KUInt32* pValue);
KResult FMRecordSetCbeffProductId(HFMRecord hRecord, KUInt32 value);  // ISO records have none and stay at 0

KResult FMRecordAddFingerViewEx(HFMRecord hRecord, KUInt32 flags, HFmrFingerView* phFingerView);
K_DECLARE_VIEWS(FMRecord, hRecord, FingerView, FingerViews, FmrFingerView);
KResult FMRecordGetFingerViews(HFMRecord hRecord, HFmrFingerView** parhFingerViews, KInt32* pCount);
