/*
 * Edits a sub-record's minutiae and neighbours through the public calls and reads its lists back
 * directly. Plain tests pin down the limits and the error texts. A parameterised fixture numbers
 * its minutiae by quality and derives the ridge counts from those numbers, so a neighbour index
 * that was not renumbered after an edit shows up as a wrong ridge count. In the fixture the
 * minutiae must exist before the ridge counts type is set, because the neighbour lists are read
 * right after that.
 */
#include "biometrics/model/KFSubRecord.h"

#include "tests/biometrics/model/Records.h"

using Type = KFRidgeCountsType;

TEST(KFSubRecordTest, ChecksMinutiae) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetMinutiaFormat(record, KFMinutiaFormat::HasQuality));
  const auto add = [&](KFMinutia minutia) { return KFRecordAddMinutia(record, &minutia); };
  // The coordinates 499 and 599 are the last ones accepted here. The format keeps quality but
  // neither curvature nor g, so both 7s come back as 255.
  K_OK(add({.x = 499, .y = 599, .type = KFMinutiaType::Other, .quality = 100, .curvature = 7, .g = 7}));
  const KFMinutia stored = record->subRecords[0]->minutiae[0];
  EXPECT_EQ(stored.quality, 100);
  EXPECT_EQ(stored.curvature, 255);
  EXPECT_EQ(stored.g, 255);
  const char* invalid = "-10 Value pValue points to is invalid (pValue)";
  K_FAILS(invalid, add({.x = 500}));
  K_FAILS(invalid, add({.y = 600}));
  K_FAILS(invalid, add({.type = KFMinutiaType(4)}));
  K_FAILS(invalid, add({.type = KFMinutiaType(-1)}));
  K_FAILS(invalid, add({.quality = 101}));
  K_FAILS("-11 pValue is NULL (pValue)", KFRecordAddMinutia(record, nullptr));
  const KFMinutia minutia;
  // The refused minutiae left nothing behind, so one is stored: inserting works at 0 or 1, and 2
  // is the first index out of range.
  K_FAILS("-12 index is out of range (index)", KFRecordInsertMinutia(record, 2, &minutia));
}

TEST(KFSubRecordTest, PalmsHoldMore) {
  const KFMinutia minutia{.x = 2048, .y = 1};
  const KRef<KFRecord> finger = NewRecord(false, KFR_UNBOUNDED_COORDINATES), palm = NewRecord(true);
  K_FAILS("-10 Value pValue points to is invalid (pValue)", KFRecordAddMinutia(finger, &minutia));
  // Even with unbounded coordinates a finger stops at 2047, one below what the palm accepts.
  const KFMinutia outside{.x = 2047, .y = 2047};
  for (int i = 0; i < 255; i++) K_OK(KFRecordAddMinutia(finger, &outside));
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KFRecordAddMinutia(finger, &outside));
  for (int i = 0; i < 256; i++) K_OK(KFRecordAddMinutia(palm, &minutia));
}

// A minutia is recognised by its quality, and a ridge count by the two that it belongs to.
class KFSubRecordEditTest : public testing::TestWithParam<Type> {
 protected:
  static constexpr int count = 40;

  void SetUp() override {
    record = NewRecord();
    K_OK(KFRecordSetMinutiaFormat(record, KFMinutiaFormat::HasQuality));
    AddRandomMinutiae(*record->subRecords[0], count, 200, 200);
    // Quality travels with its minutia when indexes shift, and 0 to 39 stays clear of the 100
    // given to the one inserted later.
    for (int i = 0; i < count; i++) Minutiae()[i].quality = KUInt8(i);
    K_OK(KFRecordSetRidgeCountsType(record, GetParam()));
    for (KFNeighbors& entry : record->subRecords[0]->neighbors) {
      const int i = int(&entry - record->subRecords[0]->neighbors.begin());
      // For this type the lists are filled by hand: minutia 0 gets 1, 4, 7, 10 and 13, and minutia
      // 39 wraps round to 0, 3, 6, 9 and 12.
      if (GetParam() == Type::Unspecified)
        for (entry.count = 0; entry.count < 5; entry.count++)
          entry.slots[entry.count].index = (i + entry.count * 3 + 1) % count;
      for (KFMinutiaNeighbor& slot : entry.slots)
        if (slot.index != -1) slot.ridgeCount = RidgeCount(i, slot.index);
    }
    // Cleared so that the later insertion has to set it again.
    record->requiresUpdate = false;
  }

  KListOf<KFMinutia>& Minutiae() { return record->subRecords[0]->minutiae; }
  // Order matters: (2, 3) gives 62 + 51 = 113, but (3, 2) gives 127. Results stay below 200 and so
  // differ from 255, the mark of an unknown ridge count.
  static KUInt8 RidgeCount(int a, int b) { return KUInt8((a * 31 + b * 17) % 200); }

  int ExpectRidgeCounts() {  // of all pairs that still are neighbours; how many there are
    int pairs = 0;
    for (int i = 0; i < Minutiae().count; i++) {
      KInt32 neighborCount;
      EXPECT_EQ(KFRecordGetMinutiaNeighborCount(record, i, &neighborCount), 0);
      for (int k = 0; k < neighborCount; k++) {
        KFMinutiaNeighbor neighbor;
        EXPECT_EQ(KFRecordGetMinutiaNeighbor(record, i, k, &neighbor), 0);
        if (neighbor.index == -1 || neighbor.ridgeCount == 255) continue;  // one that moved up
        EXPECT_EQ(neighbor.ridgeCount, RidgeCount(Minutiae()[i].quality, Minutiae()[neighbor.index].quality));
        pairs++;
      }
    }
    return pairs;
  }

  KRef<KFRecord> record;
};

TEST_P(KFSubRecordEditTest, NeighborsFollowTheirMinutiae) {
  const int before = ExpectRidgeCounts();
  // Guards against passing on nearly empty lists; the hand-filled type has exactly 40 * 5 = 200
  // pairs.
  EXPECT_GT(before, count * 3);
  const KFMinutia minutia{.x = 190, .y = 199, .quality = 100};
  K_OK(KFRecordInsertMinutia(record, 0, &minutia));
  EXPECT_TRUE(record->requiresUpdate);
  EXPECT_GT(ExpectRidgeCounts(), before - 10);
  K_OK(KFRecordRemoveMinutiaAt(record, 0));
  EXPECT_GT(ExpectRidgeCounts(), before - 10);
  K_OK(KFRecordRemoveMinutiaAt(record, 17));
  EXPECT_GT(ExpectRidgeCounts(), before - 30);
  K_OK(KFSubRecordCrop(record->subRecords[0], 0, 20, 200, 170, true));
  // The insertion and two removals leave 39 minutiae, so fewer than 38 means that the crop removed
  // at least two at once.
  EXPECT_LT(Minutiae().count, count - 2);
  EXPECT_GT(ExpectRidgeCounts(), before / 2);
}
INSTANTIATE_TEST_SUITE_P(Types, KFSubRecordEditTest,
                         testing::Values(Type::FourNeighbors, Type::EightNeighborsWithIndexes,
                                         Type::Unspecified));

TEST(KFSubRecordTest, FreeNeighborsCloseTheirGaps) {
  const KRef<KFRecord> record = NewRecord();
  K_OK(KFRecordSetRidgeCountsType(record, Type::Unspecified));
  KFSubRecord& subRecord = *record->subRecords[0];
  AddRandomMinutiae(subRecord, 4, 100, 100);
  // Neighbour n has ridge count 10 + n, which still tells the entries apart after renumbering.
  const auto reset = [&] { subRecord.neighbors[0] = {3, {{1, 11}, {2, 12}, {3, 13}}}; };
  reset();
  K_OK(KFRecordRemoveMinutiaAt(record, 2));
  EXPECT_EQ(subRecord.neighbors[0], (KFNeighbors{2, {{1, 11}, {2, 13}}}));
  const KFMinutia minutia;
  // Restores the fourth minutia, since the reset list refers to index 3 again.
  K_OK(KFRecordInsertMinutia(record, 2, &minutia));
  reset();
  const KInt32 areRemoved[] = {0, 0, 1, 0};
  K_OK(KFSubRecordRemoveMinutiae(&subRecord, areRemoved));
  // Removal by flags empties the slot where it is: the count stays 3 and {3, 13} becomes {2, 13}
  // in the third slot, whereas the single removal above moved it forward.
  EXPECT_EQ(subRecord.neighbors[0], (KFNeighbors{3, {{1, 11}, {}, {2, 13}}}));
}

TEST(KFSubRecordTest, ChecksNeighbors) {
  const KRef<KFRecord> record = NewRecord();
  AddRandomMinutiae(*record->subRecords[0], 10, 100, 100);
  K_OK(KFRecordSetRidgeCountsType(record, Type::FourNeighbors));
  KFMinutiaNeighbor neighbor;
  KInt32 slot = 0;
  while (record->subRecords[0]->neighbors[0].slots[slot].index == -1) slot++;
  K_OK(KFRecordGetMinutiaNeighbor(record, 0, slot, &neighbor));
  neighbor.ridgeCount = 9;
  K_OK(KFRecordSetMinutiaNeighbor(record, 0, slot, &neighbor));
  // The first names a neighbour other than the stored one, and index 10 is one past the last of
  // ten minutiae.
  const KFMinutiaNeighbor other{neighbor.index == 1 ? 2 : 1, 9}, none{-1, 3}, unknown{10, 1};
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KFRecordSetMinutiaNeighbor(record, 0, slot, &other));
  K_FAILS("-10 Value pValue points to is invalid (pValue)",
          KFRecordSetMinutiaNeighbor(record, 0, slot, &unknown));
  // Without indexes a new ridge count was accepted but another neighbour was not; with them the
  // same call succeeds.
  K_OK(KFRecordSetRidgeCountsType(record, Type::FourNeighborsWithIndexes));
  K_OK(KFRecordSetMinutiaNeighbor(record, 0, slot, &other));
  K_FAILS("-10 pValue is invalid (pValue)", KFRecordSetMinutiaNeighbor(record, 0, slot, &none));
  K_FAILS("-12 index is out of range (index)", KFRecordSetMinutiaNeighbor(record, 0, 4, &other));
  K_FAILS("-12 minutiaIndex is out of range (minutiaIndex)",
          KFRecordSetMinutiaNeighbor(record, 10, 0, &other));
}

TEST(KFSubRecordTest, OutlivesItsRecord) {
  KRef<KFRecord> record = NewRecord();
  const KRef<KFSubRecord> subRecord = record->subRecords[0];
  KRef<KFRecord> owner;
  K_OK(KFSubRecordGetOwner(subRecord, owner.Out()));
  EXPECT_EQ(owner, record);
  // This reference has to go before the release, or it would keep the record alive.
  owner = nullptr;
  K_OK(record.Release());
  K_OK(KFSubRecordGetOwner(subRecord, owner.Out()));
  EXPECT_EQ(owner, nullptr);
  K_FAILS("-3 Attempted to reference a NULL object", KFSubRecordUpdate(subRecord));
}
