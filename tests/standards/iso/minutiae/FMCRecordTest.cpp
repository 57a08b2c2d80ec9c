/*
 * Checks fingerprint minutiae records in the form that cards use: exact bytes, exact errors,
 * sorting, conversion and behaviour under damage or lack of memory. Full builds a rich record,
 * Saved turns it into bytes and Read parses them. The bytes do not say which version and format
 * they have, so both have to be passed along to Read with each use. Most round trips run over the
 * three entries of forms. The sorting test under scarce memory changes the global allocation limit
 * and must lift it before anything else allocates.
 */
#include "standards/iso/minutiae/FMCRecord.h"

#include <random>

#include "core/base/KShortage.h"
#include "standards/iso/minutiae/FmrEdition.h"
#include "standards/iso/minutiae/FmrNeighborSlots.h"
#include "tests/KScarceMemory.h"
#include "tests/standards/KTestDamage.h"
#include "tests/standards/iso/minutiae/FmrTestPrints.h"

namespace {

using enum BdifStandard;
using enum FmcrMinutiaFormat;
using Bytes = std::vector<KUInt8>;

// The combinations of version and format that the tests run over. Version 3.0 with Normal is
// absent because creating such a record is refused.
constexpr struct {
  KVersion version;
  FmcrMinutiaFormat format;
} forms[] = {{fmr20, Normal}, {fmr20, Compact}, {fmr30, Compact}};

KRef<FMCRecord> Record(KVersion version, FmcrMinutiaFormat format) {
  KRef<FMCRecord> record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FMCRecordCreate(Iso, version, format, 0, record.Out()));
  return record;
}

// Takes plain ints and narrows them. Coordinates keep 16 bits, so 256 reaches the record as 256
// and can be refused there; an angle keeps 8.
FmrMinutia Minutia(KInt32 x, KInt32 y, KInt32 angle = 0) {
  return {KUInt16(x), KUInt16(y), BdifFPMinutiaType::End, KUInt8(angle)};
}

// A record with something of everything that its edition has.
KRef<FMCRecord> Full(KVersion version, FmcrMinutiaFormat format) {
  const KRef<FMCRecord> record = Record(version, format);
  // The seed is fixed, so repeated calls within a build give the same record.
  std::mt19937 random(7);
  for (int i = 0; i < 30; i++) {
    // Coordinates stay below 256, the limit of the compact format, and y runs from 0 to 232 in
    // steps of 8. No two minutiae share a position, which would make the record unreadable in
    // strict mode.
    const FmrMinutia minutia = Minutia(KInt32(random() % 256), i * 8, KInt32(random() % 256));
    EXPECT_EQ(FMCRecordAddMinutia(record, &minutia), 0);
  }
  const BdifFPMinutiaNeighbor neighbor{{3, 7}};
  const FmrCore cores[] = {{{10, 20, 33}}, {{30, 40, -1}}};
  const FmrDelta delta{{50, 60, 1, 2, 3}};
  EXPECT_EQ(FMCRecordSetHasEightNeighborRidgeCounts(record, true), 0);
  EXPECT_EQ(FMCRecordSetMinutiaEightNeighbor(record, 0, 2, &neighbor), 0);
  // The neighbour was put in slot 2 without regard to its direction. Arranging it first lets the
  // tests start from a record whose slots are already in order.
  EXPECT_EQ(FmrArrangeAllNeighbors({u"", record->edition}, record->minutiae, true), 0);
  for (const FmrCore& core : cores) EXPECT_EQ(FMCRecordAddCore(record, &core), 0);
  EXPECT_EQ(FMCRecordAddDelta(record, &delta), 0);
  KRef<BerTlv> vendorData;
  EXPECT_EQ(BerTlvCreate(0xA2, 0, vendorData.Out()), 0);
  EXPECT_EQ(FMCRecordSetVendorData(record, vendorData), 0);
  // The setter refuses the impression type for version 2.0.
  if (version == fmr30)
    EXPECT_EQ(FMCRecordSetImpressionType(record, BdifFPImpressionType::LiveScanRolled), 0);
  return record;
}

Bytes Saved(HFMCRecord hRecord, KUInt32 flags = 0) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hRecord, flags, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

KResult Read(const Bytes& bytes, KVersion version, FmcrMinutiaFormat format, KUInt32 flags,
             HFMCRecord* phRecord) {
  return FMCRecordCreateFromMemory(bytes.data(), bytes.size(), Iso, version, format, flags, nullptr,
                                   phRecord);
}

}  // namespace

TEST(FMCRecordTest, ComesBackAsItWasInEveryForm) {
  for (const auto& [version, format] : forms) {
    const KRef<FMCRecord> record = Full(version, format);
    // Each set of flags leaves out or nests other parts. What was skipped is absent from the
    // record that is read, so saving that with the same flags must give the same bytes.
    for (const KUInt32 flags :
         {0u, FMCR_SKIP_VENDOR_DATA, FMCR_NEST_STANDARD_DATA, FMCR_NEST_STANDARD_DATA | FMCR_SKIP_VENDOR_DATA,
          FMCR_SKIP_CORES | FMCR_SKIP_DELTAS}) {
      const Bytes bytes = Saved(record, flags);
      KRef<FMCRecord> read;
      KRef<KObject> clone;
      K_OK(Read(bytes, version, format, 0, read.Out()));
      EXPECT_EQ(Saved(read, flags), bytes);
      EXPECT_EQ(read->cores.count, flags & FMCR_SKIP_CORES ? 0 : 2);
      // Full gives a neighbour to minutia 0 only, so exactly one of the 30 has any.
      EXPECT_EQ(read->minutiae.eightNeighbors.CountMinutiaeWithNeighbors(), 1);
      K_OK(KObjectClone(read, clone.Out()));
      EXPECT_EQ(Saved(static_cast<HFMCRecord>(HKObject(clone)), flags), bytes);
      // The same bytes are read again with parts skipped by the reader instead of the writer.
      K_OK(Read(bytes, version, format, FMCR_SKIP_EIGHT_NEIGHBOR_RIDGE_COUNTS | FMCR_SKIP_VENDOR_DATA,
                read.Out()));
      EXPECT_FALSE(read->minutiae.eightNeighbors.isPresent || read->vendorData);
    }
  }
}

TEST(FMCRecordTest, WritesWhatCardsRead) {
  const KRef<FMCRecord> recent = Record(fmr30, Compact), normal = Record(fmr20, Normal);
  FmrMinutia minutia = Minutia(1, 2, 254);  // rounds to a whole turn
  K_OK(FMCRecordAddMinutia(recent, &minutia));
  minutia = {255, 3, BdifFPMinutiaType::Other, 6};
  K_OK(FMCRecordAddMinutia(recent, &minutia));
  // The compact format has 6 bits for the angle, so it goes in steps of 4 and is rounded as the
  // minutia is added: 6 / 4 = 1.5 becomes 2, which is 8. In the same way 254 becomes 64 steps,
  // which wraps to 0.
  EXPECT_EQ(recent->minutiae[1].angle, 8);
  // Three bytes for each minutia: x, y, then the type in the top two bits and the angle step
  // below. End with step 0 is 0x40, Other with step 2 is 0x02.
  EXPECT_EQ(Saved(recent), (Bytes{0x5F, 0x2E, 6, 1, 2, 0x40, 255, 3, 0x02}));
  // The same six bytes, now inside an object of their own with tag 0x81; its tag and length raise
  // the outer length from 6 to 8.
  EXPECT_EQ(Saved(recent, FMCR_USE_TEMPLATE), (Bytes{0x7F, 0x2E, 8, 0x81, 6, 1, 2, 0x40, 255, 3, 0x02}));
  minutia = {0x1234, 0x0102, BdifFPMinutiaType::Bifurcation, 6};
  K_OK(FMCRecordAddMinutia(normal, &minutia));
  // The normal format takes five bytes and puts the type in the top two bits of x: Bifurcation
  // turns 0x12 into 0x92. The angle stays 6, as it has a whole byte. The outer tag is 0x7F, 0x2E
  // without any flag.
  EXPECT_EQ(Saved(normal), (Bytes{0x7F, 0x2E, 7, 0x81, 5, 0x92, 0x34, 1, 2, 6}));

  K_OK(FMCRecordSetHasFourNeighborRidgeCounts(recent, true));
  const BdifFPMinutiaNeighbor neighbor{{0, 4}};
  K_OK(FMCRecordSetMinutiaFourNeighbor(recent, 1, 0, &neighbor));
  // Ridge counts force the outer tag 0x7F, 0x2E too. Object 0x91 holds a leading 1 and four groups
  // of three, 13 bytes. Minutia index 1 is written as 2, neighbour index 0 stays 0 and the count 4
  // becomes 5; slots without a neighbour are 255, 255. The first minutia has no neighbours and
  // gets no groups.
  EXPECT_EQ(Saved(recent), (Bytes{0x7F, 0x2E, 23, 0x81, 6, 1,   2,   0x40, 255, 3,   0x02, 0x91, 13,
                                  1,    2,    0,  5,    2, 255, 255, 2,    255, 255, 2,    255,  255}));
}

TEST(FMCRecordTest, ArrangesNeighborsThatCallersPutAnywhere) {
  const KRef<FMCRecord> record = Record(fmr30, Compact);
  for (int i = 0; i < 3; i++) {
    // Three minutiae on one horizontal line, so the second and third lie in the same direction
    // from the first.
    const FmrMinutia minutia = Minutia(50 * i, 100);
    K_OK(FMCRecordAddMinutia(record, &minutia));
  }
  const BdifFPMinutiaNeighbor farther{{2, 9}}, nearer{{1, 4}}, itself{{0, 1}};  // in one direction
  K_OK(FMCRecordSetHasFourNeighborRidgeCounts(record, true));
  K_OK(FMCRecordSetMinutiaFourNeighbor(record, 0, 0, &farther));
  K_OK(FMCRecordSetMinutiaFourNeighbor(record, 0, 1, &nearer));
  KRef<FMCRecord> read;
  K_OK(Read(Saved(record), fmr30, Compact, 0, read.Out()));
  // Of the two candidates in one direction the nearer one has to be kept, and just once. In which
  // slot it lands is left open.
  EXPECT_EQ(std::ranges::count(read->minutiae.fourNeighbors.Of(0), nearer), 1);
  // The setter accepts a minutia as its own neighbour; only saving refuses it.
  K_OK(FMCRecordSetMinutiaFourNeighbor(record, 0, 0, &itself));
  KRef<KBuffer> buffer;
  K_FAILS("-7 Ridges are counted from a minutia to itself", KObjectSaveToMemoryN(record, 0, buffer.Out()));
}

TEST(FMCRecordTest, RefusesOtherDataObjects) {
  const struct {
    const char* error;
    // Tag, length and content, mostly with lengths that fit, so that the intended error is
    // reached. Two bytes of minutiae end too early because one takes three. 0xC0 has type bits 3,
    // while the types in use are 0 to 2. A stored ridge count of 0 would mean -1, as counts are
    // written one higher, and neighbour index 2 is past the end with two minutiae.
    Bytes bytes;
    KUInt32 flags = 0;
    // One case sets fmr20: the impression type is unknown there, and lenient reading does not
    // help.
    KVersion version = fmr30;
  } cases[] = {
      {"-12 FMCRecord saved biometric data tag is invalid", {0x81, 0}},
      {"-29 FMCRecord biometric data constructed BER-TLV DO has no Data Objects (DOs)", {0x7F, 0x2E, 0}},
      {"-29 FMCRecord saved BER-TLV DO tag is not supported", {0x7F, 0x2E, 2, 0x94, 0}},
      {"-15 Unexpected end of stream", {0x5F, 0x2E, 2, 1, 2}},
      {"-29 FMCRecord compact size format written minutia is invalid", {0x5F, 0x2E, 3, 1, 2, 0xC0}},
      {"-1 Minutiae are not unique", {0x5F, 0x2E, 6, 1, 2, 0x40, 1, 2, 0x80}},
      {"-1 FMCRecord unexpected ridge count data without minutiae data available",
       {0x7F, 0x2E, 3, 0x91, 1, 1}},
      {"-12 rc is out of range (rc)", {0x7F, 0x2E, 23, 0x81, 6, 1,   2,   0x40, 5,   3,   0x40, 0x91, 13,
                                       1,    1,    1,  0,    1, 255, 255, 1,    255, 255, 1,    255,  255}},
      {"-29 FMCRecord saved 4-neighbor ridge count second minutia index is invalid",
       {0x7F, 0x2E, 23, 0x81, 6, 1,   2,   0x40, 5,   3,   0x40, 0x91, 13,
        1,    1,    2,  3,    1, 255, 255, 1,    255, 255, 1,    255,  255}},
      {"-29 FMCRecord saved core is invalid", {0x7F, 0x2E, 7, 0x92, 5, 1, 1, 0, 0, 1}},
      {"-29 FMCRecord saved and expected delta data lengths do not match", {0x7F, 0x2E, 4, 0x93, 2, 0, 0}},
      {"-29 FMCRecord saved impression type BER-TLV DO is not supported or its value is invalid",
       {0x7F, 0x2E, 3, 0x95, 1, 9}},
      {"-29 FMCRecord saved impression type BER-TLV DO is not supported or its value is invalid",
       {0x7F, 0x2E, 3, 0x95, 1, 1},
       BDIF_LENIENT_READ,
       fmr20},
      {"-29 FMCRecord saved biometric data shall contain SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA minutiae "
       "BER-TLV DO",
       {0x7F, 0x2E, 5, 0xA1, 3, 0x92, 1, 0}},
      {"-29 FMCRecord SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS BER-TLV DO cannot contain any vendor "
       "data "
       "DO(s)",
       {0x7F, 0x2E, 4, 0xA1, 2, 0x82, 0}},
      {"-29 FMCRecord unexpected standard primitive BER-TLV DO outside the "
       "SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS DO already met",
       {0x7F, 0x2E, 6, 0xA1, 2, 0x81, 0, 0x81, 0}},
      {"-29 FMCRecord saved SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS tag is invalid, when previously "
       "primitive standard data BER-TLV DO was met",
       {0x7F, 0x2E, 6, 0x81, 0, 0xA1, 2, 0x81, 0}},
  };
  KRef<FMCRecord> read;
  for (const auto& [error, bytes, flags, version] : cases)
    K_FAILS(error, Read(bytes, version, Compact, flags, read.Out()));

  // Strict reading would refuse this for the type bits of the second minutia and for its repeated
  // position. Lenient reading keeps one minutia.
  K_OK(Read({0x5F, 0x2E, 6, 1, 2, 0x40, 1, 2, 0xC0}, fmr30, Compact, BDIF_LENIENT_READ, read.Out()));
  EXPECT_EQ(read->minutiae.count, 1);
  K_OK(Read({0x7F, 0x2E, 3, 0x95, 1, 9}, fmr30, Compact, BDIF_LENIENT_READ, read.Out()));
  // Lenient reading replaces the unknown impression type 9 by a default, where strict reading
  // fails.
  EXPECT_EQ(read->impressionType, BdifFPImpressionType::LiveScanPlain);
  K_OK(Read({0x7F, 0x2E, 20, 0x81, 3, 1, 2, 0x40, 0x91, 13, 1, 1, 0, 255, 1, 0, 255, 1, 0, 0, 1, 0, 0}, fmr20,
            Compact, 0, read.Out()));  // no neighbour, whatever its ridge count
  EXPECT_EQ(read->minutiae.fourNeighbors.CountMinutiaeWithNeighbors(), 0);
}

TEST(FMCRecordTest, ChecksWhatItIsGiven) {
  KRef<FMCRecord> record;
  K_FAILS("-10 Specified standard and version are incompatible",
          FMCRecordCreate(Ansi, fmr20, Compact, 0, record.Out()));
  K_FAILS("-10 Specified minutia format and version are incompatible",
          FMCRecordCreate(Iso, fmr30, Normal, 0, record.Out()));
  K_OK(FMCRecordCreate(Iso, fmr20, Compact, 0, record.Out()));
  K_FAILS("-6 Current field is supported only in FMCRecord Iso version 3.0.",
          FMCRecordSetImpressionType(record, BdifFPImpressionType::LiveScanPlain));
  // In the compact format a coordinate has one byte, so 255 is the largest and 256 the first to be
  // refused.
  FmrMinutia minutia = Minutia(256, 0);
  K_FAILS("-10 Value pValue points to is invalid (pValue)", FMCRecordAddMinutia(record, &minutia));
  const FmrCore core{{1, 1, -1}};
  // Fifteen cores fill the record. Valid indexes are then 0 to 14, which is why 15 is refused
  // further down.
  for (int i = 0; i < 15; i++) K_OK(FMCRecordAddCore(record, &core));
  K_FAILS("-7 FMCRecord already contains FMRFV_MAX_CORE_COUNT cores", FMCRecordAddCore(record, &core));
  K_FAILS("-7 Given core's index value is invalid", FMCRecordSetCore(record, 15, &core));
  KRef<BerTlv> object;
  K_OK(BerTlvCreate(0x83, 0, object.Out()));
  K_FAILS("-1 FMCRecord vendor data BER-TLV DO's tag is invalid", FMCRecordSetVendorData(record, object));
}

TEST(FMCRecordTest, SortsWithAllThatCountsMinutiae) {
  using enum FmcrMinutiaOrder;
  const KRef<FMCRecord> record = Record(fmr20, Compact);
  // The y values all differ and serve as names for the minutiae in the checks below.
  for (const auto& [x, y, angle] : {std::tuple{30, 1, 0}, {10, 9, 200}, {20, 2, 100}, {10, 3, 40}}) {
    const FmrMinutia minutia = Minutia(x, y, angle);
    K_OK(FMCRecordAddMinutia(record, &minutia));
  }
  K_OK(FMCRecordSetHasFourNeighborRidgeCounts(record, true));
  const BdifFPMinutiaNeighbor neighbor{{1, 5}};  // from the first to the second
  K_OK(FMCRecordSetMinutiaFourNeighbor(record, 0, 3, &neighbor));
  // Equal x is settled by y: 3 comes before 9 at x = 10. The polar order matches the distance from
  // the mean position (17.5, 3.75), which is about 3.1, 7.5, 9.2 and 12.8 for y = 2, 3, 9 and 1.
  const std::pair<FmcrMinutiaOrder, std::vector<int>> cases[] = {
      {Ascending | CartesianXY, {3, 9, 2, 1}},
      {Descending | CartesianYX, {9, 3, 2, 1}},
      {Ascending | Angle, {1, 3, 2, 9}},
      {Ascending | Polar, {2, 3, 9, 1}},
  };
  for (const auto& [order, ys] : cases) {
    // Sorts the same record again and again, so each order starts from the one before and the
    // neighbour has to survive all of them.
    K_OK(FMCRecordSortMinutiae(record, order));
    std::vector<int> sorted;
    for (const FmrMinutia& minutia : record->minutiae) sorted.push_back(minutia.y);
    EXPECT_EQ(sorted, ys);
    const auto placeOf = [&](int y) { return KInt32(std::ranges::find(sorted, y) - sorted.begin()); };
    // The slots must move with their minutia, and the index inside must be renumbered. After the
    // first sort y = 1 is at place 3 and y = 9 at place 1, so slot 3 there holds {1, 5}.
    EXPECT_EQ(record->minutiae.fourNeighbors.Of(placeOf(1))[3], (BdifFPMinutiaNeighbor{{placeOf(9), 5}}));
  }
  K_FAILS("-6 FMCRecord minutiae sort in order fmcrmoXOrYCoordinateExtension is not supported",
          FMCRecordSortMinutiae(record, XOrYCoordinateExtension | Ascending));
}

TEST(FMCRecordTest, SortsAllOrNothingWhenMemoryIsShort) {
  const KRef<FMCRecord> record = Full(fmr20, Compact);
  const Bytes unsorted = Saved(record);
  // Allows one more allocation each round until the sort gets through and changes the bytes. This
  // ends only because the random x values of Full are not in order to begin with.
  for (int enough = 0; Saved(record) == unsorted; enough++) {
    allocationsLeft = enough;
    const KResult result = KCatchShortage([&] {
      return FMCRecordSortMinutiae(record, FmcrMinutiaOrder::CartesianXY | FmcrMinutiaOrder::Ascending);
    });
    // Lifts the limit before the check, since saving allocates memory too.
    allocationsLeft = -1;
    // A failed sort must leave the record exactly as it was, and a successful one must change it;
    // a half-sorted record fails here.
    EXPECT_EQ(Saved(record) == unsorted, result < 0);
  }
}

TEST(FMCRecordTest, KeepsItsMinutiaeWhenOthersCannotBeRead) {
  const KRef<FMCRecord> record = Full(fmr30, Compact);
  KRef<KBuffer> buffer, other;
  K_OK(FMCRecordGetMinutiaeBuffer(record, buffer.Out()));
  // 30 minutiae of three bytes each.
  EXPECT_EQ(buffer->size, 90u);
  K_OK(KBufferCreate(6, other.Out()));
  // Six bytes make two compact minutiae, both at (64, 64), so they collide. Setting the first byte
  // to 1 moves one of them away and makes the buffer acceptable.
  std::ranges::fill(KBufferBytes(other), 0x40);
  K_FAILS("-1 Minutiae are not unique", FMCRecordSetMinutiaeBuffer(record, other));
  EXPECT_EQ(record->minutiae.count, 30);
  KBufferBytes(other)[0] = 1;
  K_OK(FMCRecordSetMinutiaeBuffer(record, other));
  // The neighbour table follows the new number of minutiae: 2 * 8 slots.
  EXPECT_EQ(record->minutiae.eightNeighbors.slots.count, 16);
  KBoolean isValid;
  // Six bytes are two minutiae of three bytes, but no whole number of five byte ones, so only
  // Compact fits.
  K_OK(FMCRecordIsMinutiaeBufferValid(other, Normal, &isValid));
  EXPECT_FALSE(isValid);
  K_OK(FMCRecordIsMinutiaeBufferValid(other, Compact, &isValid));
  EXPECT_TRUE(isValid);
}

TEST(FMCRecordTest, PrintsMatchAfterTheirWayThroughACard) {
  const KRef<KFRecord> print = Print(1, 1), same = Print(1, 2), other = Print(2, 1);
  // The score without any card format in between is the measure. Half of it is enough afterwards,
  // since coordinates and angles are stored more coarsely.
  const KInt32 score = Score(print, same);
  for (const auto& [version, format] : forms) {
    KRef<FMCRecord> record, read, changed;
    KRef<KFRecord> back;
    K_OK(FMCRecordCreateFromKFRecord(print, Iso, version, format, FmcrMinutiaOrder::None, 0, record.Out()));
    K_OK(Read(Saved(record), version, format, 0, read.Out()));
    K_OK(FMCRecordToKFRecord(read, 0, back.Out()));
    EXPECT_GT(Score(back, same), score / 2);
    EXPECT_LT(Score(back, other), 48);
    // Converts what was already read from one form into each of the three, so coarsening can add
    // up before the last comparison.
    for (const auto& to : forms) {
      K_OK(FMCRecordCreateFromFMCRecord(read, Iso, to.version, to.format, 0, changed.Out()));
      KRef<FMCRecord> last;
      K_OK(Read(Saved(changed), to.version, to.format, 0, last.Out()));
      K_OK(FMCRecordToKFRecord(last, 0, back.Out()));
      EXPECT_GT(Score(back, same), score / 2);
    }
  }
  for (const auto format : {BiometricTemplateFormat::MocCompact, BiometricTemplateFormat::MocNormal}) {
    KRef<KFRecord> converted;
    K_OK(FMCRecordConvertForCard(print, format, converted.Out()));
    EXPECT_GT(Score(converted, same), score / 2);
  }
}

TEST(FMCRecordTest, PrintsMayBeEmpty) {
  KRef<KFRecord> print, back;
  K_OK(KFRecordCreateEx(false, 500, 500, 500, 500, 0, print.Out()));
  for (const auto& [version, format] : forms) {
    KRef<FMCRecord> record, read;
    // An order is asked for on purpose here: sorting has to cope with no minutiae at all.
    K_OK(FMCRecordCreateFromKFRecord(print, Iso, version, format, FmcrMinutiaOrder::Angle, 0, record.Out()));
    K_OK(Read(Saved(record), version, format, 0, read.Out()));
    K_OK(FMCRecordToKFRecord(read, 0, back.Out()));
    EXPECT_EQ(back->subRecords[0]->minutiae.count, 0);
  }
}

TEST(FMCRecordTest, SurvivesDamage) {
  for (const auto& [version, format] : forms) {
    const Bytes bytes = Saved(Full(version, format));
    KTestDamage damage(bytes);
    for (KInt32 i = 0; i < 5000; i++) {
      KRef<FMCRecord> read;
      KRef<KBuffer> buffer;
      if (Read(damage.Next(), version, format, i % 2 ? BDIF_LENIENT_READ : 0, read.Out()) < 0) continue;
      // Stricter than mere survival: whatever could be read, leniently or not, must also be
      // savable.
      K_OK(KObjectSaveToMemoryN(read, 0, buffer.Out()));
    }
  }
}
