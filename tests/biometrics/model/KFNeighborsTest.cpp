/*
 * Compares the neighbours stored in sub-records with those found by a slow search that measures
 * each distance and angle. Further tests cover the distance limits, the conversion between ridge
 * count types and the packed form of an index. The conversion test gives each pair of minutiae a
 * ridge count that can be computed again from the two indices, which shows whether a count stayed
 * with its neighbour when the slots were rebuilt.
 */
#include "biometrics/model/KFNeighbors.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "tests/biometrics/model/Records.h"

namespace {

using Type = KFRidgeCountsType;

int Round(double value) { return int(std::floor(value + 0.5)); }

// The neighbours of one minutia by the book: the sectors are measured, not looked up.
std::vector<int> NeighborsByGeometry(const KListOf<KFMinutia>& minutiae, int self, int sectorCount) {
  // 1000 is above any accepted distance, so the first candidate of a sector wins, and a tie can
  // only occur once neighbor is no longer -1.
  std::vector<int> neighbors(sectorCount, -1), distances(sectorCount, 1000);
  const KFMinutia& own = minutiae[self];
  for (int i = 0; i < minutiae.count; i++) {
    const double dx = minutiae[i].x - own.x, dy = minutiae[i].y - own.y;
    const int distance = Round(std::hypot(dx, dy));
    // This also leaves out the minutia itself and others at the same place.
    if (distance == 0 || distance >= 240) continue;
    // A full turn has 256 units. The absolute values give 0 to 64, and the signs of dx and dy then
    // mirror the result into the right quadrant.
    const int quadrant = Round(std::atan2(std::abs(dy), std::abs(dx)) * 128 / std::numbers::pi);
    int direction = dx >= 0 ? quadrant : 128 - quadrant;
    if (dy < 0) direction = -direction;
    // Sectors are counted from the minutia's own angle. Adding 512 keeps the dividend positive, as
    // the least difference is -128 - 255. With eight sectors, direction 5 and angle 10 give 251
    // and so sector 7.
    const int sector = ((direction - own.angle + 512) % 256) * sectorCount / 256;
    int& neighbor = neighbors[sector];
    // On a tie, a candidate after self in the list wins if its own y, then x, is lower than that
    // of the neighbour held. For a candidate before self, the position of self is compared
    // instead.
    const KFMinutia& decisive = minutiae[std::max(i, self)];
    const auto isFirst = [&](const KFMinutia& other) {
      return std::pair(decisive.y, decisive.x) < std::pair(other.y, other.x);
    };
    if (distance < distances[sector] || (distance == distances[sector] && isFirst(minutiae[neighbor]))) {
      neighbor = i;
      distances[sector] = distance;
    }
  }
  return neighbors;
}

std::vector<int> IndexesOf(const KFNeighbors& entry) {
  std::vector<int> indexes;
  for (int i = 0; i < entry.count; i++) indexes.push_back(entry.slots[i].index);
  return indexes;
}

void SetRidgeCounts(KFSubRecord& subRecord) {  // each pair of minutiae has its own
  for (int i = 0; i < subRecord.neighbors.count; i++)
    for (KFMinutiaNeighbor& slot : subRecord.neighbors[i].slots)
      if (slot.index != -1) slot.ridgeCount = KUInt8((i * 7 + slot.index) % 200);
}

}  // namespace

TEST(KFNeighborsTest, AreTheNearestInEachSector) {
  for (const int size : {30, 300, 2000})  // crowded minutiae are often equally near
    for (const Type type : {Type::FourNeighbors, Type::EightNeighborsWithIndexes}) {
      const KRef<KFRecord> record = NewRecord();
      KFSubRecord& subRecord = *record->subRecords[0];
      AddRandomMinutiae(subRecord, 250, size, size, KUInt32(size));
      K_OK(KFSubRecordSetRidgeCountsType(&subRecord, type));
      for (int i = 0; i < subRecord.minutiae.count; i++)
        ASSERT_EQ(IndexesOf(subRecord.neighbors[i]),
                  NeighborsByGeometry(subRecord.minutiae, i, KFRidgeCountsTypeGetSectorCount(type)))
            << size << " " << i;
    }
}

TEST(KFNeighborsTest, KeepLimits) {
  struct Case {
    int dx, dy;
    bool isNeighbor;
  };
  for (const Case& c :
       {Case{239, 0, true}, {240, 0, false}, {0, 0, false}, {255, 0, false}, {0, 239, true}}) {
    const KRef<KFRecord> record = NewRecord();
    KFSubRecord& subRecord = *record->subRecords[0];
    K_OK(subRecord.Add({.x = 10, .y = 10, .angle = 0}));
    K_OK(subRecord.Add({.x = KUInt16(10 + c.dx), .y = KUInt16(10 + c.dy)}));
    K_OK(KFSubRecordSetRidgeCountsType(&subRecord, Type::EightNeighbors));
    // At angle 0 a step along x falls into sector 0, and one along y has direction 64, which is
    // sector 64 / 32 = 2.
    EXPECT_EQ(subRecord.neighbors[0].slots[c.dy > 0 ? 2 : 0].index, c.isNeighbor ? 1 : -1)
        << c.dx << " " << c.dy;
  }
  const KRef<KFRecord> record = NewRecord();
  K_FAILS("-12 ridgeCountsType is out of range (ridgeCountsType)",
          KFSubRecordSetRidgeCountsType(record->subRecords[0], Type::None));
  K_FAILS("-12 ridgeCountsType is out of range (ridgeCountsType)",
          KFSubRecordSetRidgeCountsType(record->subRecords[0], Type::Unspecified));
}

TEST(KFNeighborsTest, ConvertBetweenTypes) {
  const KRef<KFRecord> record = NewRecord();
  KFSubRecord& subRecord = *record->subRecords[0];
  AddRandomMinutiae(subRecord, 60, 300, 300);
  K_OK(KFRecordSetRidgeCountsType(record, Type::EightNeighborsWithIndexes));
  SetRidgeCounts(subRecord);
  const auto expectCounts = [&] {  // each neighbour kept what belongs to it
    for (int i = 0; i < subRecord.neighbors.count; i++) {
      EXPECT_EQ(IndexesOf(subRecord.neighbors[i]), NeighborsByGeometry(subRecord.minutiae, i, 4));
      for (int k = 0; k < 4; k++) {
        const KFMinutiaNeighbor& slot = subRecord.neighbors[i].slots[k];
        EXPECT_EQ(slot.ridgeCount, slot.index == -1 ? 255 : (i * 7 + slot.index) % 200);
      }
    }
  };
  // The first conversion replaces the eight slots, and the second one needs them again.
  const KListOf<KFNeighbors> eight = [&] {
    KListOf<KFNeighbors> copy;
    EXPECT_EQ(copy.CopyFrom(subRecord.neighbors), 0);
    return copy;
  }();
  K_OK(KFRecordSetRidgeCountsType(record, Type::FourNeighbors));  // found anew
  expectCounts();
  // Both types go back together with the list, so that record and slots again agree on eight
  // sectors.
  record->ridgeCountsType = subRecord.neighborsType = Type::EightNeighborsWithIndexes;
  K_OK(subRecord.neighbors.CopyFrom(eight));
  K_OK(KFRecordSetRidgeCountsType(record, Type::FourNeighborsWithIndexes));  // two sectors become one
  for (int i = 0; i < subRecord.neighbors.count; i++)
    EXPECT_EQ(subRecord.neighbors[i].slots[4], KFMinutiaNeighbor{});
  expectCounts();
  // Unspecified is refused while there are neighbours and leaves the type unchanged. It passes
  // after None has emptied the slots.
  K_FAILS("-1 Operation failed", KFRecordSetRidgeCountsType(record, Type::Unspecified));
  EXPECT_EQ(record->ridgeCountsType, Type::FourNeighborsWithIndexes);
  K_OK(KFRecordSetRidgeCountsType(record, Type::None));
  EXPECT_EQ(subRecord.neighbors[0], KFNeighbors{});
  K_OK(KFRecordSetRidgeCountsType(record, Type::Unspecified));
}

TEST(KFNeighborsTest, ArePackedForMatching) {
  const KRef<KFRecord> record = NewRecord(false, KFR_PACKED_NEIGHBORS);
  KFSubRecord& subRecord = *record->subRecords[0];
  K_OK(subRecord.Add({.x = 100, .y = 100, .angle = 10}));
  K_OK(subRecord.Add({.x = 130, .y = 140, .angle = 5}));
  K_OK(KFRecordSetRidgeCountsType(record, Type::EightNeighborsWithIndexes));
  K_OK(KFSubRecordUpdate(&subRecord));
  // The offset (30, 40) has direction 38, and (38 - 10) / 32 is sector 0.
  const int sector = (Round(std::atan2(40, 30) * 128 / std::numbers::pi) - 10) / 32;
  const KInt32 index = subRecord.neighbors[0].slots[sector].index;
  EXPECT_EQ(KFNeighborIndex(index), 1);
  EXPECT_EQ(KFNeighborDistance(index), 50);
  // The angle of the neighbour is relative: 5 - 10 wraps to 251.
  EXPECT_EQ(KFNeighborAngle(index), 251);
  KFMinutiaNeighbor neighbor;
  K_OK(KFRecordGetMinutiaNeighbor(record, 0, sector, &neighbor));
  EXPECT_EQ(neighbor.index, 1);
  neighbor.ridgeCount = 3;
  // The plain index 1 goes in, yet the slot keeps its packed index, as the last check shows. The
  // reset with false leaves the ridge count.
  K_OK(KFRecordSetMinutiaNeighbor(record, 0, sector, &neighbor));
  K_OK(KFSubRecordResetMinutiaNeighbors(&subRecord, false));
  EXPECT_EQ(subRecord.neighbors[0].slots[sector], (KFMinutiaNeighbor{index, 3}));
}
