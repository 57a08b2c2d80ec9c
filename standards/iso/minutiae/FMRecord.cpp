#include "standards/iso/minutiae/FMRecord.h"

#include "core/object/KType.h"
#include "standards/iso/common/BdifHead.h"
#include "standards/iso/minutiae/FmrBytes.h"
#include "standards/iso/minutiae/FmrXml.h"

namespace {

// ---- Which edition has what ----

KResult In20(const BdifEdition& edition) {
  if (edition.version == fmr20) return 0;
  return KErrorReportW(keNotSupported,
                       u"Current field is supported only in FMRecord Iso and Ansi versions 2.0.");
}
KResult In30(const BdifEdition& edition) {
  if (edition.version == fmr30) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FMRecord Iso version 3.0.");
}
KResult NotIn30(const BdifEdition& edition) {
  if (edition.version != fmr30) return 0;
  return KErrorReportW(keNotSupported,
                       u"Current field is supported in FMRecord version 2.0. and Ansi version 3.5.");
}

// ---- What values may be ----

KResult CheckCompliance(HFMRecord hRecord, FmrCaptureEquipmentCompliance value) {
  K_VALID((value & ~FmrCompliancesOf(hRecord->edition.standard)) == FmrCaptureEquipmentCompliance::None,
          value);
  return 0;
}
KResult CheckEquipmentId(HFMRecord hRecord, KUInt16 value) {
  K_VALID(hRecord->edition.version != fmr20 || value <= 0x0FFF, value);
  return 0;
}
KResult CheckResolutionX(HFMRecord hRecord, KUInt16 resolutionX) {
  K_ARGUMENT(resolutionX >= FmrMinResolution(hRecord->edition.standard), resolutionX, keArgumentOutOfRange,
             "is out of range");
  return 0;
}
KResult CheckResolutionY(HFMRecord hRecord, KUInt16 resolutionY) {
  K_ARGUMENT(resolutionY >= FmrMinResolution(hRecord->edition.standard), resolutionY, keArgumentOutOfRange,
             "is out of range");
  return 0;
}

constexpr BdifLimit limits20[] = {
    {BdifLimit::ViewsOfGroup, 16,
     u"FMRecord already contains FMR_MAX_FINGER_VIEW_COUNT_PER_FINGER finger views per finger position"},
    {BdifLimit::Views, 176, u"FMRecord already contains FMR_MAX_FINGER_VIEW_COUNT finger views"},
    {BdifLimit::Groups, 11, u"FMRecord already contains FMR_MAX_FINGER_COUNT finger positions"},
};
constexpr BdifLimit limits30[] = {
    limits20[0],
    {BdifLimit::Views, 400, u"FMRecord already contains FMR_MAX_FINGER_VIEW_COUNT_3_0 finger views"},
    {BdifLimit::Groups, 25, u"FMRecord already contains FMR_MAX_FINGER_COUNT_3_0 finger positions"},
};
constexpr BdifLimit limits35[] = {
    limits20[0],
    {BdifLimit::Views, 255, u"FMRecord already contains FMR_MAX_FINGER_VIEW_COUNT_3_5 finger views"},
    {BdifLimit::Groups, 25, u"FMRecord already contains FMR_MAX_FINGER_COUNT_3_5 finger positions"},
};
constexpr BdifViewRules RulesWith(std::span<const BdifLimit> limits) {
  return {FMRFV_SKIP_AREA_CHECK, u"FmrFingerView already has an owner", limits};
}

}  // namespace

FM_RECORD_FIELDS(K_GETTER, K_FIELD, FMRecord, hRecord)
K_VIEWS(FMRecord, hRecord, FingerView, FingerViews, FmrFingerView)

KResult FMRecordGetCbeffProductId(HFMRecord hRecord, KUInt32* pValue) {
  K_GET(hRecord, cbeffProductId, pValue);
}

KResult FMRecordSetCbeffProductId(HFMRecord hRecord, KUInt32 value) {
  K_NOT_NULL(hRecord);
  if (hRecord->edition.standard == BdifStandard::Iso) return 0;
  K_VALID(BdifIsProductIdValid(value, hRecord->flags), value);
  return KSet(hRecord, hRecord->cbeffProductId, value, u"CbeffProductId");
}

static constexpr KMember properties[] = {
    FM_RECORD_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FMRecord, hRecord)  //
    KPropertyOf<FMRecordGetCbeffProductId, FMRecordSetCbeffProductId>(u"CbeffProductId"),
};
static constexpr KCollectionMember collections[] = {K_VIEWS_OF(FMRecord, FingerView, FingerViews)};
static constexpr KMethod constructors[] = {KMethodOf<FMRecordCreateEx>(u"FMRecordCreateEx")};
K_ENUM_TYPE(FmrCaptureEquipmentCompliance, .upperName = u"FMR_Capture_Equipment_Compliance")
K_ENUM_TYPE(BdifEncoding)
K_OBJECT_TYPE(FMRecord, KObject, .constructors = constructors, .properties = properties,
              .collections = collections)

const BdifViewRules& FMRecord::ViewRules() const {
  static constexpr BdifViewRules rules20 = RulesWith(limits20), rules30 = RulesWith(limits30),
                                 rules35 = RulesWith(limits35);
  return edition.version == fmr20 ? rules20 : edition.version == fmr30 ? rules30 : rules35;
}

// ---- Making records ----

KResult FMRecordCreateEx(BdifStandard standard, KVersion version, KUInt32 flags, HFMRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_VALID_ENUM(standard);
  if (flags & BDIF_LENIENT_READ && version.Major() == fmr20.Major()) version = fmr20;
  if (!FmrIsEdition({standard, version}))
    return KErrorReportW(keNotSupported, u"FMRecord version is not supported");
  KRef<FMRecord> record;
  K_TRY(KCreate(record.Out()));
  record->edition = {standard, version};
  record->flags |= flags & (FMR_ALLOW_ANY_CBEFF_PRODUCT_ID | FMRFV_SKIP_AREA_CHECK);
  if (standard == BdifStandard::Ansi) record->cbeffProductId = bdifOwnProductId;
  *phRecord = record.Detach();
  return 0;
}

KResult FMRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, BdifStandard standard,
                                 BdifEncoding encodingType, KUInt32 flags, KSizeType* pSize,
                                 HFMRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_NOT_NULL(pBuffer);
  K_VALID_ENUM(encodingType);
  if (encodingType == BdifEncoding::Xml)
    return FMRecordReadFromXml(pBuffer, bufferSize, standard, flags, pSize, phRecord);
  return BdifReadMemory(pBuffer, bufferSize, flags, pSize,
                        [&](BdifReader& io) { return FMRecordRead(io, standard, phRecord); });
}

KResult FMRecordCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                 HFMRecord* phRecord) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hBuffer);
  return FMRecordCreateFromMemory(hBuffer->ptr, hBuffer->size, standard, BdifEncoding::Binary, flags, pSize,
                                  phRecord);
}

KResult FMRecordAddFingerViewEx(HFMRecord hRecord, KUInt32 flags, HFmrFingerView* phFingerView) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFingerView);
  KRef<FmrFingerView> view;
  K_TRY(FmrFingerViewCreate(hRecord->edition.standard, hRecord->edition.version, flags, view.Out()));
  K_TRY(hRecord->Attach(view));
  *phFingerView = view.Detach();
  return 0;
}

KResult FMRecordGetFingerViews(HFMRecord hRecord, HFmrFingerView** parhFingerViews, KInt32* pCount) {
  K_NOT_NULL(hRecord);
  return KObjectCopyArray(reinterpret_cast<const HKObject*>(hRecord->views.items), hRecord->views.count,
                          reinterpret_cast<HKObject**>(parhFingerViews), pCount);
}
