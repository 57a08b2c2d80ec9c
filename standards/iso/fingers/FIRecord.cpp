#include "standards/iso/fingers/FIRecord.h"

#include "core/object/KType.h"

namespace {

// ---- Which edition has what ----

KResult In10(const BdifEdition& edition) {
  if (edition.version == fir10) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FIRecord version 1.0.");
}
KResult In20(const BdifEdition& edition) {
  if (edition.version == fir20) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FIRecord version 2.0.");
}
KResult NotIn20(const BdifEdition& edition) {
  if (edition.version != fir20) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported in FIRecord versions 1.0. and 2.5.");
}
constexpr auto HasImageSettings = In10, HasCompression = NotIn20;

// ---- What values may be ----

KResult CheckCaptureDeviceId(HFIRecord hRecord, KUInt16 value) {
  K_VALID(hRecord->edition.standard == BdifStandard::Iso || value <= firMaxAnsiDeviceId, value);
  return 0;
}
KResult CheckLevel(HFIRecord hRecord, KUInt16 imageAcquisitionLevel) {
  K_VALID(FirIsLevelValid(hRecord->edition.standard, imageAcquisitionLevel), imageAcquisitionLevel);
  return 0;
}
KResult CheckCompression(HFIRecord hRecord, FirImageCompressionAlgorithm value) {
  K_VALID(FirIsCompressionValid(hRecord->edition.version, value), value);
  return 0;
}

constexpr BdifLimit limits10[] = {
    {BdifLimit::ViewsOfGroup, 255,
     u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_PER_FINGER_1_0 finger views"},
    {BdifLimit::Groups, 255, u"FIRecord already contains FIR_MAX_FINGER_COUNT_1_0 finger positions"},
    {BdifLimit::Views, 65025, u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_1_0 finger views"},
};
constexpr BdifLimit limits20[] = {
    {BdifLimit::ViewsOfGroup, 16,
     u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_PER_FINGER_2_0 finger views"},
    {BdifLimit::Groups, 42, u"FIRecord already contains FIR_MAX_FINGER_COUNT_2_0 finger positions"},
    {BdifLimit::Views, 672, u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_2_0 finger views"},
};
constexpr BdifLimit limits25[] = {
    {BdifLimit::ViewsOfGroup, 16,
     u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_PER_FINGER_2_5 finger views"},
    {BdifLimit::Groups, 42, u"FIRecord already contains FIR_MAX_FINGER_COUNT_2_5 finger positions"},
    {BdifLimit::Views, 255, u"FIRecord already contains FIR_MAX_FINGER_VIEW_COUNT_2_5 finger views"},
};
constexpr BdifViewRules RulesWith(std::span<const BdifLimit> limits) {
  return {FIR_ALLOW_ANSI_IMAGE_QUALITY, u"FirFingerView already has an owner", limits};
}

}  // namespace

FI_RECORD_FIELDS(K_GETTER, K_FIELD, FIRecord, hRecord)
K_VIEWS(FIRecord, hRecord, FingerView, FingerViews, FirFingerView)

KResult FIRecordGetCbeffProductId(HFIRecord hRecord, KUInt32* pValue) {
  K_NOT_NULL(hRecord);
  K_TRY(NotIn20(hRecord->edition));
  K_GET(hRecord, cbeffProductId, pValue);
}

KResult FIRecordSetCbeffProductId(HFIRecord hRecord, KUInt32 value) {
  K_NOT_NULL(hRecord);
  K_TRY(NotIn20(hRecord->edition));
  if (hRecord->edition.standard == BdifStandard::Iso) return 0;
  K_VALID(BdifIsProductIdValid(value, hRecord->flags), value);
  return KSet(hRecord, hRecord->cbeffProductId, value, u"CbeffProductId");
}

static constexpr KMember properties[] = {
    FI_RECORD_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FIRecord, hRecord)  //
    KPropertyOf<FIRecordGetCbeffProductId, FIRecordSetCbeffProductId>(u"CbeffProductId"),
};
static constexpr KCollectionMember collections[] = {K_VIEWS_OF(FIRecord, FingerView, FingerViews)};
static constexpr KMethod constructors[] = {KMethodOf<FIRecordCreate>(u"FIRecordCreate")};
K_OBJECT_TYPE(FIRecord, KObject, .constructors = constructors, .properties = properties,
              .collections = collections)

const BdifViewRules& FIRecord::ViewRules() const {
  static constexpr BdifViewRules rules10 = RulesWith(limits10), rules20 = RulesWith(limits20),
                                 rules25 = RulesWith(limits25);
  return edition.version == fir10 ? rules10 : edition.version == fir20 ? rules20 : rules25;
}

std::vector<FirImageSettings> FIRecord::Images() const {
  if (edition.version == fir10) return {image};
  std::vector<FirImageSettings> images;
  for (const KRef<BdifView>& view : views)
    images.push_back(FirFingerViewGetImageSettings(static_cast<FirFingerView&>(*view), this));
  return images;
}

// ---- Making records ----

KResult FIRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HFIRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_TRY(FirCheckEdition(standard, version));
  KRef<FIRecord> record;
  K_TRY(KCreate(record.Out()));
  record->edition = {standard, version};
  record->flags |= flags & (BDIF_ANY_CBEFF_PRODUCT_ID | FIR_ALLOW_ANSI_IMAGE_QUALITY);
  if (standard == BdifStandard::Ansi) record->cbeffProductId = bdifOwnProductId;
  *phRecord = record.Detach();
  return 0;
}

KResult FIRecordAddFingerViewEx(HFIRecord hRecord, HFirFingerView* phFingerView) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFingerView);
  KRef<FirFingerView> view;
  K_TRY(FirFingerViewCreate(hRecord->edition.standard, hRecord->edition.version, hRecord->flags, view.Out()));
  K_TRY(hRecord->Attach(view));
  *phFingerView = view.Detach();
  return 0;
}
