#include "standards/iso/fingers/FirFingerViewSegment.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/object/KType.h"
#include "standards/iso/fingers/FirFingerView.h"

namespace {

constexpr KWChar invalidPosition[] = u"Finger segment's value of finger position is invalid";

KResult CheckCoordinate(HFirFingerViewSegment hFingerViewSegment, const KPoint&, KInt32 replacedIndex) {
  if (replacedIndex >= 0 || hFingerViewSegment->coordinates.count < FIRFV_FINGER_SEGMENT_MAX_COORDINATE_COUNT)
    return 0;
  return KErrorReportW(
      keOverflow, u"No more than FIRFV_FINGER_SEGMENT_MAX_COORDINATE_COUNT coordinate pairs are allowed");
}

}  // namespace

KResult FirFingerViewSegmentGetFingerPosition(HFirFingerViewSegment hFingerViewSegment,
                                              BdifFPPosition* pValue) {
  K_GET(hFingerViewSegment, fingerPosition, pValue);
}
KResult FirFingerViewSegmentSetFingerPosition(HFirFingerViewSegment hFingerViewSegment,
                                              BdifFPPosition value) {
  K_NOT_NULL(hFingerViewSegment);
  if (!FirIsSegmentPositionValid(fir25, value)) return KErrorReportW(keFailed, invalidPosition);
  return KSet(hFingerViewSegment, hFingerViewSegment->fingerPosition, value, u"FingerPosition");
}

KResult FirFingerViewSegmentGetFingerQuality(HFirFingerViewSegment hFingerViewSegment, KUInt8* pValue) {
  K_GET(hFingerViewSegment, fingerQuality, pValue);
}
KResult FirFingerViewSegmentSetFingerQuality(HFirFingerViewSegment hFingerViewSegment, KUInt8 value) {
  K_NOT_NULL(hFingerViewSegment);
  if (!KBiometricQualityIsValid(value))
    return KErrorReportW(keFailed, u"Segmented finger's quality is invalid");
  return KSet(hFingerViewSegment, hFingerViewSegment->fingerQuality, value, u"FingerQuality");
}

KResult FirFingerViewSegmentGetFingerOrientation(HFirFingerViewSegment hFingerViewSegment, KUInt8* pValue) {
  K_GET(hFingerViewSegment, fingerOrientation, pValue);
}
KResult FirFingerViewSegmentSetFingerOrientation(HFirFingerViewSegment hFingerViewSegment, KUInt8 value) {
  K_NOT_NULL(hFingerViewSegment);
  return KSet(hFingerViewSegment, hFingerViewSegment->fingerOrientation, value, u"FingerOrientation");
}

K_COLLECTION(FirFingerViewSegment, hFingerViewSegment, Coordinate, Coordinates, KPoint,
             hFingerViewSegment->coordinates, CheckCoordinate)

static constexpr KMember properties[] = {
    KPropertyOf<FirFingerViewSegmentGetFingerPosition, FirFingerViewSegmentSetFingerPosition>(
        u"FingerPosition"),
    KPropertyOf<FirFingerViewSegmentGetFingerQuality, FirFingerViewSegmentSetFingerQuality>(u"FingerQuality"),
    KPropertyOf<FirFingerViewSegmentGetFingerOrientation, FirFingerViewSegmentSetFingerOrientation>(
        u"FingerOrientation"),
};
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(FirFingerViewSegment, Coordinate, Coordinates),
};
static constexpr KMethod constructors[] = {
    KMethodOf<FirFingerViewSegmentCreate>(u"FirFingerViewSegmentCreate")};
K_OBJECT_TYPE(FirFingerViewSegment, KObject, .upperName = u"FIR_Finger_View_Segment",
              .constructors = constructors, .properties = properties, .collections = collections,
              .ownerTypeOf = FirFingerViewTypeOf)

KResult FirFingerViewSegmentCreate(HFirFingerViewSegment* phFingerViewSegment) {
  K_NOT_NULL(phFingerViewSegment);
  return KCreate(phFingerViewSegment);
}

KResult FirFingerViewSegment::Clone(HKObject* phClone) {
  KRef<FirFingerViewSegment> clone;
  K_TRY(KCreate(clone.Out()));
  clone->fingerPosition = fingerPosition;
  clone->fingerQuality = fingerQuality;
  clone->fingerOrientation = fingerOrientation;
  K_TRY(clone->coordinates.CopyFrom(coordinates));
  *phClone = clone.Detach();
  return 0;
}

KResult FirFingerViewSegment::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult FirFingerViewSegmentCheck(const FirFingerViewSegment& segment, const BdifEdition& edition) {
  if (!FirIsSegmentPositionValid(edition.version, segment.fingerPosition))
    return KErrorReportW(keFailed, invalidPosition);
  if (!KBiometricQualityIsValid(segment.fingerQuality))
    return KErrorReportW(keFailed, u"Finger segment's value of quality score is invalid");
  if (edition.standard == BdifStandard::Ansi && segment.fingerOrientation != 0)
    return KErrorReportW(keFailed, u"Finger segment's value of orientation is invalid");
  if (!segment.HasOutline())
    return KErrorReportW(keFailed, u"Finger segment's number of coordinate pairs is invalid");
  return 0;
}
