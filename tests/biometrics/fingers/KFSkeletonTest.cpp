/*
 * Checks the work on ridge skeletons, from thinning through repair to minutiae and ridge counts.
 * Thinning is compared pixel by pixel with a slow version of the same rule on a drawn print, while
 * the other stages get a few lines drawn by hand, whose ends, forks and gaps are known. Most
 * stages change the image they are given, so whatever a test wants to compare with has to be made
 * before the call.
 */
#include "biometrics/fingers/KFSkeleton.h"

#include <algorithm>
#include <set>

#include "biometrics/fingers/KFMinutiaDetection.h"
#include "biometrics/fingers/KFRidgeCounts.h"
#include "biometrics/fingers/KFSkeletonRepair.h"
#include "biometrics/model/KFRecord.h"
#include "tests/biometrics/fingers/KFTestImage.h"

namespace {

constexpr KInt32 size = 120;

// The ridge counts need the kind of neighbours to be set first, as it settles which neighbours a
// minutia has.
KRef<KFRecord> NewRecord() {
  KRef<KFRecord> record;
  EXPECT_EQ(KFRecordCreateEx(false, 500, 500, 500, 500, 0, record.Out()), 0);
  EXPECT_EQ(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors), 0);
  return record;
}

// The rule pixel by pixel, without any thought of speed.
KFWorkImage ThinSlowly(const KFWorkImage& image, KInt32 iterations) {
  const std::set<KInt32> edges = {7,   14,  15,  28,  30,  31,  56,  60,  62,  63,  67,  88,
                                  97,  99,  112, 120, 124, 126, 131, 135, 143, 159, 191, 193,
                                  195, 208, 216, 224, 225, 227, 240, 248, 252, 254};
  // Clockwise from the pixel above, with y growing downwards.
  constexpr KFPixel around[] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}};
  KFWorkImage now = KFTestImageOf(image.Width(), image.Height(), 0),
              next = KFTestImageOf(image.Width(), image.Height(), 0);
  KFWorkImageCopy(now, image);
  // Each iteration has two passes. The second reads the neighbours half a turn further on, so bit
  // 0 means the pixel below instead of above, and the same set of codes wears down the opposite
  // side.
  for (KInt32 pass = 0; pass < 2 * iterations; pass++) {
    KFWorkImageCopy(next, now);
    // All codes are read from the image as it was before the pass, so the order of the pixels
    // doesn't matter. The border is left alone because its pixels lack neighbours.
    for (KInt32 y = 1; y < image.Height() - 1; y++)
      for (KInt32 x = 1; x < image.Width() - 1; x++) {
        KInt32 code = 0;
        for (KInt32 i = 0; i < 8; i++) {
          const KFPixel offset = around[(i + 4 * (pass % 2)) % 8];
          // Ridge above and to the right, for example, gives 1 + 4 = 5 in the first pass.
          code |= (now[y + offset.y][x + offset.x] == kfRidge) << i;
        }
        if (edges.contains(code)) next[y][x] = kfNoRidge;
      }
    std::swap(now, next);
  }
  return now;
}

}  // namespace

TEST(KFSkeletonTest, ThinsAsTheSlowRuleDoes) {
  const KDrawnPrint print = KDrawPrint(KDrawFinger(3), 1);
  KFWorkImage image = KFTestImageOf(print.ridges);
  const KFWorkImage expected = ThinSlowly(image, 6);
  K_OK(KFThinSkeleton(image, 6));
  EXPECT_TRUE(std::equal(image.begin(), image.end(), expected.begin()));
  // Width 3 has just one column inside the border; the others end just before, at and after 64
  // pixels.
  for (const KInt32 width : {3, 63, 64, 65}) {  // where a word of pixels ends
    KFWorkImage black = KFTestImageOf(width, 20, kfRidge);
    const KFWorkImage thin = ThinSlowly(black, 6);
    K_OK(KFThinSkeleton(black, 6));
    EXPECT_TRUE(std::equal(black.begin(), black.end(), thin.begin())) << width;
  }
}

// A full turn is 256 steps, so 45 degrees are 32. Only the direction counts, not the length of the
// stroke.
TEST(KFSkeletonTest, DirectionsTurnFromRightToDown) {
  const KFPixel center{100, 100};
  EXPECT_EQ(KFStrokeDirection(center, {180, 100}), 0);
  EXPECT_EQ(KFStrokeDirection(center, {110, 110}), 32);
  EXPECT_EQ(KFStrokeDirection(center, {100, 180}), 64);
  EXPECT_EQ(KFStrokeDirection(center, {90, 100}), 128);
  EXPECT_EQ(KFStrokeDirection(center, {100, 20}), 192);
}

TEST(KFSkeletonTest, CountsTheRidgesBetweenMinutiae) {
  const KRef<KFRecord> record = NewRecord();
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  // Ridges lie 8 rows apart from 20 to 100, so 36, 44 and 52 come between the minutiae at 28 and
  // 60.
  for (KInt32 y = 20; y <= 100; y += 8) KFTestDrawLine(image, {60, y}, {110, y});
  const KFWorkImage before = KFTestImageOf(size, size, 0);
  KFWorkImageCopy(const_cast<KFWorkImage&>(before), image);
  const HKFSubRecord hSubRecord = record->subRecords[0];
  for (const KInt32 y : {20, 28, 60})
    K_OK(hSubRecord->Add({.x = 60, .y = KUInt16(y), .type = KFMinutiaType::End}));
  K_OK(KFComputeRidgeCounts(image, hSubRecord, kfFullSkeletonRules));
  // Gives -1 when j isn't among the neighbours of i, so a missing neighbour can't pass for a
  // count.
  const auto countBetween = [&](KInt32 i, KInt32 j) -> KInt32 {
    for (const KFMinutiaNeighbor& slot : hSubRecord->neighbors[i].slots)
      if (slot.index == j) return slot.ridgeCount;
    return -1;
  };
  EXPECT_EQ(countBetween(0, 1), 1);  // on ridges side by side
  EXPECT_EQ(countBetween(1, 2), 4);  // with three between
  EXPECT_EQ(countBetween(2, 1), 4);
  // Counting must leave the skeleton as it was.
  EXPECT_TRUE(std::equal(image.begin(), image.end(), before.begin()));
}

TEST(KFSkeletonTest, JoinsEndsThatFaceEachOther) {
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  const auto bridge = [&](KFPixel otherEnd, KFPixel otherStart) {
    KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
    KFTestDrawLine(image, {20, 60}, {50, 60});
    KFTestDrawLine(image, otherEnd, otherStart);
    KFBridgeRidgeGaps(image, orientation, kfFullSkeletonRules);
    // Looks in the middle of the gap. A bridge from (50, 60) to (60, 62) passes through row 61
    // there, hence the second row.
    return image[60][55] == kfRidge || image[61][55] == kfRidge;
  };
  EXPECT_TRUE(bridge({60, 60}, {100, 60}));
  EXPECT_TRUE(bridge({60, 62}, {100, 64}));
  // The gap is 20 pixels here and 10 in the cases that are joined.
  EXPECT_FALSE(bridge({70, 60}, {100, 60}));  // too far
  EXPECT_FALSE(bridge({60, 60}, {60, 100}));  // turns away
}

TEST(KFSkeletonTest, FindsMinutiaeWhereLinesEndAndFork) {
  const KRef<KFRecord> record = NewRecord();
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  KFTestDrawLine(image, {0, 30}, {60, 30});  // ends inside
  KFTestDrawLine(image, {0, 70}, {60, 70});  // forks
  KFTestDrawLine(image, {60, 70}, {119, 55});
  KFTestDrawLine(image, {60, 70}, {119, 85});
  KFTestDrawLine(image, {20, 100}, {34, 100});  // too short
  const HKFSubRecord hSubRecord = record->subRecords[0];
  K_OK(KFExtractSubRecordMinutiae(image, {.orientation = orientation}, hSubRecord, kfFullSkeletonRules));
  // Lines that run to the image's border give no minutiae there, so only the end and the fork
  // remain. The test stops here otherwise, as the next line needs both.
  ASSERT_EQ(hSubRecord->minutiae.count, 2);
  const KFMinutia &end = hSubRecord->minutiae[0], &fork = hSubRecord->minutiae[1];
  EXPECT_EQ(end.type, KFMinutiaType::End);
  EXPECT_NEAR(end.x, 60, 1);
  EXPECT_EQ(end.angle, 128);  // the ridge lies to the left
  EXPECT_EQ(fork.type, KFMinutiaType::Bifurcation);
  EXPECT_NEAR(fork.x, 60, 4);
  // The branches rise and fall equally, so their middle points right, at 0. The distance is
  // circular because 255 is only one step from 0.
  EXPECT_LE(KFCircularDistance(fork.angle, 0), 3);  // between the branches
}

TEST(KFSkeletonTest, TakesAwayLoopsAndBridges) {
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  for (const KInt32 y : {40, 48}) KFTestDrawLine(image, {0, y}, {119, y});
  // It fills just the rows between the two ridges, so taking it away must leave both at full
  // length.
  KFTestDrawLine(image, {60, 41}, {60, 47});  // two ridges that touch
  KFCleanSkeleton(image, orientation, kfFullSkeletonRules);
  EXPECT_EQ(image[44][60], kfNoRidge);
  EXPECT_EQ(std::count(image[40], image[40] + size, kfRidge), size);
  EXPECT_EQ(std::count(image[48], image[48] + size, kfRidge), size);

  KFTestDrawLine(image, {0, 70}, {50, 70});  // a pore
  KFTestDrawLine(image, {50, 70}, {55, 67});
  KFTestDrawLine(image, {55, 67}, {60, 70});
  KFTestDrawLine(image, {50, 70}, {55, 73});
  KFTestDrawLine(image, {55, 73}, {60, 70});
  KFTestDrawLine(image, {60, 70}, {119, 70});
  KFCleanSkeleton(image, orientation, kfFullSkeletonRules);
  // The two ways round the pore pass through rows 67 and 73. Exactly one must go: with both the
  // loop would remain, with neither the ridge would be cut.
  EXPECT_NE(image[67][55] == kfRidge, image[73][55] == kfRidge);  // one way is left
}
