#include "standards/iso/irises/IIRecord.h"

#include "core/object/KType.h"

namespace {

KResult In10(const BdifEdition& edition) {
  if (edition.version == iir10) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in IIRecord version 1.0.");
}

KResult CheckKnown(HIIRecord, auto value) {
  K_VALID(KEnumIsValid(value), value);
  return 0;
}

void SetInAll(const IIRecord& record, auto IirPicture::*field, auto value) {
  for (const KRef<BdifView>& view : record.views) static_cast<IirIrisImage&>(*view).picture.*field = value;
}
KResult SetFormatOfAll(HIIRecord hRecord, IirImageFormat value) {
  K_VALID(IirImageFormats(iir10).Has(value), value);
  SetInAll(*hRecord, &IirPicture::format, value);
  return 0;
}
KResult SetDepthOfAll(HIIRecord hRecord, KUInt8 intensityDepth) {
  K_ARGUMENT(intensityDepth >= 8, intensityDepth, keArgumentOutOfRange, "is less than 8");
  SetInAll(*hRecord, &IirPicture::depth, intensityDepth);
  return 0;
}

}  // namespace

II_RECORD_FIELDS(K_GETTER, K_FIELD, IIRecord, hRecord)
K_VIEWS(IIRecord, hRecord, IrisImage, IrisImages, IirIrisImage)

KResult IIRecordGetCbeffProductId(HIIRecord hRecord, KUInt32* pValue) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  K_GET(hRecord, cbeffProductId, pValue);
}
KResult IIRecordSetCbeffProductId(HIIRecord hRecord, KUInt32 value) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  if (hRecord->edition.standard == BdifStandard::Iso) return 0;
  K_VALID(BdifIsProductIdValid(value, hRecord->flags), value);
  return KSet(hRecord, hRecord->cbeffProductId, value, u"CbeffProductId");
}

KResult IIRecordGetDeviceUniqueIdentifier(HIIRecord hRecord, HKString* phValue) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  K_GET(hRecord, deviceUniqueIdentifier, phValue);
}
KResult IIRecordSetDeviceUniqueIdentifier(HIIRecord hRecord, const KText& hValue) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  KBoolean isValid;
  K_TRY(BdifIsDeviceUniqueIdentifierValid(hValue, false, &isValid));
  K_ARGUMENT(isValid, hValue, keArgumentFormat, "format is invalid");
  return KSet(hRecord, hRecord->deviceUniqueIdentifier, hValue, u"DeviceUniqueIdentifier");
}

KResult IIRecordGetGuid(HIIRecord hRecord, KGuid* pValue) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  K_GET(hRecord, guid, pValue);
}
KResult IIRecordSetGuid(HIIRecord hRecord, KGuid value) {
  K_NOT_NULL(hRecord);
  K_TRY(In10(hRecord->edition));
  if (hRecord->edition.standard == BdifStandard::Iso) return 0;
  return KSet(hRecord, hRecord->guid, value, u"Guid");
}

static constexpr KMember properties[] = {
    II_RECORD_FIELDS(K_GETTER_ROW, K_FIELD_ROW, IIRecord, hRecord)  //
    KPropertyOf<IIRecordGetCbeffProductId, IIRecordSetCbeffProductId>(u"CbeffProductId"),
    KPropertyOf<IIRecordGetDeviceUniqueIdentifier, IIRecordSetDeviceUniqueIdentifier>(
        u"DeviceUniqueIdentifier"),
    KPropertyOf<IIRecordGetGuid, IIRecordSetGuid>(u"Guid"),
};
static constexpr KCollectionMember collections[] = {K_VIEWS_OF(IIRecord, IrisImage, IrisImages)};
static constexpr KMethod constructors[] = {KMethodOf<IIRecordCreate>(u"IIRecordCreate")};
K_OBJECT_TYPE(IIRecord, KObject, .constructors = constructors, .properties = properties,
              .collections = collections)

const BdifViewRules& IIRecord::ViewRules() const {
  static constexpr KWChar hasOwner[] = u"IirIrisImage already has an owner";
  static constexpr BdifLimit limits10[] = {
      {BdifLimit::ViewsOfGroup, 65535,
       u"IIRecord already contains IIR_MAX_IRIS_IMAGE_COUNT_PER_IRIS_1_0 iris images per iris"}};
  static constexpr BdifLimit limits20[] = {
      {BdifLimit::Views, 65535, u"IIRecord already contains IIRI_MAX_IRIS_IMAGE_COUNT iris images"}};
  static constexpr BdifViewRules rules10{0, hasOwner, limits10}, rules20{0, hasOwner, limits20};
  return edition.version == iir10 ? rules10 : rules20;
}

// ---- Making records ----

KResult IIRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HIIRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_TRY(IirCheckEdition(standard, version));
  KRef<IIRecord> record;
  K_TRY(KCreate(record.Out()));
  record->edition = {standard, version};
  record->flags |= flags & BDIF_ANY_CBEFF_PRODUCT_ID;
  if (standard == BdifStandard::Ansi) record->cbeffProductId = bdifOwnProductId;
  K_TRY(KStringCreate(u"0000000000000000", record->deviceUniqueIdentifier.Out()));
  *phRecord = record.Detach();
  return 0;
}

static KResult CheckPicture(const IIRecord& record, const IirPicture& picture) {
  if (picture.format != record.imageFormat) return KErrorReportW(keArgumentFormat, iirOtherFormat);
  if (picture.depth != record.intensityDepth) return KErrorReportW(keArgumentFormat, iirOtherDepth);
  if (picture.width != record.rawImageWidth || picture.height != record.rawImageHeight)
    return KErrorReportW(keArgumentFormat, iirOtherSize);
  return 0;
}

KResult IIRecordAddIrisImage(HIIRecord hRecord, HIirIrisImage hIrisImage, KInt32* pIndex) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hIrisImage);
  if (hRecord->edition.version == iir10 && hIrisImage->imageData)
    K_TRY(CheckPicture(*hRecord, hIrisImage->picture));
  K_TRY(hRecord->Attach(hIrisImage, pIndex));
  hRecord->ShareWith(*hIrisImage);
  return 0;
}

void IIRecord::ShareWith(IirIrisImage& image) const {
  if (edition.version != iir10) return;
  image.picture.format = imageFormat;
  image.picture.depth = intensityDepth;
  image.picture.width = rawImageWidth;
  image.picture.height = rawImageHeight;
}
