#include "tests/standards/KTestDamage.h"
#include "tests/standards/iso/fingers/FirTestRecords.h"

namespace {

using enum BdifStandard;
using enum BdifFPPosition;
using Bytes = std::vector<KUInt8>;

// The acquisition level is left alone here, because saving sets it: SavesOnlyWhatCanBeRead finds
// 30 in the record afterwards.
KRef<FIRecord> Record(const BdifEdition& edition) {
  KRef<FIRecord> record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FIRecordCreate(edition.standard, edition.version, 0, record.Out()));
  record->image = {BdifScaleUnits::PixelsPerInch, 500, 500, 500, 500, 8, FirImageCompressionAlgorithm::PNG};
  return record;
}

KRef<FirFingerView> AddView(HFIRecord hRecord, BdifFPPosition position) {
  KRef<FirFingerView> view;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FIRecordAddFingerViewEx(hRecord, view.Out()));
  EXPECT_PRED_FORMAT1(KTestSucceeded, FirFingerViewSetPosition(view, position));
  // Takes the record's resolutions, depth and compression over into the view, so that editions
  // which keep them with each view have valid ones to save.
  view->image = hRecord->image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KBufferCreate(5, view->imageData.Out()));
  // The five bytes carry the position's number, 1 for a right thumb and 6 for a left one, so a
  // picture that ended up with the wrong finger would change the saved bytes. They are not a real
  // PNG.
  std::ranges::fill(KBufferBytes(view->imageData), KUInt8(position));
  return view;
}

// The default of two pairs is the fewest a view accepts, and 99 is the most a segment can hold.
KRef<FirFingerViewSegment> Segment(BdifFPPosition position, KInt32 coordinateCount = 2) {
  KRef<FirFingerViewSegment> segment;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FirFingerViewSegmentCreate(segment.Out()));
  EXPECT_PRED_FORMAT1(KTestSucceeded, FirFingerViewSegmentSetFingerPosition(segment, position));
  for (KInt32 i = 0; i < coordinateCount; i++) {
    // Starts at 65535, the largest value that fits the 16 bits in the file; 65536 makes a save
    // fail with an overflow. The pairs are (0, 65535), (1, 65534) and so on.
    const KPoint point{i, 65535 - i};
    EXPECT_PRED_FORMAT1(KTestSucceeded, FirFingerViewSegmentAddCoordinate(segment, &point));
  }
  return segment;
}

// A view with something of everything that its edition has.
void Fill(HFirFingerView hView) {
  const KVersion version = hView->edition.version;
  // None of the blocks below is set on a 1.0 view, which leaves such a view as AddView made it.
  if (version == fir10) return;
  const BdifQualityBlock block{{70, 7, 8}};
  const BdifFPAnnotation annotation{RightIndexFinger, BdifFPAnnotationCode::AmputatedFinger};
  K_OK(FirFingerViewAddQualityBlock(hView, &block));
  K_OK(FirFingerViewAddAnnotation(hView, &annotation));
  K_OK(FirFingerViewAddFingerSegment(hView, Segment(LeftThumb)));
  // A second segment is needed for ANSI 2.5, where a single one means that segmentation has failed
  // and does not go with the status Successful set next. Its 99 pairs also test the largest
  // segment.
  K_OK(FirFingerViewAddFingerSegment(hView, Segment(RightThumb, 99)));
  K_OK(FirFingerViewSetSegmentationStatus(hView, BdifFPSegmentationStatus::Successful));
  hView->segmentation.qualityAlgorithmId = 0x0102;
  hView->segmentation.qualityAlgorithmOwnerId = 0x0304;
  K_OK(FirFingerViewSetComment(hView, u"both thumbs"));
  // ANSI 2.5 stops here. Capture date and time, for one, are refused outside ISO 2.0.
  if (version != fir20) return;
  const BdifCertificationBlock certification{5, BdifCertificationSchemeId::PersonalVerification};
  const BdifFPExtendedData vendorData{300, hView->imageData};
  K_OK(FirFingerViewAddCertificationBlock(hView, &certification));
  K_OK(FirFingerViewAddVendorExtendedData(hView, &vendorData));
  K_OK(FirFingerViewSetCaptureDateAndTime(hView, {2026, 12, 31, 23, 59, 58, 999}));
  K_OK(FirFingerViewSetImpressionType(hView, BdifFPImpressionType::VerticalRoll));
}

// Lists the finger position of each view in the order the record holds them, which makes the
// grouping of views easy to compare.
std::vector<KInt32> Positions(const FIRecord& record) {
  std::vector<KInt32> positions;
  for (const KRef<BdifView>& view : record.views) positions.push_back(view->Group());
  return positions;
}

Bytes Joined(std::initializer_list<Bytes> parts) {
  Bytes all;
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

// An ISO 2.0 record of one view with the given quality blocks, and with blocks behind its image of two bytes.
Bytes Bytes20(const Bytes& qualityBlocks, const Bytes& extendedData = {}) {
  // The fixed parts of the view are 18 bytes before the quality blocks and 24 after them, picture
  // included, which makes 42. With the single byte {0} for no quality blocks the view is 43 bytes
  // and the file, with its header of 16, is 59. Both lengths are written in one byte, so the
  // blocks together must stay within 197 bytes.
  const KUInt8 length = KUInt8(42 + qualityBlocks.size() + extendedData.size());
  return Joined({{'F', 'I', 'R', 0, '0', '2', '0', 0, 0, 0, 0, KUInt8(length + 16), 0, 1, 0, 1},
                 {0, 0, 0, length, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0},
                 qualityBlocks,
                 {1, 0, 1, 1, 244, 1, 244, 1, 244, 1, 244, 8, 6, 9, 0, 1, 0, 2, 0, 0, 0, 2, 10, 20},
                 extendedData});
}

}  // namespace

TEST(FIRecordTest, ComesBackAsItWasInEveryEdition) {
  for (const BdifEdition& edition : firTestEditions) {
    SCOPED_TRACE(FirTestName(edition));
    const KRef<FIRecord> record = Record(edition);
    // Goes with the certification blocks, which Fill gives to ISO 2.0 views only.
    record->certificationFlag = edition.version == fir20;
    for (const BdifFPPosition position : {RightThumb, RightThumb, RightThumb, RightThumb})
      Fill(AddView(record, position));
    // Moves one view to another finger in place, which leaves 1, 6, 1, 1. The left thumb added
    // next lands beside its fellow and not at the end, hence 1, 6, 6, 1, 1.
    K_OK(FirFingerViewSetPosition(FirTestView(record, 1), LeftThumb));  // between views of the other
    Fill(AddView(record, LeftThumb));
    EXPECT_EQ(Positions(*record), (std::vector{1, 6, 6, 1, 1}));
    const Bytes bytes = FirTestSave(record);
    KRef<FIRecord> read;
    K_OK(FirTestRead(bytes, edition.standard, 0, read.Out()));
    EXPECT_EQ(FirTestSave(read), bytes);
    // The file keeps the views of a finger together, so saving gathers them, with the fingers in
    // the order in which they first appear: 1, 6, 6, 1, 1 comes back as 1, 1, 1, 6, 6.
    EXPECT_EQ(Positions(*read), (std::vector{1, 1, 1, 6, 6}));
    // ISO 2.0 gives back no level, so the field stays 0, while the other editions return the 30
    // that saving chose.
    EXPECT_EQ(read->imageAcquisitionLevel, edition.version == fir20 ? 0 : 30);
    const FirFingerView &was = *FirTestView(record), &is = *FirTestView(read);
    EXPECT_EQ(is.segmentation, was.segmentation);
    EXPECT_EQ(is.fingerSegments.count, was.fingerSegments.count);
    EXPECT_EQ(is.impressionType, was.impressionType);
    EXPECT_EQ(is.captureDateAndTime, was.captureDateAndTime);
    EXPECT_EQ(KTestText(is.comment), KTestText(was.comment));
    EXPECT_TRUE(std::ranges::equal(is.annotations, was.annotations));
    EXPECT_TRUE(std::ranges::equal(is.certificationBlocks, was.certificationBlocks));
    EXPECT_TRUE(std::ranges::equal(is.vendorExtendedData, was.vendorExtendedData));

    K_OK(FirTestRead(bytes, edition.standard, FIR_FIRST_FINGER_ONLY, read.Out()));
    EXPECT_EQ(Positions(*read), (std::vector{1, 1, 1}));
    // Reading with a flag and then saving must give the same bytes as saving the full record with
    // that flag.
    EXPECT_EQ(FirTestSave(read), FirTestSave(record, FIR_FIRST_FINGER_ONLY));
    K_OK(FirTestRead(bytes, edition.standard, FIR_FIRST_VIEW_PER_FINGER_ONLY, read.Out()));
    EXPECT_EQ(Positions(*read), (std::vector{1, 6}));
    EXPECT_EQ(FirTestSave(read), FirTestSave(record, FIR_FIRST_VIEW_PER_FINGER_ONLY));
  }
}

TEST(FIRecordTest, StandsInFilesAsTheStandardHasIt) {
  // The view's length of 19 is 14 bytes of fields and 5 of picture. After it come the position,
  // the number of views of this finger and the number of this view, which counts from 1.
  const Bytes view10 = {0, 0, 0, 19, 1, 1, 1, 100, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1};
  // The 30 is the acquisition level, 1, 244 is 500 (256 + 244), and 8, 5 are the depth and the
  // code for PNG. ISO 2.0 has another code for PNG, the 6 in Bytes20. The file length is 14 + 18 +
  // 19 = 51.
  const Bytes head10 = {0, 0, 0, 30, 1, 1, 1, 244, 1, 244, 1, 244, 1, 244, 8, 5, 0, 0};
  const KRef<FIRecord> record = Record({Iso, fir10});
  AddView(record, RightThumb);
  EXPECT_EQ(FirTestSave(record),
            Joined({{'F', 'I', 'R', 0, '0', '1', '0', 0, 0, 0, 0, 0, 0, 51}, head10, view10}));

  // A place for the segmentation's status, for each standard.
  KRef<FIRecord> read;
  // The last byte stands where the number of segments is stored; a 255 there reads as the status
  // Failed. The numbers before it have their high byte first, so 1, 2 is 0x0102 and 3, 4 is
  // 0x0304.
  K_OK(FirTestRead(Bytes20({0}, {0, 1, 0, 14, 0, 1, 0, 2, 254, 1, 2, 3, 4, 255}), Iso, 0, read.Out()));
  const FirFingerView& view = *FirTestView(read);
  EXPECT_EQ(view.segmentation,
            (FirSegmentation{BdifFPSegmentationStatus::Failed, 1, 2, 254, 0x0304, 0x0102}));
  EXPECT_EQ(view.image.compression, FirImageCompressionAlgorithm::PNG);
  EXPECT_EQ(view.impressionType, BdifFPImpressionType::VerticalRoll);
}

TEST(FIRecordTest, MendsQualityBlocks) {
  // The stored bytes are a count, then five for each block: score, vendor and algorithm. A block
  // of zeros becomes score 255 with fixed ids. An NFIQ1 score is turned into one on the common
  // scale, here 3 into 60. Of two blocks with the same ids the lenient read keeps the last, with
  // score 9, where the strict read refuses both.
  const std::tuple<Bytes, KUInt32, std::vector<BdifQualityBlock>> cases[] = {
      {{1, 0, 0, 0, 0, 0}, 0, {{{255, 0x0103, 1}}}},
      {{1, 3, 0, 15, 0x37, 0x7D}, 0, {{{60, 15, 0x377D}}}},
      {{2, 7, 0, 1, 0, 1, 9, 0, 1, 0, 1}, BDIF_LENIENT_READ, {{{9, 1, 1}}}},
  };
  KRef<FIRecord> record;
  for (const auto& [stored, flags, expected] : cases) {
    K_OK(FirTestRead(Bytes20(stored), Iso, flags, record.Out()));
    EXPECT_TRUE(std::ranges::equal(FirTestView(record)->qualityBlocks, expected));
  }
  K_FAILS("-1 Quality blocks are not unique",
          FirTestRead(Bytes20({2, 7, 0, 1, 0, 1, 9, 0, 1, 0, 1}), Iso, 0, record.Out()));
  K_FAILS("-29 Finger Image Quality Block contains NFIQ1 score with invalid value",
          FirTestRead(Bytes20({1, 7, 0, 15, 0x37, 0x7D}), Iso, 0, record.Out()));
}

TEST(FIRecordTest, RefusesBadFiles) {
  // Takes the bytes by value, so the good file stays as it is for the other cases.
  const auto change = [](Bytes bytes, std::initializer_list<std::pair<KSizeType, KUInt8>> changes) {
    for (const auto& [index, value] : changes) bytes[index] = value;
    return bytes;
  };
  // Offsets into this file rest on its layout: an ANSI 1.0 header of 36 bytes followed by three
  // views of 19, 93 in all. The second view therefore starts at 36 + 19, with its count of views 5
  // bytes in and its own number 6 bytes in.
  const KRef<FIRecord> record10 = Record({Ansi, fir10});
  for (int i = 0; i < 3; i++) AddView(record10, LeftThumb);
  const Bytes bytes10 = FirTestSave(record10), bytes20 = Bytes20({0});
  // Most cases alter one byte of a good file. In the ANSI file the length takes six bytes from 8
  // on, so a 1 at 8 already exceeds 32 bits, and 35 at 13 is one byte short of the header. A 243
  // at 25 makes the scan resolution 499, just below the image resolution of 500. In the ISO file
  // 40 at 19 is less than the 43 bytes its view has.
  const std::tuple<const char*, Bytes, BdifStandard> cases[] = {
      {"-29 Invalid FIRecord format identifier", change(bytes20, {{2, 'X'}}), Iso},
      {"-6 FIRecord version is not supported", change(bytes20, {{5, '3'}}), Iso},
      {"-10 Specified version for given standard is invalid", bytes20, Ansi},
      {"-15 FIRecord saved size is greater than file size", change(bytes20, {{11, 250}}), Iso},
      {"-29 FIRecord saved finger view count value is zero", change(bytes20, {{13, 0}}), Iso},
      {"-29 Saved fingers/palm count is inconsistent with calculated number of fingers/palm.",
       change(bytes20, {{15, 2}}), Iso},
      {"-29 FirFingerView saved length is less than expected", change(bytes20, {{19, 40}}), Iso},
      {"-29 FirFingerView saved Position value is invalid", change(bytes20, {{35, 11}}), Iso},
      {"-6 FIRecord with size greater than K_UINT_MAX is not supported", change(bytes10, {{8, 1}}), Ansi},
      {"-29 FIRecord saved length is less than expected", change(bytes10, {{13, 35}}), Ansi},
      {"-29 FIRecord saved CaptureDeviceId value is invalid", change(bytes10, {{18, 0x12}}), Ansi},
      {"-29 FIRecord saved ImageAcquisitionLevel value is invalid", change(bytes10, {{21, 35}}), Ansi},
      {"-29 FIRecord saved HorzImageResolution value is greater than saved HorzScanResolution value",
       change(bytes10, {{25, 243}}), Ansi},
      {"-29 FirFingerView saved ViewCount value is different from previous views of the same finger",
       change(bytes10, {{36 + 19 + 5, 2}}), Ansi},
      {"-29 FirFingerView saved ViewNumber value is not equal to ViewNumber of previous view of the same "
       "finger plus one",
       change(bytes10, {{36 + 19 + 6, 3}}), Ansi},
  };
  KRef<FIRecord> read;
  for (const auto& [error, bytes, standard] : cases) {
    SCOPED_TRACE(error);
    K_FAILS(error, FirTestRead(bytes, standard, 0, read.Out()));
  }

  const Bytes mended = change(bytes10, {{18, 0x12}, {21, 0}});  // the level is chosen
  // The lenient read drops the device id it cannot accept and picks a level for the stored 0. The
  // strict read refuses the same device id in the table above.
  K_OK(FirTestRead(mended, Ansi, BDIF_LENIENT_READ, read.Out()));
  EXPECT_EQ(read->captureDeviceId, 0);
  EXPECT_EQ(read->imageAcquisitionLevel, 30);

  // Each block begins with two bytes of type and two of length, and the length counts these four
  // as well. So a length of 3 is too short, and 5 is too long where only four bytes are left.
  // Further cases have five annotations, one byte left over after a count of none, five segments,
  // and a segment with a single pair of coordinates.
  const std::pair<const char*, Bytes> blocks[] = {
      {"-1 TypeId of extended data block is invalid", {0, 0, 0, 4}},
      {"-1 Extended data length is less than expected", {0, 3, 0, 3}},
      {"-1 Extended data length is bigger than size, left to read", {0, 3, 0, 5}},
      {"-7 Comment contains non-ASCII character", {0, 3, 0, 5, 0xE9}},
      {"-29 Value of extended data code is invalid", {0, 4, 0, 4}},
      {"-1 Saved annotations count is more than FIRFV_MAX_ANNOTATION_COUNT", {0, 2, 0, 5, 5}},
      {"-1 Calculated and saved value of annotation data length do not match", {0, 2, 0, 6, 0, 0}},
      {"-1 Finger segment's count is invalid", {0, 1, 0, 14, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5}},
      {"-1 Segmentation coordinates count is invalid",
       {0, 1, 0, 22, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 0, 1, 0, 0, 0, 0, 0}},
  };
  for (const auto& [error, block] : blocks) {
    SCOPED_TRACE(error);
    K_FAILS(error, FirTestRead(Bytes20({0}, block), Iso, 0, read.Out()));
  }
}

TEST(FIRecordTest, RefusesWhatAnEditionLacks) {
  const KRef<FIRecord> old = Record({Ansi, fir10}), iso = Record({Iso, fir20}), ansi = Record({Ansi, fir25});
  const KRef<FirFingerView> oldView = AddView(old, LeftThumb), isoView = AddView(iso, LeftThumb),
                            ansiView = AddView(ansi, LeftThumb);
  KUInt8 depth;
  BdifCaptureDateTime dateTime;
  K_FAILS("-6 Current field is supported only in FirFingerImage Iso version 2.0. and Ansi version 2.5.",
          FirFingerViewGetPixelDepth(oldView, &depth));
  K_FAILS("-6 Current field is supported only in FirFingerImage Iso version 2.0.",
          FirFingerViewGetCaptureDateAndTime(ansiView, &dateTime));
  K_FAILS("-6 Current field is supported only in FIRecord version 1.0.", FIRecordSetPixelDepth(ansi, 8));
  K_FAILS("-10 value is invalid (value)", FirFingerViewSetPosition(oldView, RightRingLittleFingers));
  K_OK(FirFingerViewSetPosition(ansiView, RightRingLittleFingers));
  K_FAILS("-10 value is invalid (value)", FirFingerViewSetImageQuality(oldView, 100));
  K_FAILS("-10 value is invalid (value)",
          FirFingerViewSetSegmentationStatus(ansiView, BdifFPSegmentationStatus::MultiFingerImpression));

  K_OK(FirFingerViewSetScaleUnits(ansiView, BdifScaleUnits::PixelsPerCentimeter));
  // In pixels per centimetre 49 is the lowest resolution that ANSI takes, and 399 is above the
  // highest. ISO 2.0 has no such bound at the lower end and accepts 0.
  for (const KUInt16 value : {48, 399})
    K_FAILS("-12 value is out of range (value)", FirFingerViewSetHorzScanResolution(ansiView, value));
  K_OK(FirFingerViewSetHorzScanResolution(ansiView, 49));
  K_OK(FirFingerViewSetHorzScanResolution(isoView, 0));

  // A score of 254 is good for ANSI but not for ISO. ANSI in turn allows a single block, so a
  // second one is refused even with another algorithm id.
  const BdifQualityBlock unknown{{254, 7, 8}}, other{{50, 7, 9}};
  K_FAILS("-10 Quality score value is invalid", FirFingerViewAddQualityBlock(isoView, &unknown));
  K_OK(FirFingerViewAddQualityBlock(ansiView, &unknown));
  K_FAILS("-8 For Ansi standard one quality block is allowed",
          FirFingerViewAddQualityBlock(ansiView, &other));
  const BdifFPAnnotation annotation{LeftThumb, BdifFPAnnotationCode::UnusableImage};
  for (int i = 0; i < FIRFV_MAX_ANNOTATION_COUNT; i++) K_OK(FirFingerViewAddAnnotation(isoView, &annotation));
  // Replacing an entry stays possible when the list is full. Index 3 is the last one, as the limit
  // is four.
  K_OK(FirFingerViewSetAnnotation(isoView, 3, &annotation));
  K_FAILS("-1 Annotations count already is egual to FIRFV_MAX_ANNOTATION_COUNT",
          FirFingerViewAddAnnotation(isoView, &annotation));
  K_FAILS("-1 Annotations capacity is more than FIRFV_MAX_ANNOTATION_COUNT",
          FirFingerViewSetAnnotationCapacity(isoView, 5));
}

TEST(FIRecordTest, SegmentsBelongToOneView) {
  const KRef<FIRecord> iso = Record({Iso, fir20}), ansi = Record({Ansi, fir25});
  const KRef<FirFingerView> view = AddView(iso, LeftThumb), ansiView = AddView(ansi, LeftThumb);
  const KRef<FirFingerViewSegment> segment = Segment(LeftThumb), other = Segment(PlainLeftFourFingers);
  K_FAILS("-1 Finger segment's value of finger position is invalid",
          FirFingerViewAddFingerSegment(view, other));
  // A refused segment must not keep an owner, or the next call could not give it to the ANSI view,
  // which does accept this position.
  EXPECT_EQ(other->owner.Get(), nullptr);
  K_OK(FirFingerViewAddFingerSegment(ansiView, other));
  K_OK(FirFingerViewAddFingerSegment(view, segment));
  K_FAILS("-7 FirFingerViewSegment already has an owner", FirFingerViewAddFingerSegment(ansiView, segment));
  K_FAILS("-7 FirFingerViewSegment already has an owner",
          FirFingerViewSetFingerSegment(ansiView, 0, segment));
  // Putting a segment in its own place has to work although it already has an owner, and the owner
  // must still be set afterwards.
  K_OK(FirFingerViewSetFingerSegment(view, 0, segment));  // by itself
  EXPECT_EQ(segment->owner.Get(), view);
  K_OK(FirFingerViewSetFingerSegment(view, 0, Segment(RightThumb)));
  // The segment that was replaced is free again and can be offered to another view, as happens
  // below.
  EXPECT_EQ(segment->owner.Get(), nullptr);
  K_FAILS("-1 Finger segment's number of coordinate pairs is invalid",
          FirFingerViewAddFingerSegment(view, Segment(LeftThumb, 1)));
  // The setter itself takes 5. The value is judged when the segment is added to a view, here an
  // ANSI one.
  K_OK(FirFingerViewSegmentSetFingerOrientation(segment, 5));
  K_FAILS("-1 Finger segment's value of orientation is invalid",
          FirFingerViewAddFingerSegment(ansiView, segment));
  const KPoint point;
  const KRef<FirFingerViewSegment> full = Segment(LeftThumb, 99);
  K_FAILS("-8 No more than FIRFV_FINGER_SEGMENT_MAX_COORDINATE_COUNT coordinate pairs are allowed",
          FirFingerViewSegmentAddCoordinate(full, &point));
}

TEST(FIRecordTest, SavesOnlyWhatCanBeRead) {
  KSizeType size;
  KUInt8 buffer[1000];
  // Saves into a fixed array, so the records here have to stay within 1000 bytes.
  const auto save = [&](HFIRecord hRecord) {
    return KObjectSaveToMemoryDst(hRecord, buffer, sizeof buffer, 0, &size);
  };
  const KRef<FIRecord> old = Record({Iso, fir10}), recent = Record({Iso, fir20});
  K_FAILS("-7 FIRecord must have at least one finger view", save(old));
  AddView(old, LeftThumb);
  // Written past the setters, as are several values below, since the test is about the checks that
  // saving makes itself.
  old->image.scaleUnits = BdifScaleUnits::None;
  K_FAILS("-12 pObject->scaleUnits is out of range (pObject->scaleUnits)", save(old));
  old->image.scaleUnits = BdifScaleUnits::PixelsPerInch;
  K_OK(save(old));
  // Saving changes the record: it stores the level that goes with the image settings in the field.
  EXPECT_EQ(old->imageAcquisitionLevel, 30);
  KRef<FIRecord> converted;  // what views of 2.0 may say until they are saved
  const KRef<FIRecord> odd = Record({Iso, fir20});
  // The setter of a 2.0 view and the conversion to 1.0 both let this code through, and it is only
  // the save of the converted record that refuses it.
  K_OK(FirFingerViewSetImageCompressionAlgorithm(AddView(odd, LeftThumb), FirImageCompressionAlgorithm(9)));
  K_OK(FIRecordCreateFromFIRecord(odd, 0, Iso, fir10, converted.Out()));
  K_FAILS("-10 imageCompressionAlgorithm is invalid (imageCompressionAlgorithm)", save(converted));

  const KRef<FirFingerView> view = AddView(recent, LeftThumb);
  K_OK(save(recent));
  view->segmentation.status = BdifFPSegmentationStatus::Successful;
  K_FAILS("-1 SegmentationStatus value is equal to bfpssSuccessful and FirFingerView has no finger segments",
          save(recent));
  const KRef<FirFingerViewSegment> segment = Segment(LeftThumb);
  K_OK(FirFingerViewAddFingerSegment(view, segment));
  K_OK(save(recent));
  // One more than 16 bits can hold. The coordinate is changed after the segment was added, so the
  // checks made on adding cannot catch it.
  segment->coordinates[0].x = 65536;
  K_FAILS("-8 Overflow occurred", save(recent));
  K_OK(FirFingerViewSegmentClearCoordinates(segment));
  // The least number of pairs is checked again on saving, because a segment can be emptied while
  // it belongs to a view.
  K_FAILS("-1 Finger segment's number of coordinate pairs is invalid", save(recent));
  K_OK(FirFingerViewClearFingerSegments(view));
  view->imageData = nullptr;
  K_FAILS("-9 FirFingerView desn't have image data", save(recent));

  const KRef<FIRecord> ansi = Record({Ansi, fir25});
  const KRef<FirFingerView> ansiView = AddView(ansi, LeftThumb);
  ansiView->segmentation.status = BdifFPSegmentationStatus::Successful;
  K_OK(FirFingerViewAddFingerSegment(ansiView, Segment(LeftThumb)));
  // The clash shows only on saving, so a view may pass through this state while its segments are
  // added one after the other. The second segment resolves it.
  K_FAILS("-6 One finger segment means in Ansi version 2.5. that segmentation has failed", save(ansi));
  K_OK(FirFingerViewAddFingerSegment(ansiView, Segment(RightThumb)));
  K_OK(save(ansi));
}

TEST(FIRecordTest, SurvivesDamage) {
  for (const BdifEdition& edition : firTestEditions) {
    const KRef<FIRecord> record = Record(edition);
    record->certificationFlag = edition.version == fir20;
    Fill(AddView(record, LeftThumb));
    // Two views of one finger bring the rules that link them into play, such as equal view counts
    // and view numbers that follow each other.
    Fill(AddView(record, LeftThumb));
    const Bytes bytes = FirTestSave(record);
    KTestDamage damage(bytes);
    for (KInt32 i = 0; i < 5000; i++) {
      KRef<FIRecord> read;
      // Strict and lenient reads take turns. Only records that could be read go on to be saved and
      // turned into an image, and whether those calls succeed does not matter as long as they
      // return.
      if (FirTestRead(damage.Next(), edition.standard, i % 2 ? BDIF_LENIENT_READ : 0, read.Out()) < 0)
        continue;
      KRef<KBuffer> buffer;  // what can be read can be saved, or is refused; so are its pictures
      KRef<KImage> image;
      (void)KObjectSaveToMemoryN(read, 0, buffer.Out());
      (void)FirFingerViewToKImage(FirTestView(read), 0, image.Out());
    }
  }
}
