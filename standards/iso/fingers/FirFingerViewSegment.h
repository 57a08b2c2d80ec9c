// Where one finger lies in an image of several.

#pragma once

#include "core/object/KRect.h"
#include "core/services/lists/KCollection.h"
#include "standards/iso/fingers/FirEdition.h"

inline constexpr KInt32 FIRFV_FINGER_SEGMENT_MAX_COORDINATE_COUNT = 99;

struct FirFingerViewSegment final : KObject {
  KWeakReference owner;  // the view
  BdifFPPosition fingerPosition = BdifFPPosition::Unknown;
  KUInt8 fingerQuality = 0;
  KListOf<KPoint> coordinates;   // of the outline, in pixels
  KUInt8 fingerOrientation = 0;  // ANSI has none

  bool HasOutline() const {
    return coordinates.count >= 2 && coordinates.count <= FIRFV_FINGER_SEGMENT_MAX_COORDINATE_COUNT;
  }
  KResult Clone(HKObject* phClone) override;
  KResult GetOwner(HKObject* phOwner) override;
};
using HFirFingerViewSegment = FirFingerViewSegment*;
K_DECLARE_TYPE(FirFingerViewSegment);

KResult FirFingerViewSegmentCreate(HFirFingerViewSegment* phFingerViewSegment);

KResult FirFingerViewSegmentGetFingerPosition(HFirFingerViewSegment hFingerViewSegment,
                                              BdifFPPosition* pValue);
KResult FirFingerViewSegmentSetFingerPosition(HFirFingerViewSegment hFingerViewSegment, BdifFPPosition value);
KResult FirFingerViewSegmentGetFingerQuality(HFirFingerViewSegment hFingerViewSegment, KUInt8* pValue);
KResult FirFingerViewSegmentSetFingerQuality(HFirFingerViewSegment hFingerViewSegment, KUInt8 value);
KResult FirFingerViewSegmentGetFingerOrientation(HFirFingerViewSegment hFingerViewSegment, KUInt8* pValue);
KResult FirFingerViewSegmentSetFingerOrientation(HFirFingerViewSegment hFingerViewSegment, KUInt8 value);
K_DECLARE_COLLECTION(FirFingerViewSegment, hFingerViewSegment, Coordinate, Coordinates, KPoint);

// ANSI has one segment, of the whole image, where no fingers were found.
constexpr bool FirMeansFailure(BdifStandard standard, KInt32 segmentCount) {
  return standard == BdifStandard::Ansi && segmentCount == 1;
}

// Whether a view of the edition can hold it.
KResult FirFingerViewSegmentCheck(const FirFingerViewSegment& segment, const BdifEdition& edition);
