/*
 * Converts the blocks behind a finger view's image between bytes and the view's fields. Reading
 * walks the blocks up to the reader's end, gives each a reader of its own, and adds segments,
 * annotations, comment and vendor data through the view's public functions, so that saved values
 * meet the same checks as a caller's. Writing puts out segmentation, annotations, comment and
 * vendor blocks in that order and leaves out those the view does not have. The field order of a
 * segmentation block stands once, in templates that both directions share.
 */
#include "standards/iso/fingers/FirExtendedData.h"

namespace {

enum BlockCode : KUInt16 { Segmentation = 1, Annotations = 2, Comment = 3 };  // vendors' from 256 on

KResult Require(bool isValid, const KWChar* message) {
  return isValid ? KResult(0) : KErrorReportW(keFailed, message);
}

// ---- Segmentation ----

KResult SegmentationHeadBytes(auto& io, auto& segmentation) {
  return io(segmentation.ownerId, segmentation.algorithmId, segmentation.qualityScore,
            segmentation.qualityAlgorithmId, segmentation.qualityAlgorithmOwnerId);
}

// Works both ways: a reader fills the segment, a writer gets a const one. A change of order here
// therefore changes reading and writing together. Only ISO ends a segment with its orientation.
KResult SegmentBytes(auto& io, const BdifEdition& edition, auto& segment) {
  K_TRY(io(segment.fingerPosition, segment.fingerQuality));
  K_TRY(io.Items(KUInt8(), segment.coordinates,
                 [&](auto& point) { return io(BdifIn<2>(point.x), BdifIn<2>(point.y)); }));
  return edition.standard == BdifStandard::Iso ? io(segment.fingerOrientation) : KResult(0);
}

// ISO has a count for each outcome without segments.
constexpr KUInt8 severalFingers = 0, failed = 255;

KResult ReadSegmentation(BdifReader& io, FirFingerView& view) {
  using enum BdifFPSegmentationStatus;
  const bool isIso = view.edition.standard == BdifStandard::Iso;
  KUInt8 count;
  K_TRY(SegmentationHeadBytes(io, view.segmentation));
  K_TRY(Require(KBiometricQualityIsValid(view.segmentation.qualityScore),
                u"Segmentation quality score is invalid"));
  K_TRY(io(count));
  // In ISO, 0 and 255 are outcomes rather than counts, and nothing follows them. An ANSI 0 goes on
  // to the range check and fails there.
  if (isIso && (count == severalFingers || count == failed)) {
    view.segmentation.status = count == failed ? Failed : MultiFingerImpression;
    return 0;
  }
  K_TRY(Require(count >= 1 && count <= FIRFV_MAX_FINGER_SEGMENT_COUNT, u"Finger segment's count is invalid"));
  // A lone segment in ANSI stands for a failed segmentation, so a count of 1 gives Failed there,
  // and the segment is still read and kept.
  view.segmentation.status = FirMeansFailure(view.edition.standard, count) ? Failed : Successful;
  for (; count > 0; count--) {
    KRef<FirFingerViewSegment> segment;
    K_TRY(FirFingerViewSegmentCreate(segment.Out()));
    K_TRY(SegmentBytes(io, view.edition, *segment));
    K_TRY(
        Require(KBiometricQualityIsValid(segment->fingerQuality), u"Segmented finger's quality is invalid"));
    K_TRY(Require(segment->HasOutline(), u"Segmentation coordinates count is invalid"));
    K_TRY(FirFingerViewAddFingerSegment(&view, segment));
  }
  return 0;
}

KResult WriteSegmentation(BdifWriter& io, const FirFingerView& view) {
  const bool isFailedIso = view.edition.standard == BdifStandard::Iso &&
                           view.segmentation.status == BdifFPSegmentationStatus::Failed;
  K_TRY(SegmentationHeadBytes(io, view.segmentation));
  // MultiFingerImpression needs no case of its own: FirFingerViewCheck allows it no segments, so
  // the count comes out as 0, which ReadSegmentation turns back into that status.
  K_TRY(io(isFailedIso ? failed : KUInt8(view.fingerSegments.count)));
  for (const KRef<FirFingerViewSegment>& segment : view.fingerSegments) {
    K_TRY(FirFingerViewSegmentCheck(*segment, view.edition));  // it may have changed since it came in
    K_TRY(SegmentBytes(io, view.edition, std::as_const(*segment)));
  }
  return 0;
}

// ---- The other blocks ----

KResult ReadAnnotations(BdifReader& io, FirFingerView& view) {
  KUInt8 count;
  K_TRY(io(count));
  K_TRY(Require(count <= FIRFV_MAX_ANNOTATION_COUNT,
                u"Saved annotations count is more than FIRFV_MAX_ANNOTATION_COUNT"));
  for (; count > 0; count--) {
    BdifFPAnnotation annotation;
    K_TRY(io(annotation.fingerPosition, annotation.annotationCode));
    K_TRY(Require(KEnumIsValid(annotation.annotationCode), u"Value of saved annotation code is invalid"));
    K_TRY(FirFingerViewAddAnnotation(&view, &annotation));
  }
  return 0;
}

KResult ReadComment(BdifReader& io, FirFingerView& view) {
  // The text has neither a count nor a terminator; it is whatever is left of the block.
  const std::string_view text(reinterpret_cast<const KAChar*>(io.at), io.Rest());
  io.at = io.end;
  return FirFingerViewSetComment(&view, text);
}

KResult ReadVendorData(BdifReader& io, FirFingerView& view, KUInt16 code) {
  BdifFPExtendedData value{code};
  K_TRY(io.Data(io.Rest(), value.data));
  // Codes 4 to 255 also arrive here, and CheckVendorExtendedData refuses them because vendors'
  // codes start at 256.
  return FirFingerViewAddVendorExtendedData(&view, &value);
}

KResult ReadBlock(BdifReader& io, FirFingerView& view, KUInt16 code) {
  K_TRY(Require(code != 0, u"TypeId of extended data block is invalid"));
  if (code == Segmentation) {
    // Must be asked before reading, because ReadSegmentation sets the status. A second
    // segmentation block thus fails, and so does one with bytes left over.
    const bool isFirst = view.segmentation == FirSegmentation();
    K_TRY(ReadSegmentation(io, view));
    return Require(isFirst && io.Rest() == 0,
                   u"Calculated and saved value of segmentation length do not match");
  }
  if (code == Annotations) {
    // Asked before reading as well, since each annotation raises the count. A block that holds 0
    // annotations leaves the next one still the first.
    const bool isFirst = view.annotations.count == 0;
    K_TRY(ReadAnnotations(io, view));
    return Require(isFirst && io.Rest() == 0,
                   u"Calculated and saved value of annotation data length do not match");
  }
  return code == Comment ? ReadComment(io, view) : ReadVendorData(io, view, code);
}

}  // namespace

KResult FirExtendedDataBytes(BdifReader& io, FirFingerView& view) {
  constexpr KInt32 headSize = 4;
  while (io.Rest() > 0) {
    KUInt16 code, length;
    K_TRY(io(code, length));
    // The saved length includes the code and the length itself: 4 is an empty block, 9 leaves 5
    // bytes of content, and 3 would make the subtraction below negative.
    K_TRY(Require(length >= headSize, u"Extended data length is less than expected"));
    const KSizeType size = KSizeType(length - headSize);
    K_TRY(Require(size <= io.Rest(), u"Extended data length is bigger than size, left to read"));
    // The block's reader ends where the block ends, so a wrong count inside it cannot run on into
    // the next block.
    BdifReader block(io.at, size, io.flags);
    K_TRY(ReadBlock(block, view, code));
    io.at = block.end;
  }
  return 0;
}

KResult FirExtendedDataBytes(BdifWriter& io, const FirFingerView& view) {
  const auto block = [&](bool isThere, KUInt16 code, auto body) {
    if (!isThere) return KResult(0);
    K_TRY(io(code));
    return io.Part(KUInt16(), 2, nullptr, body);
  };
  const std::u16string_view comment = KStringViewW(view.comment);
  K_TRY(block(view.segmentation.status != FirSegmentation().status, Segmentation,
              [&](BdifWriter& to) { return WriteSegmentation(to, view); }));
  K_TRY(block(view.annotations.count > 0, Annotations, [&](BdifWriter& to) {
    return to.Items(KUInt8(), view.annotations,
                    [&](auto& value) { return to(value.fingerPosition, value.annotationCode); });
  }));
  K_TRY(block(!comment.empty(), Comment, [&](BdifWriter& to) {
    // FirFingerViewSetComment lets in only characters below 128, so one byte holds each without
    // loss.
    for (const KWChar c : comment) K_TRY(to(KUInt8(c)));
    return KResult(0);
  }));
  for (const BdifFPExtendedData& value : view.vendorExtendedData)
    K_TRY(block(true, value.code, [&](BdifWriter& to) { return to.Data(0, value.data); }));
  return 0;
}
