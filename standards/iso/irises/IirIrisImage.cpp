#include "standards/iso/irises/IirIrisImage.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/object/KType.h"
#include "standards/iso/irises/IIRecord.h"

namespace {

// ---- Which edition has what ----

KResult In10(const BdifEdition& edition) {
  if (edition.version == iir10) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in IirIrisImage version 1.0.");
}
KResult In20(const BdifEdition& edition) {
  if (edition.version == iir20) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in IirIrisImage version 2.0.");
}
KResult BlocksIn20(const BdifEdition& edition, BdifAccess) { return In20(edition); }

// ---- What values may be ----

KResult CheckKnown(HIirIrisImage, auto value) {
  K_VALID(KEnumIsValid(value), value);
  return 0;
}
KResult GoToPosition(HIirIrisImage hIrisImage, BdifEyePosition value) {
  K_VALID(KEnumIsValid(value), value);
  return BdifViewChangeGroup(hIrisImage, KInt32(value));
}
KResult CheckQuality(HIirIrisImage hIrisImage, KUInt8 value) {
  K_VALID(IirIsQualityValid(hIrisImage->edition.standard, value), value);
  return 0;
}
KResult CheckImageType(HIirIrisImage, IirImageKind value) {
  K_VALID(IirIsImageTypeValid(value), value);
  return 0;
}

// In 1.0 the record says it for all its images.
KResult CheckSame(HIirIrisImage hIrisImage, auto field, auto value, const KWChar* differs) {
  const KRef<IIRecord> record = BdifViewRecord<IIRecord>(*hIrisImage);
  const bool isFree = !record || hIrisImage->edition.version != iir10;
  return isFree || record->*field == value ? KResult(0) : KErrorReportW(keArgumentFormat, differs);
}
KResult CheckImageFormat(HIirIrisImage hIrisImage, IirImageFormat imageFormat) {
  K_VALID(IirImageFormats(hIrisImage->edition.version).Has(imageFormat), imageFormat);
  return CheckSame(hIrisImage, &IIRecord::imageFormat, imageFormat, iirOtherFormat);
}
KResult CheckDepth(HIirIrisImage hIrisImage, KUInt8 value) {
  return CheckSame(hIrisImage, &IIRecord::intensityDepth, value, iirOtherDepth);
}

KResult CheckWidth(HIirIrisImage hIrisImage, KUInt16 value) {
  if (!hIrisImage->imageData || value == hIrisImage->picture.width) return 0;
  return KErrorReportW(keInvalidOperation, u"Can not set imageWidth after imageData was set.");
}
KResult CheckHeight(HIirIrisImage hIrisImage, KUInt16 value) {
  if (!hIrisImage->imageData || value == hIrisImage->picture.height) return 0;
  return KErrorReportW(keInvalidOperation, u"Can not set imageHeight after imageData was set.");
}

KResult CheckQualityBlock(HIirIrisImage hIrisImage, const BdifQualityBlock& value, KInt32 index, bool isNew) {
  if (!BdifIsQualityScoreValid(value.score, hIrisImage->edition.standard))
    return KErrorReportW(keArgument, u"pValue->qualityScore is invalid", u"pValue");
  return BdifQualityBlocksCheckPlace(hIrisImage->qualityBlocks, hIrisImage->edition.standard, value, index,
                                     isNew);
}
KResult CheckQualityBlockCapacity(KInt32 value) {
  constexpr KInt32 maxCount = 255;
  return value <= maxCount ? KResult(0)
                           : KErrorReportW(keOverflow, u"No more than 255 quality blocks are allowed");
}

}  // namespace

IIR_IRIS_IMAGE_FIELDS(K_GETTER, K_FIELD, IirIrisImage, hIrisImage)

K_COLLECTION(IirIrisImage, hIrisImage, QualityBlock, QualityBlocks, BdifQualityBlock,
             hIrisImage->qualityBlocks, BlocksIn20, CheckQualityBlock, CheckQualityBlockCapacity)

static constexpr KMember properties[] = {
    IIR_IRIS_IMAGE_FIELDS(K_GETTER_ROW, K_FIELD_ROW, IirIrisImage, hIrisImage)  //
};
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(IirIrisImage, QualityBlock, QualityBlocks),
};
static constexpr KMethod constructors[] = {KMethodOf<IirIrisImageCreate>(u"IirIrisImageCreate")};
K_OBJECT_TYPE(IirIrisImage, KObject, .upperName = u"IIR_Iris_Image", .constructors = constructors,
              .properties = properties, .collections = collections, .ownerTypeOf = IIRecordTypeOf)

KResult IirIrisImageCreate(BdifStandard standard, KVersion version, KUInt32, HIirIrisImage* phIrisImage) {
  K_NOT_NULL(phIrisImage);
  K_TRY(IirCheckEdition(standard, version));
  KRef<IirIrisImage> image;
  K_TRY(KCreate(image.Out()));
  image->edition = {standard, version};
  if (standard == BdifStandard::Ansi) image->quality = kbqUnknown;
  *phIrisImage = image.Detach();
  return 0;
}

KInt32 IirIrisImage::Number() const {  // from 1, among those of the eye or of the record
  const KRef<IIRecord> record = BdifViewRecord<IIRecord>(*this);
  if (!record) return -1;
  if (edition.version == iir10) return BdifViewGetNumber(*this) + 1;
  return KInt32(std::ranges::find(record->views, this) - record->views.begin()) + 1;
}
