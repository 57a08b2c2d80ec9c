/*
 * Holds one finger image with its settings, quality and certification blocks, segments,
 * annotations, comment and vendor data, and guards what goes into it. Every view gets its edition
 * when it is created, and the gates and value checks here read that edition to decide whether a
 * field exists and what it may hold. Setters judge a value by itself or against its own list;
 * rules that tie several fields together wait for FirFingerViewCheck, which needs the record too.
 * Segments are objects with an owner, so they have handwritten functions, while the other lists
 * come from K_COLLECTION.
 */
#include "standards/iso/fingers/FirFingerView.h"

#include <algorithm>

#include "core/object/KType.h"
#include "standards/iso/fingers/FIRecord.h"

namespace {

// ---- Which edition has what ----

KResult In10(const BdifEdition& edition) {
  if (edition.version == fir10) return 0;
  return KErrorReportW(keNotSupported,
                       u"Current field is supported only in FirFingerImage Iso and Ansi versions 1.0.");
}
// FirCheckEdition gives 2.0 to ISO alone, so this gate keeps out every ANSI view as well.
KResult In20(const BdifEdition& edition) {
  if (edition.version == fir20) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FirFingerImage Iso version 2.0.");
}
// Lets through ISO 2.0 and ANSI 2.5, the two editions other than 1.0 that FirCheckEdition accepts.
KResult Since20(const BdifEdition& edition) {
  if (edition.version != fir10) return 0;
  return KErrorReportW(
      keNotSupported,
      u"Current field is supported only in FirFingerImage Iso version 2.0. and Ansi version 2.5.");
}
// These follow FirFingerViewGetImageSettings: in 1.0 all image settings come from the record, and
// in 2.5 the compression still does, so only a 2.0 view has a compression of its own.
constexpr auto HasImageSettings = Since20, HasCompression = In20;

// Asking for a count or capacity and removing items put nothing into a view that its edition
// lacks, so these need no edition check.
constexpr bool IsFree(BdifAccess access) {  // in any edition
  return access == BdifAccess::Count || access == BdifAccess::Capacity || access == BdifAccess::Removal;
}
KResult BlocksIn20(const BdifEdition& edition, BdifAccess access) {
  return IsFree(access) ? KResult(0) : In20(edition);
}
KResult BlocksSince20(const BdifEdition& edition, BdifAccess access) {
  return IsFree(access) ? KResult(0) : Since20(edition);
}
// Stricter than the two gates above: here even the count is refused in 1.0, while capacity and
// removal stay free.
KResult FingersSince20(const BdifEdition& edition, BdifAccess access) {
  return IsFree(access) && access != BdifAccess::Count ? KResult(0) : Since20(edition);
}

// ---- What values may be ----

KResult GoToPosition(HFirFingerView hFingerView, BdifFPPosition value) {
  K_VALID(FirIsPositionValid(hFingerView->edition.version, value), value);
  // The position also serves as the view's group number, so a new position goes through
  // BdifViewChangeGroup instead of being stored directly. The check comes first, so a refused
  // position leaves the group as it was.
  return BdifViewChangeGroup(hFingerView, KInt32(value));
}
KResult CheckImageQuality(HFirFingerView hFingerView, KUInt8 value) {
  // The view's own flags decide here, so whether an ANSI view takes scores from 0 to 100 is
  // settled by what FirFingerViewCreate was given.
  K_VALID(FirIsImageQualityValid(hFingerView->edition.standard, hFingerView->flags, value), value);
  return 0;
}
KResult CheckImpressionType(HFirFingerView hFingerView, BdifFPImpressionType value) {
  K_VALID(FirIsImpressionTypeValid(hFingerView->edition.version, value), value);
  return 0;
}
KResult CheckImageData(HFirFingerView, HKBuffer hValue) {
  K_NOT_NULL(hValue);
  return 0;
}
constexpr auto CheckCompression = KAcceptAny;  // until the view is saved
KResult CheckSegmentationStatus(HFirFingerView hFingerView, BdifFPSegmentationStatus value) {
  const bool isForAnsi = value != BdifFPSegmentationStatus::MultiFingerImpression;
  // The default status is accepted in either standard, which lets a caller take the segmentation
  // back. MultiFingerImpression is for ISO only, because an ANSI block has no count that could
  // express it.
  K_VALID(value == FirSegmentation().status ||
              (KEnumIsValid(value) && (isForAnsi || hFingerView->edition.standard == BdifStandard::Iso)),
          value);
  return 0;
}
KResult CheckSegmentationQuality(HFirFingerView, KUInt8 value) {
  return KBiometricQualityIsValid(value)
             ? KResult(0)
             : KErrorReportW(keFormat, u"Segmentation quality score value is invalid");
}

KResult CheckQualityBlock(HFirFingerView hFingerView, const BdifQualityBlock& value, KInt32 index,
                          bool isNew) {
  const BdifStandard standard = hFingerView->edition.standard;
  if (!BdifIsQualityScoreValid(value.score, standard))
    return isNew ? KErrorReportW(keArgument, u"Quality score value is invalid")
                 : KErrorReportW(keArgument, u"pValue is invalid", u"pValue");
  // The score alone is not enough: the block is also checked against those already in the list,
  // with its index and whether it is added or replaces one.
  return BdifQualityBlocksCheckPlace(hFingerView->qualityBlocks, standard, value, index, isNew);
}
KResult CheckAnnotation(HFirFingerView hFingerView, const BdifFPAnnotation& value, KInt32 index, bool isNew) {
  // Only an added annotation can exceed the limit; replacing one in a full list must still work.
  if (isNew && hFingerView->annotations.count >= FIRFV_MAX_ANNOTATION_COUNT)
    return KErrorReportW(keFailed, u"Annotations count already is egual to FIRFV_MAX_ANNOTATION_COUNT");
  if (index >= FIRFV_MAX_ANNOTATION_COUNT)
    return KErrorReportW(keFailed, u"Annotations index value is invalid");
  // The rule depends on the standard and not on the version. For ANSI it is 0 to 10, so 13 is
  // refused there but accepted for ISO.
  if (!FirIsAnnotationPositionValid(hFingerView->edition.standard, value.fingerPosition))
    return KErrorReportW(keFailed, u"Value of finger position in annotation is invalid");
  if (!KEnumIsValid(value.annotationCode))
    return KErrorReportW(keFailed, u"Value of annotation code in annotation is invalid");
  return 0;
}
KResult CheckAnnotationCapacity(KInt32 value) {
  if (value <= FIRFV_MAX_ANNOTATION_COUNT) return 0;
  return KErrorReportW(keFailed, u"Annotations capacity is more than FIRFV_MAX_ANNOTATION_COUNT");
}
KResult CheckVendorExtendedData(HFirFingerView hFingerView, const BdifFPExtendedData& value, KInt32,
                                bool isNew) {
  constexpr KUInt16 leastCode = 256;  // those below belong to the standard
  if (isNew && hFingerView->vendorExtendedData.count >= FIRFV_MAX_VENDOR_SPECIFIED_EXTENDED_BLOCK_COUNT)
    return KErrorReportW(keFailed,
                         u"Vendor specified extended data block's quantity already reached "
                         u"FIRFV_MAX_VENDOR_SPECIFIED_EXTENDED_BLOCK_COUNT");
  // 255 is refused and 256 accepted. This also keeps a vendor block from taking the code of
  // segmentation, annotations or the comment, which would make it read back as one of those.
  if (value.code < leastCode) return KErrorReportW(keFormat, u"Value of extended data code is invalid");
  return 0;
}

}  // namespace

// The same list makes the functions here and the rows in the properties table below, so the two
// stay in step.
FIR_FINGER_VIEW_FIELDS(K_GETTER, K_FIELD, FirFingerView, hFingerView)

KResult FirFingerViewGetComment(HFirFingerView hFingerView, HKString* phValue) {
  K_NOT_NULL(hFingerView);
  K_TRY(Since20(hFingerView->edition));
  K_GET(hFingerView, comment, phValue);
}

KResult FirFingerViewSetComment(HFirFingerView hFingerView, const KText& hValue) {
  K_NOT_NULL(hFingerView);
  K_TRY(Since20(hFingerView->edition));
  // A saved comment has one byte per character, so a character such as 233 is refused here and not
  // when the view is written. Comments read from a record pass through this check too.
  if (std::ranges::any_of(KStringViewW(hValue), [](KWChar c) { return c >= 128; }))
    return KErrorReportW(keInvalidOperation, u"Comment contains non-ASCII character");
  return KSet(hFingerView, hFingerView->comment, hValue, u"Comment");
}

// The last arguments name the gate and the value check of each list. Quality blocks and
// annotations exist from 2.0 on, certification blocks and vendor data only in 2.0 and therefore
// only in ISO. Annotations alone also limit the capacity.
K_COLLECTION(FirFingerView, hFingerView, QualityBlock, QualityBlocks, BdifQualityBlock,
             hFingerView->qualityBlocks, BlocksSince20, CheckQualityBlock)
K_COLLECTION(FirFingerView, hFingerView, CertificationBlock, CertificationBlocks, BdifCertificationBlock,
             hFingerView->certificationBlocks, BlocksIn20, BdifCheckCertificationBlock)
K_COLLECTION(FirFingerView, hFingerView, VendorExtendedData, VendorExtendedDatas, BdifFPExtendedData,
             hFingerView->vendorExtendedData, BlocksIn20, CheckVendorExtendedData)
K_COLLECTION(FirFingerView, hFingerView, Annotation, Annotations, BdifFPAnnotation, hFingerView->annotations,
             FingersSince20, CheckAnnotation, CheckAnnotationCapacity)

// ---- Segments ----

// Whether the segment can come in. One that is there already may be put there again.
static KResult CheckSegment(const FirFingerView& view, HFirFingerViewSegment hValue) {
  K_TRY(FirFingerViewSegmentCheck(*hValue, view.edition));
  // A segment belongs to at most one view. One without an owner may come in, and so may one this
  // view owns already, which FirFingerViewSetFingerSegment needs for putting a segment back in its
  // place.
  const KRef<KObject> owner = hValue->owner.Get();
  return !owner || owner == &view
             ? KResult(0)
             : KErrorReportW(keInvalidOperation, u"FirFingerViewSegment already has an owner");
}

KResult FirFingerViewGetFingerSegmentCount(HFirFingerView hFingerView, KInt32* pValue) {
  BDIF_GATED(hFingerView, FingersSince20, Count);
  return KListGetCount(&hFingerView->fingerSegments, pValue);
}

// Works in any edition, as FingersSince20 leaves capacity free, whereas the count above is refused
// in 1.0.
KResult FirFingerViewGetFingerSegmentCapacity(HFirFingerView hFingerView, KInt32* pValue) {
  K_NOT_NULL(hFingerView);
  return KListGetCapacity(&hFingerView->fingerSegments, pValue);
}

KResult FirFingerViewSetFingerSegmentCapacity(HFirFingerView hFingerView, KInt32 value) {
  // Making room counts as preparing to add, so unlike reading the capacity it is refused in 1.0.
  BDIF_GATED(hFingerView, FingersSince20, Room);
  if (value > FIRFV_MAX_FINGER_SEGMENT_COUNT)
    return KErrorReportW(keFailed, u"Finger segment's capacity is more than FIRFV_MAX_FINGER_SEGMENT_COUNT");
  return KListSetCapacity(&hFingerView->fingerSegments, value);
}

KResult FirFingerViewGetFingerSegment(HFirFingerView hFingerView, KInt32 index,
                                      HFirFingerViewSegment* phValue) {
  BDIF_GATED(hFingerView, FingersSince20, Read);
  return KCollectionGetObject(hFingerView->fingerSegments, index, phValue);
}

KResult FirFingerViewGetFingerSegments(HFirFingerView hFingerView, HFirFingerViewSegment** parhValues,
                                       KInt32* pCount) {
  BDIF_GATED(hFingerView, FingersSince20, Read);
  return KObjectsToArray(hFingerView->fingerSegments.Span(), parhValues, pCount);
}

KResult FirFingerViewSetFingerSegment(HFirFingerView hFingerView, KInt32 index,
                                      HFirFingerViewSegment hValue) {
  K_NOT_NULL(hValue);
  BDIF_GATED(hFingerView, FingersSince20, Write);
  // All checks, the index included, come before the old segment leaves, so a refused call keeps
  // the list as it was.
  K_TRY(CheckSegment(*hFingerView, hValue));
  K_INDEX(index, hFingerView->fingerSegments.count);
  // If the list holds the only reference to this segment, Leave would destroy it before Join could
  // put it back.
  const KRef<FirFingerViewSegment> value(hValue);  // which may stand in this place, and only here
  K_TRY(hFingerView->fingerSegments.Leave(index, 1));
  return hFingerView->fingerSegments.Join(hFingerView, index, value);
}

KResult FirFingerViewAddFingerSegment(HFirFingerView hFingerView, HFirFingerViewSegment hValue,
                                      KInt32* pIndex) {
  K_NOT_NULL(hFingerView);
  // The count before the insertion is the index of the new last place. It is reported only on
  // success, and the null check of hValue and the limit are left to the insertion.
  const KInt32 index = hFingerView->fingerSegments.count;
  K_TRY(FirFingerViewInsertFingerSegment(hFingerView, index, hValue));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult FirFingerViewInsertFingerSegment(HFirFingerView hFingerView, KInt32 index,
                                         HFirFingerViewSegment hValue) {
  K_NOT_NULL(hValue);
  BDIF_GATED(hFingerView, FingersSince20, Write);
  // Comparing the larger of the two covers both a list that is already full and an index past the
  // limit in a shorter list.
  if (std::max(hFingerView->fingerSegments.count, index) >= FIRFV_MAX_FINGER_SEGMENT_COUNT)
    return KErrorReportW(keFailed,
                         u"FingerView can not have more than FIRFV_MAX_FINGER_SEGMENT_COUNT segments");
  K_TRY(CheckSegment(*hFingerView, hValue));
  return hFingerView->fingerSegments.Join(hFingerView, index, hValue);
}

KResult FirFingerViewRemoveFingerSegmentAt(HFirFingerView hFingerView, KInt32 index) {
  K_NOT_NULL(hFingerView);
  K_INDEX(index, hFingerView->fingerSegments.count);
  return hFingerView->fingerSegments.Leave(index, 1);
}

// Has no edition gate, in line with Removal being free in FingersSince20, so a view can be emptied
// whatever its edition.
KResult FirFingerViewClearFingerSegments(HFirFingerView hFingerView) {
  K_NOT_NULL(hFingerView);
  return hFingerView->fingerSegments.Leave(0, hFingerView->fingerSegments.count);
}

// ---- The type ----

static constexpr KMember properties[] = {
    FIR_FINGER_VIEW_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FirFingerView, hFingerView)  //
    KPropertyOf<FirFingerViewGetComment, FirFingerViewSetComment>(u"Comment"),
};
// Finger segments are spelled out because their functions are handwritten, and KCollectionPut
// adapts the two that take a segment handle. Vendor data is spelled out because it appears as
// VendorExtendedData, while K_COLLECTION above was given the plural VendorExtendedDatas.
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(FirFingerView, QualityBlock, QualityBlocks),
    K_COLLECTION_OF(FirFingerView, CertificationBlock, CertificationBlocks),
    KCollectionOf<FirFingerViewGetFingerSegmentCount, FirFingerViewGetFingerSegment,
                  FirFingerViewGetFingerSegmentCapacity, FirFingerViewSetFingerSegmentCapacity,
                  KCollectionPut<FirFingerViewSetFingerSegment, FirFingerView, HFirFingerViewSegment>,
                  KCollectionPut<FirFingerViewInsertFingerSegment, FirFingerView, HFirFingerViewSegment>,
                  FirFingerViewRemoveFingerSegmentAt, FirFingerViewClearFingerSegments>(u"FingerSegments"),
    K_COLLECTION_OF(FirFingerView, Annotation, Annotations),
    KCollectionOf<FirFingerViewGetVendorExtendedDataCount, FirFingerViewGetVendorExtendedData,
                  FirFingerViewGetVendorExtendedDataCapacity, FirFingerViewSetVendorExtendedDataCapacity,
                  FirFingerViewSetVendorExtendedData, FirFingerViewInsertVendorExtendedData,
                  FirFingerViewRemoveVendorExtendedDataAt, FirFingerViewClearVendorExtendedData>(
        u"VendorExtendedData"),
};
static constexpr KMethod constructors[] = {KMethodOf<FirFingerViewCreate>(u"FirFingerViewCreate")};
// Ties the tables above to the type and names FIRecord as the type that owns views.
K_OBJECT_TYPE(FirFingerView, KObject, .upperName = u"FIR_Finger_View", .constructors = constructors,
              .properties = properties, .collections = collections, .ownerTypeOf = FIRecordTypeOf)

KResult FirFingerViewCreate(BdifStandard standard, KVersion version, KUInt32 flags,
                            HFirFingerView* phFingerView) {
  K_NOT_NULL(phFingerView);
  // Everything later relies on the pair being valid, for instance on 2.5 meaning ANSI. The
  // caller's handle is set only at the end, so a failure on the way hands out no half-made view.
  K_TRY(FirCheckEdition(standard, version));
  KRef<FirFingerView> view;
  K_TRY(KCreate(view.Out()));
  view->edition = {standard, version};
  // Other bits of the caller's flags are dropped: 0x5 adds only 0x4.
  view->flags |= flags & FIR_ALLOW_ANSI_IMAGE_QUALITY;
  // The start value has to pass FirIsImageQualityValid: an ANSI view without the flag accepts
  // nothing but kbqUnknown, while ISO accepts 100.
  view->imageQuality = standard == BdifStandard::Ansi ? kbqUnknown : 100;
  *phFingerView = view.Detach();
  return 0;
}

// The segments leave before the base closes. An error there does not stop the base from closing,
// and the first error is the one returned.
KResult FirFingerView::Close() {
  KResult result = fingerSegments.Leave(0, fingerSegments.count);
  KKeepFirst(result, BdifView::Close());
  return result;
}

// Gives the settings that really apply to the view: the record's in 1.0, the view's in 2.0, and in
// 2.5 the view's with the record's compression. The record must not be null except for a 2.0 view,
// where it is not touched.
FirImageSettings FirFingerViewGetImageSettings(const FirFingerView& view, const FIRecord* hRecord) {
  if (view.edition.version == fir10) return hRecord->image;
  FirImageSettings settings = view.image;
  if (view.edition.version == fir25) settings.compression = hRecord->image.compression;
  return settings;
}

// ---- Before a view is saved ----

static KResult CheckSegmentation(const FirFingerView& view) {
  using enum BdifFPSegmentationStatus;
  const BdifFPSegmentationStatus status = view.segmentation.status;
  const KInt32 count = view.fingerSegments.count;
  // With the default status the writer leaves out the whole segmentation block, so any segment,
  // owner, algorithm or score set beside it would be lost without notice. The view must therefore
  // have none of them.
  if (status == FirSegmentation().status)
    return count == 0 && view.segmentation == FirSegmentation()
               ? KResult(0)
               : KErrorReportW(keFailed,
                               u"SegmentationStatus value is equal to bfpssUnknown and FirFingerView has "
                               u"finger segments data");
  if (status == Successful && count == 0)
    return KErrorReportW(
        keFailed,
        u"SegmentationStatus value is equal to bfpssSuccessful and FirFingerView has no finger segments");
  // A block with this count would be read back as Failed, so it cannot be saved as Successful. Two
  // ANSI segments pass, one does not.
  if (status == Successful && FirMeansFailure(view.edition.standard, count))
    return KErrorReportW(keNotSupported,
                         u"One finger segment means in Ansi version 2.5. that segmentation has failed");
  if (status == Successful) return 0;
  // Only Failed and MultiFingerImpression get this far. ISO saves them as 255 and 0 in place of a
  // count, and the reader stops there, so segments behind them could not be read back.
  if (view.edition.standard == BdifStandard::Iso && count > 0)
    return KErrorReportW(keFailed,
                         u"SegmentationStatus value is not equal to bfssSuccessful and FirFingerView has "
                         u"more than zero finger segments");
  // ANSI expresses failure by a count of exactly 1, so a failed view needs that one segment: with
  // 0 the reader would refuse the block, and with 2 it would take the status for Successful.
  if (view.edition.standard == BdifStandard::Ansi && count != 1)
    return KErrorReportW(
        keFailed, u"SegmentationStatus value is equal to bfpssFailed and segments count is not equal to 1");
  return 0;
}

KResult FirFingerViewCheck(const FirFingerView& view, const FIRecord& record) {
  if (!view.imageData) return KErrorReportW(keIndexOutOfRange, u"FirFingerView desn't have image data");
  // A 1.0 view has no segmentation and takes its image settings from the record, so only the image
  // data is its own to check.
  if (view.edition.version == fir10) return 0;
  const FirImageSettings settings = FirFingerViewGetImageSettings(view, &record);
  const FirImageCompressionAlgorithm imageCompressionAlgorithm = settings.compression;
  K_TRY(CheckSegmentation(view));
  K_TRY(FirCheckResolutions(settings));
  K_VALID_AS(FirIsPixelDepthValid(view.image.pixelDepth), u"pFingerView->pixelDepth");
  // This is where compression is finally judged, since CheckCompression accepts any value. In 2.5
  // it is the record's value that is tested, and the depth is then matched against the same
  // settings.
  K_VALID(FirIsCompressionValid(view.edition.version, imageCompressionAlgorithm), imageCompressionAlgorithm);
  return FirCheckDepthCompatible(settings);
}
