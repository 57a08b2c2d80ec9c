#include "tests/standards/iso/fingers/FirTestRecords.h"

namespace {

using enum BdifStandard;
using enum BdifFPPosition;
using enum BdifFPSegmentationStatus;

KResult Convert(HFIRecord hRecord, const BdifEdition& edition, KUInt32 flags, HFIRecord* phRecord) {
  return FIRecordCreateFromFIRecord(hRecord, flags, edition.standard, edition.version, phRecord);
}

KRef<FIRecord> Record(const BdifEdition& edition) {
  KRef<FIRecord> record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FirTestCreate(FirTestImage(100, 120), edition,
                                                    FirImageCompressionAlgorithm::PNG, 8, record.Out()));
  return record;
}

KResult AddSegment(HFirFingerView hView, BdifFPPosition position) {
  constexpr KPoint corners[] = {{1, 2}, {30, 40}};
  KRef<FirFingerViewSegment> segment;
  K_TRY(FirFingerViewSegmentCreate(segment.Out()));
  segment->fingerPosition = position;
  K_TRY(segment->coordinates.AddRange(corners));
  return FirFingerViewAddFingerSegment(hView, segment);
}

}  // namespace

TEST(FirConversionTest, EveryEditionLeadsToEveryOther) {
  for (const BdifEdition& from : firTestEditions)
    for (const BdifEdition& to : firTestEditions) {
      SCOPED_TRACE(FirTestName(from));
      SCOPED_TRACE(FirTestName(to));
      const KRef<FIRecord> source = Record(from);
      KRef<FIRecord> record, read;
      KRef<KImage> image;
      K_OK(Convert(source, to, 0, record.Out()));
      K_OK(FirTestRead(FirTestSave(record), to.standard, 0, read.Out()));
      if (to == from) EXPECT_EQ(FirTestSave(record), FirTestSave(source));
      const HFirFingerView hView = FirTestView(read);
      EXPECT_EQ(hView->position, LeftThumb);
      K_OK(FirFingerViewToKImage(hView, 0, image.Out()));
      EXPECT_EQ(image->horzResolution, 500);
      EXPECT_TRUE(
          std::ranges::equal(KBufferBytes(hView->imageData), KBufferBytes(FirTestView(source)->imageData)));
    }
}

TEST(FirConversionTest, QualitiesFindTheirPlace) {
  const std::tuple<BdifEdition, KUInt8, BdifEdition, KUInt32, KUInt8> cases[] = {
      // of 1.0
      {{Iso, fir10}, 77, {Ansi, fir10}, 0, 254},
      {{Iso, fir10}, 77, {Ansi, fir10}, FIR_ALLOW_ANSI_IMAGE_QUALITY, 77},
      {{Iso, fir10}, 255, {Ansi, fir10}, FIR_ALLOW_ANSI_IMAGE_QUALITY, 254},
  };
  KRef<FIRecord> record, back;
  for (const auto& [from, quality, to, flags, expected] : cases) {
    const KRef<FIRecord> source = Record(from);
    FirTestView(source)->imageQuality = quality;
    K_OK(Convert(source, to, flags, record.Out()));
    EXPECT_EQ(FirTestView(record)->imageQuality, expected);
  }

  const KRef<FIRecord> old = Record({Iso, fir10}), ansi = Record({Ansi, fir25});
  FirTestView(old)->imageQuality = 77;
  K_OK(Convert(old, {Iso, fir20}, 0, record.Out()));
  EXPECT_EQ(FirTestView(record)->qualityBlocks[0], (BdifQualityBlock{{77, 0x0103, 1}}));
  K_OK(Convert(record, {Iso, fir10}, 0, back.Out()));
  EXPECT_EQ(FirTestView(back)->imageQuality, 77);
  FirTestView(old)->imageQuality = 254;
  K_OK(Convert(old, {Iso, fir20}, 0, record.Out()));
  EXPECT_EQ(FirTestView(record)->qualityBlocks.count, 0);

  const BdifQualityBlock withoutIds{{50}};
  K_OK(FirFingerViewAddQualityBlock(FirTestView(ansi), &withoutIds));
  K_OK(Convert(ansi, {Iso, fir20}, 0, record.Out()));
  EXPECT_EQ(FirTestView(record)->qualityBlocks[0], (BdifQualityBlock{{50, 0x0103, 1}}));
}

TEST(FirConversionTest, FingersFindTheirPlace) {
  KRef<FIRecord> record, back;
  const KRef<FIRecord> ansi = Record({Ansi, fir25}), iso = Record({Iso, fir20});
  const HFirFingerView hAnsi = FirTestView(ansi), hIso = FirTestView(iso);
  K_OK(AddSegment(hAnsi, PlainLeftFourFingers));
  K_OK(AddSegment(hAnsi, LeftThumb));
  hAnsi->segmentation = {Successful, 1, 2, 90, 3, 4};
  K_OK(Convert(ansi, {Iso, fir20}, 0, record.Out()));
  EXPECT_EQ(FirTestView(record)->segmentation, hAnsi->segmentation);
  EXPECT_EQ(FirTestView(record)->fingerSegments[0]->fingerPosition, Unknown);
  EXPECT_EQ(FirTestView(record)->fingerSegments[1]->fingerPosition, LeftThumb);
  EXPECT_EQ(hAnsi->fingerSegments[0]->fingerPosition, PlainLeftFourFingers);
  FirTestSave(record);

  const BdifFPAnnotation annotations[] = {{RightLittleFinger, BdifFPAnnotationCode::AmputatedFinger},
                                          {RightIndexMiddleFingers, BdifFPAnnotationCode::AmputatedFinger}};
  for (const BdifFPAnnotation& annotation : annotations) K_OK(FirFingerViewAddAnnotation(hIso, &annotation));
  hIso->segmentation.status = Failed;
  K_OK(Convert(iso, {Ansi, fir25}, 0, record.Out()));
  EXPECT_TRUE(std::ranges::equal(FirTestView(record)->annotations, std::span(annotations, 1)));
  EXPECT_EQ(FirTestView(record)->fingerSegments[0]->coordinates[1], (KPoint{99, 119}));
  K_OK(FirTestRead(FirTestSave(record), Ansi, 0, back.Out()));
  K_OK(Convert(back, {Iso, fir20}, 0, record.Out()));
  EXPECT_EQ(FirTestView(record)->segmentation, hIso->segmentation);
  EXPECT_EQ(FirTestView(record)->fingerSegments.count, 0);

  hIso->segmentation.status = MultiFingerImpression;
  K_OK(Convert(iso, {Ansi, fir25}, 0, record.Out()));
  FirTestSave(record);

  K_OK(AddSegment(hIso, LeftThumb));  // which ANSI would take for a failure
  hIso->segmentation.status = Successful;
  K_OK(Convert(iso, {Ansi, fir25}, 0, record.Out()));
  K_OK(FirTestRead(FirTestSave(record), Ansi, 0, back.Out()));
  EXPECT_EQ(FirTestView(back)->segmentation, FirSegmentation());
  EXPECT_TRUE(std::ranges::equal(KBufferBytes(FirTestView(back)->imageData), KBufferBytes(hIso->imageData)));
}

TEST(FirConversionTest, KeepsAllInTheSameEdition) {
  const KRef<FIRecord> record = Record({Iso, fir20});
  const HFirFingerView hView = FirTestView(record);
  const BdifCertificationBlock certification{5, BdifCertificationSchemeId::PersonalVerification};
  const BdifFPExtendedData vendorData{300, hView->imageData};
  record->certificationFlag = true;
  K_OK(FirFingerViewAddCertificationBlock(hView, &certification));
  K_OK(FirFingerViewAddVendorExtendedData(hView, &vendorData));
  K_OK(AddSegment(hView, LeftThumb));
  hView->fingerSegments[0]->fingerOrientation = 9;
  hView->segmentation.status = Successful;
  KRef<FIRecord> clone;
  K_OK(BdifClone(&*record, &clone));
  EXPECT_EQ(FirTestSave(clone), FirTestSave(record));
}

TEST(FirConversionTest, SaysWhatViewsDisagreeOn) {
  KRef<FIRecord> source, record;
  KRef<FirFingerView> views[2];
  K_OK(FIRecordCreate(Iso, fir20, 0, source.Out()));
  K_OK(Convert(source, {Iso, fir10}, 0, record.Out()));  // one without views has nothing to say
  for (KRef<FirFingerView>& view : views) K_OK(FIRecordAddFingerViewEx(source, view.Out()));
  views[1]->image.horzScanResolution = 7;
  K_FAILS("-13 FirFingerView headers contain different horzScanSpatialSamplingRate values.",
          Convert(source, {Iso, fir10}, 0, record.Out()));
  K_OK(Convert(source, {Ansi, fir25}, 0, record.Out()));
  views[0]->captureDeviceTypeId = 3;
  K_FAILS("-13 FirFingerView headers contain different captureDeviceTypeId values.",
          Convert(source, {Ansi, fir25}, 0, record.Out()));
}
