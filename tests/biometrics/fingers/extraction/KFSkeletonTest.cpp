/*
 * Checks the life of a skeleton: loading a ridge image, thinning it, finding nodes, repairing
 * lines, and taking minutiae and ridge counts from it. Thinning and node search are compared with
 * slow versions that look at single pixels. The other tests draw a few lines whose outcome can be
 * told by eye. Skeletons are stored back into images for comparison.
 */
#include "biometrics/fingers/extraction/KFSkeleton.h"

#include <set>

#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFRidgeCounts.h"
#include "biometrics/fingers/extraction/KFSkeletonRepair.h"
#include "biometrics/model/KFRecord.h"
#include "biometrics/model/KFVector.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

constexpr KInt32 size = 120;
// The neighbors clockwise from the one above, as y grows downward. Bit numbers in the thinning and
// the count of lines both rely on this order.
constexpr KFPixel around[] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}};

KRef<KFRecord> NewRecord() {
  KRef<KFRecord> record;
  EXPECT_EQ(KFRecordCreateEx(false, 500, 500, 500, 500, 0, record.Out()), 0);
  // Ridge counts are read from the neighbor slots of the minutiae, so the record is set up for
  // them here.
  EXPECT_EQ(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors), 0);
  return record;
}

KFSkeleton SkeletonOf(const KFWorkImage& image, bool showsValleys = false) {
  KFSkeleton skeleton;
  EXPECT_EQ(skeleton.Load(image, showsValleys), 0);
  return skeleton;
}

testing::AssertionResult IsLike(const KFSkeleton& skeleton, const KFWorkImage& expected) {
  // The image must have the skeleton's size; it starts out as zeros and is filled by Store.
  KFWorkImage image = KFTestImageOf(expected.Width(), expected.Height(), 0);
  skeleton.Store(image);
  return KFTestEquals(image, [&](KInt32 x, KInt32 y) { return expected[y][x]; });
}

// The rule pixel by pixel, without any thought of speed.
KFWorkImage ThinSlowly(const KFWorkImage& image, KInt32 iterations) {
  const std::set<KInt32> edges = {7,   14,  15,  28,  30,  31,  56,  60,  62,  63,  67,  88,
                                  97,  99,  112, 120, 124, 126, 131, 135, 143, 159, 191, 193,
                                  195, 208, 216, 224, 225, 227, 240, 248, 252, 254};
  KFWorkImage now = KFTestImageOf(image.Width(), image.Height(), 0),
              next = KFTestImageOf(image.Width(), image.Height(), 0);
  KFWorkImageCopy(now, image);
  // One iteration is two passes, which take pixels from opposite sides so that lines thin evenly.
  for (KInt32 pass = 0; pass < 2 * iterations; pass++) {
    // Pixels are judged by the state before the pass. Changing them in now would let one removal
    // affect the next and could eat through a line.
    KFWorkImageCopy(next, now);
    for (KInt32 y = 1; y < image.Height() - 1; y++)
      for (KInt32 x = 1; x < image.Width() - 1; x++) {
        KInt32 code = 0;
        for (KInt32 i = 0; i < 8; i++) {
          // In odd passes the ring starts below instead of above. Ridges above, at the upper right
          // and to the right give 1 + 2 + 4 = 7 in an even pass; in an odd one 7 stands for below,
          // lower left and left.
          const KFPixel offset = around[(i + 4 * (pass % 2)) % 8];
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
  const auto thins = [](const KFWorkImage& ridges, const KFWorkImage& source, bool showsValleys) {
    KFSkeleton skeleton = SkeletonOf(source, showsValleys);
    skeleton.Thin(6);
    return IsLike(skeleton, ThinSlowly(ridges, 6));
  };
  const KFWorkImage image = KFTestImageOf(print.ridges);
  // Inverting the image by hand must lead to the same skeleton as loading the original with
  // showsValleys.
  const KFWorkImage valleys =
      KFTestImage(image.Width(), image.Height(), [&](KInt32 x, KInt32 y) { return 255 - image[y][x]; });
  EXPECT_TRUE(thins(image, image, false));
  EXPECT_TRUE(thins(valleys, image, true));
  for (const KInt32 width : {3, 63, 64, 65}) {  // where a word of pixels ends
    const KFWorkImage black = KFTestImageOf(width, 20, kfRidge);
    EXPECT_TRUE(thins(black, black, false)) << width;
  }
}

TEST(KFSkeletonTest, FindsTheNodesThatTheirSurroundingsTell) {
  const KFSkeleton skeleton = SkeletonOf(KFTestNoise(150, 30));
  const KFBox box{5, 3, 139, 25};
  std::vector<KFPixel> found, expected;
  skeleton.ForEachNode(box, [&](KFPixel p) { found.push_back(p); });
  for (KInt32 y = box.top; y <= box.bottom; y++)
    for (KInt32 x = box.left; x <= box.right; x++) {
      KInt32 lineCount = 0;
      for (KInt32 i = 0; i < 8; i++) {
        const KFPixel a = around[i], b = around[(i + 1) % 8];
        // Counts the changes from no ridge to ridge on the way around, which is the number of
        // lines leaving the pixel: 1 at an end, 2 along a line, 3 at a fork. Nodes are the ridge
        // pixels where it is not 2.
        lineCount += !skeleton.IsRidge({x + a.x, y + a.y}) && skeleton.IsRidge({x + b.x, y + b.y});
      }
      EXPECT_EQ(skeleton.Around({x, y}).lineCount, lineCount);
      if (skeleton.IsRidge({x, y}) && lineCount != 2) expected.push_back({x, y});
    }
  // The order counts too: nodes come row by row from the top, and the edges of the box belong to
  // it.
  EXPECT_EQ(found, expected);
}

TEST(KFSkeletonTest, DirectionsTurnFromRightToDown) {
  const KFPixel center{100, 100};
  // A full turn has 256 steps. An offset of (10, 10) is 45 degrees, so 32, and the distance
  // between the points plays no part.
  EXPECT_EQ(KFStrokeDirection(center, {180, 100}), 0);
  EXPECT_EQ(KFStrokeDirection(center, {110, 110}), 32);
  EXPECT_EQ(KFStrokeDirection(center, {100, 180}), 64);
  EXPECT_EQ(KFStrokeDirection(center, {90, 100}), 128);
  EXPECT_EQ(KFStrokeDirection(center, {100, 20}), 192);
}

TEST(KFSkeletonTest, CountsTheRidgesBetweenMinutiae) {
  const KRef<KFRecord> record = NewRecord();
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  // Eleven ridges, 8 pixels apart. Between the minutiae at 28 and 60 lie those at 36, 44 and 52,
  // and the count is one more than the ridges between.
  for (KInt32 y = 20; y <= 100; y += 8) KFTestDrawLine(image, {60, y}, {110, y});
  KFSkeleton skeleton = SkeletonOf(image);
  const HKFSubRecord hSubRecord = record->subRecords[0];
  for (const KInt32 y : {20, 28, 60})
    K_OK(hSubRecord->Add({.x = 60, .y = KUInt16(y), .type = KFMinutiaType::End}));
  K_OK(KFComputeRidgeCounts(skeleton, hSubRecord, kfFullSkeletonRules));
  const auto countBetween = [&](KInt32 i, KInt32 j) -> KInt32 {
    for (const KFMinutiaNeighbor& slot : hSubRecord->neighbors[i].slots)
      if (slot.index == j) return slot.ridgeCount;
    // Tells a pair without a slot from one with a count, as counts are not negative.
    return -1;
  };
  EXPECT_EQ(countBetween(0, 1), 1);  // on ridges side by side
  EXPECT_EQ(countBetween(1, 2), 4);  // with three between
  EXPECT_EQ(countBetween(2, 1), 4);
  hSubRecord->minutiae[2].y = size + 300;  // where the skeleton has ended
  K_OK(KFComputeRidgeCounts(skeleton, hSubRecord, kfFullSkeletonRules));
  EXPECT_EQ(countBetween(0, 1), 1);
  // With one minutia outside the skeleton, 255 stands for a count that cannot be taken; pairs
  // inside keep theirs.
  EXPECT_EQ(countBetween(1, 2), 255);
  EXPECT_EQ(countBetween(2, 1), 255);
  EXPECT_TRUE(IsLike(skeleton, image));  // as it was
}

TEST(KFSkeletonTest, JoinsEndsThatFaceEachOther) {
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  const auto bridge = [&](KFPixel otherEnd, KFPixel otherStart) {
    KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
    KFTestDrawLine(image, {20, 60}, {50, 60});
    KFTestDrawLine(image, otherEnd, otherStart);
    KFSkeleton skeleton = SkeletonOf(image);
    KFBridgeRidgeGaps(skeleton, orientation, kfFullSkeletonRules);
    // The first ridge ends at (50, 60). Column 55 is the middle of a gap to 60, where a bridge
    // runs in row 60, or in row 61 if the other ridge starts at row 62.
    return skeleton.IsRidge({55, 60}) || skeleton.IsRidge({55, 61});
  };
  EXPECT_TRUE(bridge({60, 60}, {100, 60}));
  EXPECT_TRUE(bridge({60, 62}, {100, 64}));
  // The gap is 20 pixels here, against 10 in the cases that are joined.
  EXPECT_FALSE(bridge({70, 60}, {100, 60}));  // too far
  EXPECT_FALSE(bridge({60, 60}, {60, 100}));  // turns away
}

TEST(KFSkeletonTest, FindsMinutiaeWhereLinesEndAndFork) {
  const KRef<KFRecord> record = NewRecord();
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  // Lines that run to column 0 or 119 end at the border, and those ends must not become minutiae.
  KFTestDrawLine(image, {0, 30}, {60, 30});  // ends inside
  KFTestDrawLine(image, {0, 70}, {60, 70});  // forks
  KFTestDrawLine(image, {60, 70}, {119, 55});
  KFTestDrawLine(image, {60, 70}, {119, 85});
  KFTestDrawLine(image, {20, 100}, {34, 100});  // too short
  const HKFSubRecord hSubRecord = record->subRecords[0];
  KFSkeleton skeleton;
  K_OK(KFExtractSubRecordMinutiae(image, {orientation, orientation, orientation}, kfFullSkeletonRules,
                                  skeleton, hSubRecord));
  ASSERT_EQ(hSubRecord->minutiae.count, 2);
  const KFMinutia &end = hSubRecord->minutiae[0], &fork = hSubRecord->minutiae[1];
  EXPECT_EQ(end.type, KFMinutiaType::End);
  EXPECT_NEAR(end.x, 60, 1);
  EXPECT_EQ(end.angle, 128);  // the ridge lies to the left
  EXPECT_EQ(fork.type, KFMinutiaType::Bifurcation);
  // The branches part at a narrow angle, so thinning and cleaning may shift the fork along the
  // ridge by a few pixels.
  EXPECT_NEAR(fork.x, 60, 4);
  // Angles wrap at 256, so 254 is just 2 away from 0. The branches slope by 15 rows up and down,
  // which puts their middle at 0.
  EXPECT_LE(KFCircularDistance(fork.angle, 0), 3);  // between the branches
}

TEST(KFSkeletonTest, TakesAwayLoopsAndBridges) {
  const KFWorkImage orientation = KFTestImageOf(size, size, 0);
  KFWorkImage ridges = KFTestImageOf(size, size, kfNoRidge);
  for (const KInt32 y : {40, 48}) KFTestDrawLine(ridges, {0, y}, {119, y});
  const auto clean = [&](const KFWorkImage& image) {
    KFSkeleton skeleton = SkeletonOf(image);
    KFCleanSkeleton(skeleton, orientation, kfFullSkeletonRules);
    return skeleton;
  };
  for (const KInt32 shift : {6, 0}) {  // ridges that touch aslant, or upright
    KFWorkImage touching = KFTestCopy(ridges);
    KFTestDrawLine(touching, {60, 40}, {60 + shift, 48});
    // The slanting link must vanish and leave the two ridges untouched, whereas the upright one
    // has to stay.
    EXPECT_TRUE(IsLike(clean(touching), shift ? ridges : touching)) << shift;
  }

  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  KFTestDrawLine(image, {0, 70}, {50, 70});  // a pore
  KFTestDrawLine(image, {50, 70}, {55, 67});
  KFTestDrawLine(image, {55, 67}, {60, 70});
  KFTestDrawLine(image, {50, 70}, {55, 73});
  KFTestDrawLine(image, {55, 73}, {60, 70});
  KFTestDrawLine(image, {60, 70}, {119, 70});
  const KFSkeleton skeleton = clean(image);
  // Exactly one arm of the loop may remain: with both the pore would still be there, with none the
  // ridge would be broken.
  EXPECT_NE(skeleton.IsRidge({55, 67}), skeleton.IsRidge({55, 73}));  // one way is left
}

TEST(KFSkeletonTest, LeavesAloneWhatForksAtTheBorder) {
  KFWorkImage image = KFTestImageOf(size, size, kfNoRidge);
  KFTestDrawLine(image, {25, 30}, {25, 90});
  KFTestDrawLine(image, {1, 60}, {25, 60});
  // These two pixels touch the line's end at (1, 60) diagonally and make a fork whose branches are
  // one pixel long. Cleaning must not take them for spurs.
  image[59][0] = image[61][0] = kfRidge;
  KFSkeleton skeleton = SkeletonOf(image);
  KFCleanSkeleton(skeleton, KFTestImageOf(size, size, 0), kfFullSkeletonRules);
  EXPECT_TRUE(IsLike(skeleton, image));
}
