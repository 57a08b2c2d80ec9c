#include "standards/iso/minutiae/FmrConversion.h"

#include "tests/standards/iso/minutiae/FmrTestPrints.h"

namespace {

using enum BdifStandard;

constexpr BdifEdition editions[] = {{Iso, fmr20}, {Ansi, fmr20}, {Iso, fmr30}, {Ansi, fmr35}};

KResult SaveAndRead(HFMRecord hRecord, KUInt32 flags, HFMRecord* phRecord) {
  KRef<KBuffer> buffer;
  K_TRY(KObjectSaveToMemoryN(hRecord, flags, buffer.Out()));
  return FMRecordCreateFromBuffer(buffer, flags, hRecord->edition.standard, nullptr, phRecord);
}

void Rescale(HKFRecord hPrint, KUInt16 resolution) {  // its image: features count by the inch
  hPrint->width = KUInt16(hPrint->width * resolution / hPrint->horzResolution);
  hPrint->height = KUInt16(hPrint->height * resolution / hPrint->vertResolution);
  hPrint->horzResolution = hPrint->vertResolution = resolution;
}

HFmrFingerView FirstView(HFMRecord hRecord) { return static_cast<HFmrFingerView>(&*hRecord->views[0]); }

}  // namespace

TEST(FmrConversionTest, PrintsKeepTheirScores) {
  const KRef<KFRecord> print = Print(1, 1), same = Print(1, 2), other = Print(2, 1);
  const KInt32 score = Score(print, same);
  EXPECT_GT(score, 200);
  for (const BdifEdition& edition : editions) {
    SCOPED_TRACE(KUInt32(edition.version.value) << 4 | KUInt32(edition.standard));
    KRef<FMRecord> record, read;
    KRef<KFRecord> back;
    K_OK(FMRecordCreateFromKFRecord(print, 0, edition.standard, edition.version, record.Out()));
    K_OK(SaveAndRead(record, FMRFV_USE_DROVANE_FIELDS, read.Out()));
    K_OK(FmrFingerViewToKFRecord(FirstView(read), 0, back.Out()));
    EXPECT_EQ(back->position, KFPosition::LeftThumb);
    EXPECT_EQ(back->quality, print->quality);
    EXPECT_NEAR(Score(back, same), score, score / (edition.standard == Iso ? 50 : 10));
    EXPECT_LT(Score(back, other), 48);

    K_OK(SaveAndRead(record, FMRFV_SKIP_DROVANE_FIELDS, read.Out()));  // as other systems would
    K_OK(FmrFingerViewToKFRecord(FirstView(read), 0, back.Out()));
    EXPECT_GT(Score(back, same), score / 2);
  }
}

TEST(FmrConversionTest, EveryEditionLeadsToEveryOther) {
  const KRef<KFRecord> print = Print(1, 1), same = Print(1, 2);
  const KInt32 score = Score(print, same);
  for (const BdifEdition& from : editions)
    for (const BdifEdition& to : editions) {
      SCOPED_TRACE((KUInt32(from.version.value) << 4 | KUInt32(from.standard)) << 16 |
                   KUInt32(to.version.value) << 4 | KUInt32(to.standard));
      KRef<FMRecord> source, record, read;
      KRef<KFRecord> back;
      K_OK(FMRecordCreateFromKFRecord(print, 0, from.standard, from.version, source.Out()));
      if (from.version != fmr30) K_OK(FMRecordSetCaptureEquipmentId(source, 7));
      K_OK(FMRecordCreateFromFMRecord(source, 0, to.standard, to.version, record.Out()));
      K_OK(SaveAndRead(record, FMRFV_USE_DROVANE_FIELDS, read.Out()));
      K_OK(FmrFingerViewToKFRecord(FirstView(read), 0, back.Out()));
      EXPECT_GT(Score(back, same), score * 8 / 10);
    }
}

TEST(FmrConversionTest, PrintsOfAnyResolutionShareARecord) {
  const KRef<KFRecord> print = Print(1, 1), same = Print(1, 2), scanned[] = {Print(1, 1), Print(1, 1)};
  const KInt32 score = Score(print, same);
  Rescale(scanned[1], 1000);
  for (const BdifEdition& edition : editions)
    for (int first = 0; first < 2; first++) {
      KRef<FMRecord> record, read;
      K_OK(FMRecordCreateFromKFRecord(scanned[first], 0, edition.standard, edition.version, record.Out()));
      K_OK(FMRecordAddFingerViewFromKFRecord(record, scanned[1 - first], 0, nullptr));
      K_OK(SaveAndRead(record, FMRFV_USE_DROVANE_FIELDS, read.Out()));
      for (const KRef<BdifView>& view : read->views) {
        KRef<KFRecord> back;
        K_OK(FmrFingerViewToKFRecord(static_cast<HFmrFingerView>(&*view), 0, back.Out()));
        EXPECT_EQ(back->subRecords[0]->minutiae.count, print->subRecords[0]->minutiae.count);
        EXPECT_GT(Score(back, same), score * 8 / 10);
      }
    }
}

TEST(FmrConversionTest, TheSizeOfTheImageMayBeUnknown) {
  const KRef<KFRecord> print = Print(1, 1);
  const KInt32 count = print->subRecords[0]->minutiae.count;
  for (const KUInt16 resolution : {250, 500, 1000}) {
    KRef<FMRecord> record;
    KRef<KFRecord> back;
    Rescale(print, resolution);
    K_OK(FMRecordCreateFromKFRecord(print, 0, Iso, fmr20, record.Out()));
    record->sizeX = record->sizeY = 0;
    K_OK(FmrFingerViewToKFRecord(FirstView(record), 0, back.Out()));
    EXPECT_EQ(back->subRecords[0]->minutiae.count, count);
    EXPECT_LE(back->width, print->width);
    EXPECT_GT(Score(back, print), Score(print, print) * 8 / 10);

    KRef<KFRecord> small;  // is added, and the first print stays whole
    K_OK(KFRecordCreateEx(false, 20, 20, resolution, resolution, 0, small.Out()));
    K_OK(FMRecordAddFingerViewFromKFRecord(record, small, 0, nullptr));
    K_OK(FmrFingerViewToKFRecord(FirstView(record), 0, back.Out()));
    EXPECT_EQ(back->subRecords[0]->minutiae.count, count);
  }
}

// Templates that were stored earlier count no ridges between neighbours on one ridge.
TEST(FmrConversionTest, ExportsRidgeCountsOfZeroAsOne) {
  const KRef<KFRecord> print = Print(1, 1);
  const auto exportWith = [&](KUInt8 ridgeCount, const BdifEdition& edition) {
    for (KFNeighbors& entry : print->subRecords[0]->neighbors)
      for (KInt32 k = 0; k < entry.count; k++) entry.slots[k].ridgeCount = ridgeCount;
    KRef<FMRecord> record;
    KRef<KBuffer> buffer;
    EXPECT_PRED_FORMAT1(KTestSucceeded, FMRecordCreateFromKFRecord(print, 0, edition.standard,
                                                                   edition.version, record.Out()));
    EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(record, 0, buffer.Out()));
    const auto bytes = KBufferBytes(buffer);
    return std::string(bytes.begin(), bytes.end());
  };
  for (const BdifEdition& edition : editions) {
    EXPECT_EQ(exportWith(0, edition), exportWith(1, edition));
    EXPECT_NE(exportWith(0, edition), exportWith(2, edition));
  }
}

// Some readers refuse a record that has one.
TEST(FmrConversionTest, WritesNoEmptyBlocks) {
  KRef<KFRecord> empty;
  K_OK(KFRecordCreateEx(false, 300, 400, 500, 500, 0, empty.Out()));
  empty->minutiaFormat = KFMinutiaFormat::HasCurvature | KFMinutiaFormat::HasG;
  for (const KRef<KFRecord>& print : {Print(1, 1), empty}) {
    KRef<FMRecord> record;
    KRef<KBuffer> buffer;
    K_OK(FMRecordCreateFromKFRecord(print, 0, Ansi, fmr20, record.Out()));
    K_OK(KObjectSaveToMemoryN(record, 0, buffer.Out()));
    const auto bytes = KBufferBytes(buffer);
    for (const KUInt8 type : {1, 2, 7}) {
      const KUInt8 block[] = {1, type, 0, 4};
      EXPECT_TRUE(std::ranges::search(bytes, block).empty()) << int(type);
    }
  }
}

// A view of 3.0 that tells no qualities may hold any.
TEST(FmrConversionTest, QualitiesThatAnEditionLacksAreUnknownThere) {
  KRef<FMRecord> source, record;
  KRef<FmrFingerView> view;
  K_OK(FMRecordCreateEx(Iso, fmr30, 0, source.Out()));
  K_OK(FMRecordAddFingerViewEx(source, 0, view.Out()));
  view->sizeX = view->sizeY = 500;
  view->horzImageResolution = view->vertImageResolution = 197;
  view->minutiaeQualityFlag = false;
  const FmrMinutia minutia{1, 2, BdifFPMinutiaType::End, 0, 120};
  K_OK(FmrFingerViewAddMinutia(view, &minutia));
  for (const auto& [edition, quality] :
       {std::pair(BdifEdition{Ansi, fmr35}, 254), {BdifEdition{Iso, fmr20}, 0}}) {
    KRef<FMRecord> read;
    K_OK(FMRecordCreateFromFMRecord(source, 0, edition.standard, edition.version, record.Out()));
    K_OK(SaveAndRead(record, 0, read.Out()));
    EXPECT_EQ(FirstView(read)->minutiae[0].quality, quality);
  }
}

TEST(FmrConversionTest, SaysWhatViewsDisagreeOn) {
  KRef<FMRecord> source, record;
  KRef<FmrFingerView> views[2];
  K_OK(FMRecordCreateEx(Iso, fmr30, 0, source.Out()));
  K_OK(FMRecordCreateFromFMRecord(source, 0, Iso, fmr20,
                                  record.Out()));  // one without views has nothing to say
  for (KRef<FmrFingerView>& view : views) K_OK(FMRecordAddFingerViewEx(source, 0, view.Out()));
  views[1]->sizeX = 7;
  K_FAILS("-13 FirFingerView headers contain different sizeX values.",
          FMRecordCreateFromFMRecord(source, 0, Iso, fmr20, record.Out()));
  views[0]->captureDeviceTypeId = 3;
  K_FAILS("-13 FirFingerView headers contain different captureEquipmentId values.",
          FMRecordCreateFromFMRecord(source, 0, Ansi, fmr35, record.Out()));
}

TEST(FmrConversionTest, ImpressionTypesFindTheirLike) {
  const std::tuple<BdifEdition, KInt32, BdifEdition, KInt32> cases[] = {
      {{Ansi, fmr35}, 23, {Iso, fmr20}, 1},  {{Ansi, fmr35}, 11, {Iso, fmr20}, 2},
      {{Ansi, fmr20}, 9, {Iso, fmr20}, 0},   {{Ansi, fmr20}, 9, {Iso, fmr30}, 28},
      {{Iso, fmr30}, 24, {Iso, fmr20}, 0},   {{Iso, fmr30}, 30, {Ansi, fmr35}, 28},
      {{Ansi, fmr35}, 20, {Iso, fmr30}, 28}, {{Iso, fmr20}, 8, {Ansi, fmr35}, 8},
  };
  for (const auto& [from, value, to, expected] : cases)
    EXPECT_EQ(FmrImpressionTypeConvert(from, BdifFPImpressionType(value), to), BdifFPImpressionType(expected))
        << value;
}
