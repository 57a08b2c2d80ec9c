// How records of finger minutiae and their views stand in files.

#pragma once

#include "standards/iso/minutiae/FMRecord.h"

KResult FMRecordRead(BdifReader& io, BdifStandard standard, HFMRecord* phRecord);

constexpr FmrCaptureEquipmentCompliance FmrCompliancesOf(BdifStandard standard) {
  using enum FmrCaptureEquipmentCompliance;
  return standard == BdifStandard::Iso ? FBI | ISO : FBI;
}

// The blocks behind the minutiae of a view.
KResult FmrExtendedDataBytes(BdifReader& io, FmrFingerView& view, const FMRecord& record);
KResult FmrExtendedDataBytes(BdifWriter& io, const FmrFingerView& view, const FMRecord& record);
