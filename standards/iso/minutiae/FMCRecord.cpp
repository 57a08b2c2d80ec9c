#include "standards/iso/minutiae/FMCRecord.h"

#include "core/object/KType.h"
#include "standards/iso/minutiae/FmrEdition.h"
#include "standards/iso/minutiae/FmrFingerView.h"

namespace {

KResult In30(const BdifEdition& edition) {
  if (edition.version == fmr30) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FMCRecord Iso version 3.0.");
}
KResult Always(const BdifEdition&, BdifAccess) { return 0; }

KResult CheckImpressionType(HFMCRecord hRecord, BdifFPImpressionType value) {
  K_VALID(FmrIsImpressionTypeValid(hRecord->edition, value), value);
  return 0;
}

bool Holds(const FMCRecord& record, const auto& point, std::initializer_list<KInt32> angles) {
  return point.x <= record.MaxPlace() && point.y <= record.MaxPlace() &&
         std::ranges::all_of(angles, [](KInt32 angle) { return angle >= -1 && angle <= 255; });
}
KResult RequireValid(bool isValid) {
  return isValid ? KResult(0) : KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue");
}
KResult RequirePlace(bool isThere, const KWChar* message) {
  return isThere ? KResult(0) : KErrorReportW(keInvalidOperation, message);
}

KResult CheckMinutia(HFMCRecord hRecord, FmrMinutia& value, KInt32, bool isNew) {
  K_TRY(RequireValid(Holds(*hRecord, value, {}) && value.type >= BdifFPMinutiaType::End &&
                     value.type <= BdifFPMinutiaType::Other));
  K_TRY(RequirePlace(!isNew || hRecord->minutiae.count < FMRFV_MAX_MINUTIA_COUNT,
                     u"FMCRecord already contains FMRFV_MAX_MINUTIA_COUNT minutiae"));
  if (hRecord->minutiaFormat == FmcrMinutiaFormat::Compact) value.angle = FmcrRoundAngle(value.angle);
  return 0;
}
KResult CheckCore(HFMCRecord hRecord, const FmrCore& value, KInt32 index, bool isNew) {
  K_TRY(RequireValid(Holds(*hRecord, value, {value.angle})));
  K_TRY(RequirePlace(!isNew || hRecord->cores.count < FMRFV_MAX_CORE_COUNT,
                     u"FMCRecord already contains FMRFV_MAX_CORE_COUNT cores"));
  return RequirePlace(index < FMRFV_MAX_CORE_COUNT, u"Given core's index value is invalid");
}
KResult CheckDelta(HFMCRecord hRecord, const FmrDelta& value, KInt32 index, bool isNew) {
  K_TRY(RequireValid(Holds(*hRecord, value, {value.angle1, value.angle2, value.angle3})));
  K_TRY(RequirePlace(!isNew || hRecord->deltas.count < FMRFV_MAX_DELTA_COUNT,
                     u"FMCRecord already contains FMRFV_MAX_DELTA_COUNT deltas"));
  return RequirePlace(index < FMRFV_MAX_DELTA_COUNT, u"Given delta's index value is invalid");
}

}  // namespace

FMC_RECORD_FIELDS(K_GETTER, K_FIELD, FMCRecord, hRecord)
K_COLLECTION(FMCRecord, hRecord, Minutia, Minutiae, FmrMinutia, hRecord->minutiae, Always, CheckMinutia)
K_COLLECTION(FMCRecord, hRecord, Core, Cores, FmrCore, hRecord->cores, Always, CheckCore)
K_COLLECTION(FMCRecord, hRecord, Delta, Deltas, FmrDelta, hRecord->deltas, Always, CheckDelta)
FMR_NEIGHBORS(FMCRecord, hRecord, FourNeighbor, minutiae, fourNeighbors)
FMR_NEIGHBORS(FMCRecord, hRecord, EightNeighbor, minutiae, eightNeighbors)

KResult FMCRecordGetVendorData(HFMCRecord hRecord, HBerTlv* phValue) { K_GET(hRecord, vendorData, phValue); }
KResult FMCRecordSetVendorData(HFMCRecord hRecord, HBerTlv hValue) {
  K_NOT_NULL(hRecord);
  if (hValue && hValue->tag != 0x82 && hValue->tag != 0xA2)
    return KErrorReportW(keFailed, u"FMCRecord vendor data BER-TLV DO's tag is invalid");
  return KSet(hRecord, hRecord->vendorData, KRef(hValue), u"VendorData");
}

KResult FMCRecordSortMinutiae(HFMCRecord hRecord, FmcrMinutiaOrder order) {
  using enum FmcrMinutiaOrder;
  K_NOT_NULL(hRecord);
  if (hRecord->minutiaFormat == FmcrMinutiaFormat::Compact &&
      (order & ~(Ascending | Descending)) == XOrYCoordinateExtension)
    return KErrorReportW(keNotSupported,
                         u"FMCRecord minutiae sort in order fmcrmoXOrYCoordinateExtension is not supported");
  return hRecord->minutiae.Sort(KFMinutiaOrder(order));
}

static constexpr KMember properties[] = {
    FMC_RECORD_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FMCRecord, hRecord)  //
    KPropertyOf<FMCRecordGetHasFourNeighborRidgeCounts, FMCRecordSetHasFourNeighborRidgeCounts>(
        u"HasFourNeighborRidgeCounts"),
    KPropertyOf<FMCRecordGetHasEightNeighborRidgeCounts, FMCRecordSetHasEightNeighborRidgeCounts>(
        u"HasEightNeighborRidgeCounts"),
    KPropertyOf<FMCRecordGetVendorData, FMCRecordSetVendorData>(u"VendorData"),
};
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(FMCRecord, Minutia, Minutiae),
    KArrayCollectionOf<FMCRecordGetMinutiaCount, FMCRecordGetMinutiaFourNeighbors>(u"MinutiaeFourNeighbors"),
    KArrayCollectionOf<FMCRecordGetMinutiaCount, FMCRecordGetMinutiaEightNeighbors>(
        u"MinutiaeEightNeighbors"),
    K_COLLECTION_OF(FMCRecord, Core, Cores),
    K_COLLECTION_OF(FMCRecord, Delta, Deltas),
};
static constexpr KMethod constructors[] = {KMethodOf<FMCRecordCreate>(u"FMCRecordCreate")};
K_ENUM_TYPE(FmcrMinutiaFormat, .upperName = u"FMCR_Minutia_Format")
K_ENUM_TYPE(FmcrMinutiaOrder, .upperName = u"FMCR_Minutia_Order")
K_OBJECT_TYPE(FMCRecord, KObject, .constructors = constructors, .properties = properties,
              .collections = collections)

KResult FMCRecordCreate(BdifStandard standard, KVersion version, FmcrMinutiaFormat minutiaFormat, KUInt32,
                        HFMCRecord* phRecord) {
  K_VALID_ENUM(standard);
  if (standard != BdifStandard::Iso || (version != fmr20 && version != fmr30))
    return KErrorReportW(keArgument, u"Specified standard and version are incompatible");
  if (!KEnumIsValid(minutiaFormat)) return KErrorReportW(keArgument, u"Specified minutia format is invalid");
  if (minutiaFormat == FmcrMinutiaFormat::Normal && version != fmr20)
    return KErrorReportW(keArgument, u"Specified minutia format and version are incompatible");
  K_NOT_NULL(phRecord);
  K_TRY(KCreate(phRecord));
  (*phRecord)->edition = {standard, version};
  (*phRecord)->minutiaFormat = minutiaFormat;
  return 0;
}
