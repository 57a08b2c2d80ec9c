// The minutiae of one finger as smart cards hold them: the card format of ISO/IEC 19794-2, in BER-TLV data
// objects. Places count 0.1 mm in compact form and 0.01 mm in the normal one.
//
//   K_TRY(FMCRecordCreateFromKFRecord(print, BdifStandard::Iso, fmr30, FmcrMinutiaFormat::Compact,
//                                     FmcrMinutiaOrder::None, 0, record.Out()));
//   K_TRY(KObjectSaveToMemoryN(record, 0, buffer.Out()));

#pragma once

#include "biometrics/model/KFRecord.h"
#include "standards/iso/cards/BerTlv.h"
#include "standards/iso/common/BdifFields.h"
#include "standards/iso/minutiae/FmrMinutiae.h"

K_ENUM(FmcrMinutiaFormat, "FMCRMF", Compact = 0, Normal = 1);
K_ENUM_SET(FmcrMinutiaOrder, "FMCRMO", None = 0, Ascending = 1, Descending = 2, CartesianXY = 4,
           CartesianYX = 8, Angle = 12, Polar = 16, XOrYCoordinateExtension = 20);

// Flags, beside BDIF_LENIENT_READ. What is skipped is neither read nor written.
inline constexpr KUInt32 FMCR_SKIP_FOUR_NEIGHBOR_RIDGE_COUNTS = 0x100;
inline constexpr KUInt32 FMCR_SKIP_EIGHT_NEIGHBOR_RIDGE_COUNTS = 0x200;
inline constexpr KUInt32 FMCR_SKIP_CORES = 0x400;
inline constexpr KUInt32 FMCR_SKIP_DELTAS = 0x800;
inline constexpr KUInt32 FMCR_SKIP_IMPRESSION_TYPE = 0x1000;
inline constexpr KUInt32 FMCR_SKIP_VENDOR_DATA = 0x2000;
inline constexpr KUInt32 FMCR_USE_TEMPLATE = 0x02000000;  // 7F2E, also for minutiae alone
inline constexpr KUInt32 FMCR_NEST_STANDARD_DATA = 0x04000000;

constexpr KUInt8 FmcrRoundAngle(KUInt8 angle) { return KUInt8((angle + 2) / 4 * 4); }  // of compact minutiae

struct FMCRecord final : BdifObject, FmrFeatures {
  BdifEdition edition;  // ISO 2.0 or 3.0
  FmcrMinutiaFormat minutiaFormat = FmcrMinutiaFormat::Compact;
  BdifFPImpressionType impressionType = BdifFPImpressionType::Unknown;  // of 3.0
  KRef<BerTlv> vendorData;

  KInt32 MaxPlace() const { return minutiaFormat == FmcrMinutiaFormat::Compact ? 0xFF : 0x3FFF; }
  KResult Write(BdifWriter& io) const override;
  KResult Clone(HKObject* phClone) override;
};
using HFMCRecord = FMCRecord*;
K_DECLARE_TYPE(FMCRecord);

KResult FMCRecordCreate(BdifStandard standard, KVersion version, FmcrMinutiaFormat minutiaFormat,
                        KUInt32 flags, HFMCRecord* phRecord);
KResult FMCRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, BdifStandard standard,
                                  KVersion version, FmcrMinutiaFormat minutiaFormat, KUInt32 flags,
                                  KSizeType* pSize, HFMCRecord* phRecord);
KResult FMCRecordCreateFromBuffer(HKBuffer hBuffer, BdifStandard standard, KVersion version,
                                  FmcrMinutiaFormat minutiaFormat, KUInt32 flags, KSizeType* pSize,
                                  HFMCRecord* phRecord);
KResult FMCRecordSaveToBerTlv(HFMCRecord hRecord, KUInt32 flags, HBerTlv* phBerTlv);

KResult FMCRecordCreateFromFMCRecord(HFMCRecord hSrcRecord, BdifStandard standard, KVersion version,
                                     FmcrMinutiaFormat minutiaFormat, KUInt32 flags, HFMCRecord* phRecord);
KResult FMCRecordCreateFromKFRecord(HKFRecord hKFRecord, BdifStandard standard, KVersion version,
                                    FmcrMinutiaFormat minutiaFormat, FmcrMinutiaOrder order, KUInt32 flags,
                                    HFMCRecord* phRecord);
KResult FMCRecordToKFRecord(HFMCRecord hRecord, KUInt32 flags, HKFRecord* phKFRecord);

// A KFCardConversion, for extractions that make templates for cards.
KResult FMCRecordConvertForCard(HKFRecord hRecord, BiometricTemplateFormat format, HKFRecord* phRecord);

#define FMC_RECORD_FIELDS(GETTER, FIELD, ...)                                             \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)        \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)              \
  GETTER(__VA_ARGS__, MinutiaFormat, FmcrMinutiaFormat, minutiaFormat, BdifInAllEditions) \
  FIELD(__VA_ARGS__, ImpressionType, BdifFPImpressionType, impressionType, In30, CheckImpressionType)
FMC_RECORD_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, FMCRecord, hRecord)
KResult FMCRecordGetVendorData(HFMCRecord hRecord, HBerTlv* phValue);
KResult FMCRecordSetVendorData(HFMCRecord hRecord, HBerTlv hValue);  // tag 0x82 or 0xA2; NULL: none

K_DECLARE_COLLECTION(FMCRecord, hRecord, Minutia, Minutiae, FmrMinutia);
K_DECLARE_COLLECTION(FMCRecord, hRecord, Core, Cores, FmrCore);
K_DECLARE_COLLECTION(FMCRecord, hRecord, Delta, Deltas, FmrDelta);
FMR_DECLARE_NEIGHBORS(FMCRecord, hRecord, FourNeighbor);
FMR_DECLARE_NEIGHBORS(FMCRecord, hRecord, EightNeighbor);
KResult FMCRecordSortMinutiae(HFMCRecord hRecord, FmcrMinutiaOrder order);

// The bytes of the minutiae alone, as their data object holds them.
KResult FMCRecordGetMinutiaeBuffer(HFMCRecord hRecord, HKBuffer* phBuffer);
KResult FMCRecordSetMinutiaeBuffer(HFMCRecord hRecord, HKBuffer hBuffer);
KResult FMCRecordIsMinutiaeBufferValid(HKBuffer hBuffer, FmcrMinutiaFormat minutiaFormat, KBoolean* pResult);
