#include "standards/iso/minutiae/FmrFingerView.h"

#include "core/object/KType.h"
#include "standards/iso/minutiae/FMRecord.h"

namespace {

// ---- Which edition has what ----

KResult In20(const BdifEdition& edition) {
  if (edition.version == fmr20) return 0;
  return KErrorReportW(keNotSupported,
                       u"Current field is supported only in FmrFingerView Iso and Ansi version 2.0.");
}
KResult In30(const BdifEdition& edition) {
  if (edition.version == fmr30) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FmrFingerView Iso version 3.0.");
}
KResult Since30(const BdifEdition& edition) {
  if (edition.version >= fmr30) return 0;
  return KErrorReportW(keNotSupported,
                       u"Current field is supported in FMRecord Iso version 3.0. and Ansi version 3.5.");
}
KResult BlocksSince30(const BdifEdition& edition, BdifAccess access) {
  return access == BdifAccess::Capacity ? KResult(0) : Since30(edition);
}
KResult BlocksIn30(const BdifEdition& edition, BdifAccess access) {
  return access == BdifAccess::Capacity ? KResult(0) : In30(edition);
}
KResult Always(const BdifEdition&, BdifAccess) { return 0; }

// ---- What values may be ----

KResult CheckResolution(HFmrFingerView hFingerView, KUInt16 value) {
  K_ARGUMENT(value >= FmrMinResolution(hFingerView->edition.standard), value, keArgumentOutOfRange,
             "is out of range");
  return 0;
}
KResult CheckSize(HFmrFingerView hFingerView, KUInt16 value) {
  K_IN_RANGE(value, 1, FmrMaxSize(hFingerView->edition.standard));
  return 0;
}
KResult CheckQuality(HFmrFingerView, KUInt8 value) {
  K_VALID(value <= 100, value);
  return 0;
}
KResult CheckImpressionType(HFmrFingerView hFingerView, BdifFPImpressionType value) {
  K_VALID(FmrIsImpressionTypeValid(hFingerView->edition, value), value);
  return 0;
}
KResult GoToPosition(HFmrFingerView hFingerView, BdifFPPosition value) {
  K_VALID(FmrIsPositionValid(hFingerView->edition.version, value), value);
  return BdifViewChangeGroup(hFingerView, KInt32(value));
}

struct Bounds {  // of what a view holds
  const FmrFingerView& view;
  FmrImage image = {};

  KResult Find() { return FmrFingerViewGetImage(view, &image); }
  bool Hold(const auto& point) const {
    return view.flags & FMRFV_SKIP_AREA_CHECK || (point.x < image.sizeX && point.y < image.sizeY);
  }
  bool IsAngle(KInt32 angle) const { return angle >= -1 && angle <= FmrMaxAngle(view.edition.standard); }

  bool Allow(const FmrMinutia& value) const {
    return Hold(value) && value.type >= BdifFPMinutiaType::End && value.type <= BdifFPMinutiaType::Other &&
           IsAngle(value.angle) &&
           (FmrIsMinutiaQualityValid(view.edition.version, value.quality) ||
            (view.edition.version == fmr30 && !view.minutiaeQualityFlag));
  }
  bool Allow(const FmrCore& value) const { return Hold(value) && IsAngle(value.angle); }
  bool Allow(const FmrDelta& value) const {
    return Hold(value) && IsAngle(value.angle1) && IsAngle(value.angle2) && IsAngle(value.angle3);
  }
};

constexpr KWChar minutiaeFull[] = u"FmrFingerView already contains FMRFV_MAX_MINUTIA_COUNT minutiae",
                 coresFull[] = u"FmrFingerView already contains FMRFV_MAX_CORE_COUNT cores",
                 deltasFull[] = u"FmrFingerView already contains FMRFV_MAX_DELTA_COUNT deltas";

template <auto list, KInt32 maxCount, const KWChar* full>
KResult CheckFeature(HFmrFingerView hFingerView, const auto& value, KInt32, bool isNew) {
  Bounds bounds{*hFingerView};
  K_TRY(bounds.Find());
  if (!bounds.Allow(value)) return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue");
  if (isNew && (hFingerView->*list).count >= maxCount) return KErrorReportW(keInvalidOperation, full);
  return 0;
}
constexpr auto CheckMinutia = [](auto... a) {
  return CheckFeature<&FmrFingerView::minutiae, FMRFV_MAX_MINUTIA_COUNT, minutiaeFull>(a...);
};
constexpr auto CheckCore = [](auto... a) {
  return CheckFeature<&FmrFingerView::cores, FMRFV_MAX_CORE_COUNT, coresFull>(a...);
};
constexpr auto CheckDelta = [](auto... a) {
  return CheckFeature<&FmrFingerView::deltas, FMRFV_MAX_DELTA_COUNT, deltasFull>(a...);
};

KResult CheckQualityBlock(HFmrFingerView hFingerView, const BdifQualityBlock& value, KInt32 index,
                          bool isNew) {
  const BdifStandard standard = hFingerView->edition.standard;
  if (!BdifIsQualityScoreValid(value.score, standard))
    return KErrorReportW(keArgument, isNew ? u"pValue->qualityScore is invalid" : u"pValue is invalid",
                         u"pValue");
  return BdifQualityBlocksCheckPlace(hFingerView->qualityBlocks, standard, value, index, isNew);
}

}  // namespace

FMR_FINGER_VIEW_FIELDS(K_GETTER, K_FIELD, FmrFingerView, hFingerView)

K_COLLECTION(FmrFingerView, hFingerView, QualityBlock, QualityBlocks, BdifQualityBlock,
             hFingerView->qualityBlocks, BlocksSince30, CheckQualityBlock)
K_COLLECTION(FmrFingerView, hFingerView, CertificationBlock, CertificationBlocks, BdifCertificationBlock,
             hFingerView->certificationBlocks, BlocksIn30, BdifCheckCertificationBlock)
K_COLLECTION(FmrFingerView, hFingerView, Minutia, Minutiae, FmrMinutia, hFingerView->minutiae, Always,
             CheckMinutia)
K_COLLECTION(FmrFingerView, hFingerView, Core, Cores, FmrCore, hFingerView->cores, Always, CheckCore)
K_COLLECTION(FmrFingerView, hFingerView, Delta, Deltas, FmrDelta, hFingerView->deltas, Always, CheckDelta)

FMR_NEIGHBORS(FmrFingerView, hFingerView, FourNeighbor, minutiae, fourNeighbors)
FMR_NEIGHBORS(FmrFingerView, hFingerView, EightNeighbor, minutiae, eightNeighbors)

KResult FmrFingerViewGetViewNumber(HFmrFingerView hFingerView, KInt32* pValue) {
  K_NOT_NULL(hFingerView);
  K_NOT_NULL(pValue);
  *pValue = BdifViewGetNumber(*hFingerView);
  return 0;
}

static constexpr KMember properties[] = {
    FMR_FINGER_VIEW_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FmrFingerView, hFingerView)  //
    KPropertyOf<FmrFingerViewGetViewNumber>(u"ViewNumber"),
    KPropertyOf<FmrFingerViewGetHasFourNeighborRidgeCounts, FmrFingerViewSetHasFourNeighborRidgeCounts>(
        u"HasFourNeighborRidgeCounts"),
    KPropertyOf<FmrFingerViewGetHasEightNeighborRidgeCounts, FmrFingerViewSetHasEightNeighborRidgeCounts>(
        u"HasEightNeighborRidgeCounts"),
};
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(FmrFingerView, QualityBlock, QualityBlocks),
    K_COLLECTION_OF(FmrFingerView, CertificationBlock, CertificationBlocks),
    K_COLLECTION_OF(FmrFingerView, Minutia, Minutiae),
    KArrayCollectionOf<FmrFingerViewGetMinutiaCount, FmrFingerViewGetMinutiaFourNeighbors>(
        u"MinutiaeFourNeighbors"),
    KArrayCollectionOf<FmrFingerViewGetMinutiaCount, FmrFingerViewGetMinutiaEightNeighbors>(
        u"MinutiaeEightNeighbors"),
    K_COLLECTION_OF(FmrFingerView, Core, Cores),
    K_COLLECTION_OF(FmrFingerView, Delta, Deltas),
};
static constexpr KMethod constructors[] = {KMethodOf<FmrFingerViewCreate>(u"FmrFingerViewCreate")};
K_OBJECT_TYPE(FmrFingerView, KObject, .upperName = u"FMR_Finger_View", .constructors = constructors,
              .properties = properties, .collections = collections, .ownerTypeOf = FMRecordTypeOf)

KResult FmrFingerViewCreate(BdifStandard standard, KVersion version, KUInt32 flags,
                            HFmrFingerView* phFingerView) {
  K_NOT_NULL(phFingerView);
  K_VALID_ENUM(standard);
  if (!FmrIsEdition({standard, version}))
    return KErrorReportW(keNotSupported, u"FmrFingerView version is not supported");
  KRef<FmrFingerView> view;
  K_TRY(KCreate(view.Out()));
  view->edition = {standard, version};
  view->flags |= flags & FMRFV_SKIP_AREA_CHECK;
  *phFingerView = view.Detach();
  return 0;
}

KResult FmrFingerViewGetImage(const FmrFingerView& view, FmrImage* pValue) {
  return FmrFingerViewGetImageIn(view, BdifViewRecord<FMRecord>(view), pValue);
}

KResult FmrFingerViewGetImageIn(const FmrFingerView& view, const FMRecord* hRecord, FmrImage* pValue) {
  if (view.edition.version != fmr20) {
    *pValue = {view.sizeX, view.sizeY, view.horzImageResolution, view.vertImageResolution};
    return 0;
  }
  K_NOT_NULL(hRecord);
  *pValue = {hRecord->sizeX, hRecord->sizeY, hRecord->resolutionX, hRecord->resolutionY};
  return 0;
}

KResult FmrFingerViewGetHolder(const FmrFingerView& view, const FMRecord* hRecord, FmrHolder* pValue) {
  FmrImage image = {};
  K_TRY(FmrFingerViewGetImageIn(view, hRecord, &image));
  *pValue = {u"FmrFingerView", view.edition, image.horzResolution, image.vertResolution};
  return 0;
}

// ---- Before a view is saved ----

static KResult CheckValues(const FmrFingerView& view) {
  const KInt32 minResolution = FmrMinResolution(view.edition.standard),
               maxSize = FmrMaxSize(view.edition.standard);
  K_ARGUMENT_AS(view.horzImageResolution >= minResolution, u"pFingerView->horzImageResolution",
                keArgumentOutOfRange, "is out of range");
  K_ARGUMENT_AS(view.vertImageResolution >= minResolution, u"pFingerView->vertImageResolution",
                keArgumentOutOfRange, "is out of range");
  K_ARGUMENT_AS(view.sizeX >= 1 && view.sizeX <= maxSize, u"pFingerView->sizeX", keArgumentOutOfRange,
                "is out of range");
  K_ARGUMENT_AS(view.sizeY >= 1 && view.sizeY <= maxSize, u"pFingerView->sizeY", keArgumentOutOfRange,
                "is out of range");
  if (view.edition.version != fmr30) return 0;
  K_ARGUMENT_AS(view.captureDeviceTypeId == 0 || view.captureDeviceVendorId != 0,
                u"pFingerView->captureDeviceTypeId", keArgumentOutOfRange, "is out of range");
  if (view.minutiae.count == 0)
    return KErrorReportW(keArgumentOutOfRange, u"FmrFingerView must have at least one minutiae");
  return 0;
}

KResult FmrFingerViewCheck(const FmrFingerView& view, KUInt32 flags) {
  if (view.edition.version != fmr20) K_TRY(CheckValues(view));
  Bounds bounds{view};
  K_TRY(bounds.Find());
  for (const FmrMinutia& minutia : view.minutiae) {
    K_VALID_AS(bounds.Allow(minutia), u"pMinutia");
  }
  if (view.edition.version == fmr30) K_TRY(view.minutiae.CheckUnique());
  if (flags & FMRFV_SKIP_CORES_AND_DELTAS) return 0;
  for (const FmrCore& core : view.cores) {
    K_VALID_AS(bounds.Allow(core), u"pCore");
  }
  for (const FmrDelta& delta : view.deltas) {
    K_VALID_AS(bounds.Allow(delta), u"pDelta");
  }
  return 0;
}

KResult FmrDrovaneFields::CopyFrom(const FmrDrovaneFields& other) {
  K_TRY(blockOrientations.CopyFrom(other.blockOrientations));
  K_TRY(possiblePositions.CopyFrom(other.possiblePositions));
  orientationsWidth = other.orientationsWidth;
  orientationsHeight = other.orientationsHeight;
  fingerQuality = other.fingerQuality;
  fingerG = other.fingerG;
  subRecordQuality = other.subRecordQuality;
  return 0;
}
