#include "standards/iso/minutiae/FmrOwnFields.h"

#include <algorithm>

#include "biometrics/model/KFBlockMap.h"

namespace {

KResult ReadBytes(BdifReader& io, KSizeType count, KListOf<KUInt8>& bytes, const FmrOwnFieldTexts& texts) {
  K_TRY(io.Require(io.Rest() == count, texts.size));
  K_TRY(bytes.AddRange({io.at, count}));
  io.at += count;
  return 0;
}

KResult ReadMinutiaBytes(BdifReader& io, const FmrFingerView& view, FmrMinutiaBytes& bytes,
                         const FmrOwnFieldTexts& texts) {
  K_TRY(ReadBytes(io, KSizeType(view.minutiae.count), bytes.values, texts));
  bytes.isPresent = true;
  return 0;
}

KResult ReadByte(BdifReader& io, KInt32& value, const FmrOwnFieldTexts& texts) {
  K_TRY(io.Require(io.Rest() == 1, texts.size));
  value = KInt32(io.Take(1));
  return 0;
}

KResult ReadBlockOrientations(BdifReader& io, FmrDrovaneFields& fields, const FmrOwnFieldTexts& texts) {
  constexpr KInt32 maxSize = 128;
  K_TRY(io.Require(io.Rest() >= 2, texts.size));
  const KInt32 width = KInt32(io.Take(1)) + 1, height = KInt32(io.Take(1)) + 1;
  K_TRY(io.Require(width <= maxSize && height <= maxSize, texts.value));
  KSizeType consumed;
  K_TRY(fields.blockOrientations.SetCount(width * height));
  K_TRY(io.Require(KFRecordUnpackBlockMap(io.at, io.Rest(), width, height, fields.blockOrientations.begin(),
                                          &consumed) >= 0,
                   texts.rest));
  io.at += consumed;
  fields.orientationsWidth = width;
  fields.orientationsHeight = height;
  return 0;
}

KResult ReadExtras(BdifReader& io, const FmrFingerView& view, FmrNeighbors& neighbors,
                   const FmrOwnFieldTexts& texts) {
  const KSizeType count = io.Rest() / 3;
  K_TRY(io.Require(count <= KSizeType(neighbors.slotCount * view.minutiae.count), texts.size));
  K_TRY(io.Require(io.Rest() % 3 == 0, texts.rest));
  while (io.Rest() > 0) {
    const KInt32 minutia = KInt32(io.Take(1)), neighbor = KInt32(io.Take(1));
    K_TRY(neighbors.extras.Add({minutia, neighbor, KUInt8(io.Take(1))}));
  }
  return 0;
}

KResult WriteBlockOrientations(BdifWriter& io, const FmrDrovaneFields& fields) {
  KUInt16 size;
  KListOf<KUInt8> packed;
  K_TRY(packed.SetCount(fields.blockOrientations.count + 2));
  K_TRY(KFRecordPackBlockMap(fields.orientationsWidth, fields.orientationsHeight,
                             fields.blockOrientations.begin(), packed.begin(), &size));
  return io.Bytes(packed.Span().first(size));
}

KResult WriteExtras(BdifWriter& io, const FmrNeighbors& neighbors) {
  for (const FmrExtraNeighbor& extra : neighbors.extras)
    K_TRY(io(BdifIn<1>(extra.minutia), BdifIn<1>(extra.neighbor), extra.ridgeCount));
  return 0;
}

}  // namespace

KResult FmrReadOwnField(BdifReader& io, FmrFingerView& view, FmrOwnField field,
                        const FmrOwnFieldsTexts& allTexts) {
  const FmrOwnFieldTexts& texts = allTexts[field - fofFirst];
  FmrDrovaneFields& own = view.drovane;
  switch (field) {
    case fofCurvatures:
      return ReadMinutiaBytes(io, view, view.minutiae.curvatures, texts);
    case fofGs:
      return ReadMinutiaBytes(io, view, view.minutiae.gs, texts);
    case fofBlockOrientations:
      return ReadBlockOrientations(io, own, texts);
    case fofFingerQuality:
      return ReadByte(io, own.fingerQuality, texts);
    case fofFingerG:
      return ReadByte(io, own.fingerG, texts);
    case fofSubRecordQuality:
      return ReadByte(io, own.subRecordQuality, texts);
    case fofPossiblePositions:
      return ReadBytes(io, std::min<KSizeType>(io.Rest(), 255), own.possiblePositions, texts);
    case fofFourNeighborExtras:
      return ReadExtras(io, view, view.minutiae.fourNeighbors, texts);
    case fofEightNeighborExtras:
      return ReadExtras(io, view, view.minutiae.eightNeighbors, texts);
  }
  return 0;
}

// Some readers refuse a record with an empty block, so there is none.
bool FmrHasOwnField(const FmrMinutiae& minutiae, const FmrDrovaneFields& own, FmrOwnField field) {
  switch (field) {
    case fofCurvatures:
      return minutiae.curvatures.values.count > 0;
    case fofGs:
      return minutiae.gs.values.count > 0;
    case fofBlockOrientations:
      return own.orientationsWidth > 0;
    case fofFingerQuality:
      return own.fingerQuality >= 0;
    case fofFingerG:
      return own.fingerG >= 0;
    case fofSubRecordQuality:
      return own.subRecordQuality >= 0;
    case fofPossiblePositions:
      return own.possiblePositions.count > 0;
    case fofFourNeighborExtras:
      return minutiae.fourNeighbors.extras.count > 0;
    case fofEightNeighborExtras:
      return minutiae.eightNeighbors.extras.count > 0;
  }
  return false;
}

KResult FmrWriteOwnField(BdifWriter& io, const FmrMinutiae& minutiae, const FmrDrovaneFields& own,
                         FmrOwnField field) {
  switch (field) {
    case fofCurvatures:
      return io.Bytes(minutiae.curvatures.values.Span());
    case fofGs:
      return io.Bytes(minutiae.gs.values.Span());
    case fofBlockOrientations:
      return WriteBlockOrientations(io, own);
    case fofFingerQuality:
      return io(BdifIn<1>(own.fingerQuality));
    case fofFingerG:
      return io(BdifIn<1>(own.fingerG));
    case fofSubRecordQuality:
      return io(BdifIn<1>(own.subRecordQuality));
    case fofPossiblePositions:
      return io.Bytes(own.possiblePositions.Span());
    case fofFourNeighborExtras:
      return WriteExtras(io, minutiae.fourNeighbors);
    case fofEightNeighborExtras:
      return WriteExtras(io, minutiae.eightNeighbors);
  }
  return 0;
}
