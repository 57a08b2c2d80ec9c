/*
 * Checks how minutiae are sorted, truncated and filtered by quality, on small sets whose outcome
 * can be worked out by hand. The helpers put the minutiae into the first sub-record of a new
 * record, make one call and read back the indices or the marks that survived. Orders are passed as
 * plain integers, so that raw combinations of bits can be tried.
 */
#include "biometrics/model/KFMinutiaOrder.h"

#include <map>
#include <vector>

#include "tests/biometrics/model/Records.h"

using Order = KFMinutiaOrder;

namespace {

KRef<KFRecord> RecordOf(const std::vector<KFMinutia>& minutiae) {
  const KRef<KFRecord> record = NewRecord();
  for (const KFMinutia& minutia : minutiae) EXPECT_EQ(record->subRecords[0]->Add(minutia), 0);
  return record;
}

std::vector<int> OrderOf(const std::vector<KFMinutia>& minutiae, int order) {
  std::vector<int> indices(minutiae.size());
  EXPECT_EQ(KFSubRecordGetMinutiaIndices(RecordOf(minutiae)->subRecords[0], Order(order), indices.data()), 0);
  return indices;
}

using Truncation = KResult (*)(HKFSubRecord, KInt32);
std::vector<int> KeptBy(Truncation truncate, const std::vector<KFMinutia>& minutiae, int maximalCount) {
  const KRef<KFRecord> record = RecordOf(minutiae);  // minutiae are recognised by their G
  for (int i = 0; i < int(minutiae.size()); i++) record->subRecords[0]->minutiae[i].g = KUInt8(i);
  EXPECT_EQ(truncate(record->subRecords[0], maximalCount), 0);
  std::vector<int> kept;
  for (const KFMinutia& minutia : record->subRecords[0]->minutiae) kept.push_back(minutia.g);
  return kept;
}

}  // namespace

TEST(KFMinutiaOrderTest, SortsByEachKind) {
  const std::vector<KFMinutia> minutiae = {
      {.x = 5, .y = 1, .type = KFMinutiaType(2), .angle = 9, .quality = 0x80 | 7},
      {.x = 5, .y = 1, .type = KFMinutiaType(2), .angle = 3, .quality = 20},
      {.x = 1, .y = 9, .type = KFMinutiaType(1), .angle = 200, .quality = 50},
      {.x = 9, .y = 5, .type = KFMinutiaType(2), .angle = 0, .quality = 1},
  };
  struct Case {
    int order;
    std::vector<int> indices;
  };
  // Codes 5 and 6 sort by x, up and down, 9 and 10 by y, 13 and 14 by angle, and 0x01000001 and
  // 0x01000002 by quality. Minutiae 0 and 1 share x and y: they keep their order under 5, 6, 9 and
  // 10, but 17 puts 1 first. The top bit of a quality does not count, so 0x80 | 7 sorts between 1
  // and 20. Code 8 names no direction and sorts like 9.
  const Case cases[] = {
      {5, {2, 0, 1, 3}},
      {6, {3, 0, 1, 2}},
      {9, {0, 1, 3, 2}},
      {10, {2, 3, 0, 1}},
      {13, {3, 1, 0, 2}},
      {14, {2, 0, 1, 3}},
      {17, {1, 0, 3, 2}},
      {18, {2, 3, 0, 1}},
      {0x01000001, {3, 0, 1, 2}},
      {0x01000002, {2, 1, 0, 3}},
      {KInt32(0x80000000), {2, 3, 1, 0}},
      {8, {0, 1, 3, 2}},
  };
  for (const Case& c : cases) EXPECT_EQ(OrderOf(minutiae, c.order), c.indices) << c.order;
}

TEST(KFMinutiaOrderTest, NeighborsKeepTheirMinutiae) {
  const KRef<KFRecord> record = NewRecord();
  KFSubRecord& subRecord = *record->subRecords[0];
  AddRandomMinutiae(subRecord, 100, 300, 300);
  K_OK(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors));
  // The keys are positions because sorting changes the indices. The map stays equal only if each
  // neighbour index is rewritten to the new place of the same minutia.
  const auto pairs = [&] {  // of a minutia and its neighbour in a sector
    std::map<std::tuple<int, int, int>, std::pair<int, int>> result;
    for (int i = 0; i < subRecord.minutiae.count; i++)
      for (int k = 0; k < 8; k++)
        if (const int j = subRecord.neighbors[i].slots[k].index; j != -1)
          result[{subRecord.minutiae[i].x, subRecord.minutiae[i].y, k}] = {subRecord.minutiae[j].x,
                                                                           subRecord.minutiae[j].y};
    return result;
  };
  const auto before = pairs();
  // Without an array for the indices the call still sorts the sub-record itself.
  K_OK(KFSubRecordGetMinutiaIndices(&subRecord, Order(10), nullptr));
  EXPECT_TRUE(std::ranges::is_sorted(subRecord.minutiae, std::greater(), &KFMinutia::y));
  EXPECT_EQ(pairs(), before);
}

TEST(KFMinutiaOrderTest, TruncatesByGeometryAndQuality) {
  std::vector<KFMinutia> line(5);
  for (int i = 0; i < 5; i++) line[i].x = KUInt16(i);
  EXPECT_EQ(KeptBy(KFSubRecordTruncateConvexHull, line, 3), (std::vector{2, 3, 4}));
  // The mean x is 2, so the distances are 2, 1, 0, 1, 2. Minutiae 0 and 4 are equally far, and
  // when only one must go, it is 0.
  EXPECT_EQ(KeptBy(KFSubRecordTruncateCenterOfMass, line, 3), (std::vector{1, 2, 3}));
  EXPECT_EQ(KeptBy(KFSubRecordTruncateCenterOfMass, line, 4), (std::vector{1, 2, 3, 4}));
  EXPECT_EQ(KeptBy(KFSubRecordTruncateQualityAndCenterOfMass, line, 0), std::vector<int>{});
  for (const Truncation truncate : {KFSubRecordTruncateConvexHull, KFSubRecordTruncateCenterOfMass,
                                    KFSubRecordTruncateQualityAndCenterOfMass})
    EXPECT_EQ(KeptBy(truncate, line, 5).size(), 5u);

  line[2].quality = 0;
  // Quality is decided before distance: minutia 2 lies in the very centre and still goes first.
  for (const int i : {0, 1, 3, 4}) line[i].quality = 9;
  EXPECT_EQ(KeptBy(KFSubRecordTruncateQualityAndCenterOfMass, line, 4), (std::vector{0, 1, 3, 4}));
  // Equally good and equally far: a lower type goes first, then a larger angle.
  line[0].type = line[4].type = KFMinutiaType::End;
  line[4].angle = 1;
  EXPECT_EQ(KeptBy(KFSubRecordTruncateQualityAndCenterOfMass, line, 3), (std::vector{0, 1, 3}));
  line[0].type = KFMinutiaType::Unknown;
  EXPECT_EQ(KeptBy(KFSubRecordTruncateQualityAndCenterOfMass, line, 3), (std::vector{1, 3, 4}));
}

TEST(KFMinutiaOrderTest, RemovesLowQuality) {
  std::vector<KFMinutia> minutiae(10);
  // The flag 0x80 must be masked before comparing. Otherwise 0x80 | 10 would count as 138, and a
  // limit of 50 would keep seven minutiae instead of five.
  for (int i = 0; i < 10; i++) minutiae[i].quality = KUInt8(i * 10 | (i % 2 ? 0x80 : 0));
  const auto kept = [&](int minQuality, int minimalCount) {
    const KRef<KFRecord> record = RecordOf(minutiae);
    EXPECT_EQ(KFSubRecordRemoveLowQualityMinutiae(record->subRecords[0], minQuality, minimalCount), 0);
    return record->subRecords[0]->minutiae.count;
  };
  // Five minutiae reach 50, the one with exactly 50 included. The minimal count is stronger than
  // the limit, so here 8 remain.
  EXPECT_EQ(kept(50, 8), 8);
  EXPECT_EQ(kept(50, 2), 5);
  EXPECT_EQ(kept(0, 2), 10);
  EXPECT_EQ(kept(100, 10), 10);
}
