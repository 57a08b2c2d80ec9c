/*
 * Checks the list of fingers expected for a position and an impression type. Each case gives the
 * positions in their order, the impression type and status of every entry, and how many of them
 * aren't missing. The second test passes arguments that don't fit and expects an error without a
 * list.
 */
#include "tests/biometrics/fingers/segmentation/KFTestExpected.h"

namespace {

using Position = KFPosition;
using Impression = KFImpressionType;
// Statuses as numbers, to compare them with the lists: a finger reported as missing, and one that
// is still to be found.
constexpr KInt32 missing = 21, notFound = 22;

}  // namespace

TEST(KFExpectedFingersTest, AreListedAsTheyLie) {
  struct Case {
    Impression impression;
    Position position;
    std::vector<Position> missing;
    std::vector<KInt32> positions, impressions, statuses;
    KInt32 actualCount;
  };
  // Right hands are listed from the thumb on, left hands from the little finger to the thumb, and
  // a palm comes last. A palm entry has an impression type of its own, such as 14 beside 6 for its
  // fingers, and counts as one of the objects. In the third case the ring finger is named twice
  // but taken off once, and the right thumb is ignored as it isn't part of the position: 4 - 1 =
  // 3.
  const Case cases[] = {
      {Impression::LiveScanPlain, Position::Unknown, {}, {0}, {0}, {notFound}, 1},
      {Impression::Swipe, Position::PlainRightThumb, {Position::RightThumb}, {1}, {8}, {missing}, 0},
      {Impression::LiveScanPlain,
       Position::PlainLeftFourFingers,
       {Position::LeftRing, Position::RightThumb, Position::LeftRing},
       {10, 9, 8, 7},
       {0, 0, 0, 0},
       {notFound, missing, notFound, notFound},
       3},
      {Impression::LatentPalmPhoto,
       Position::RightFullPalm,
       {},
       {1, 2, 3, 4, 5, 29},
       {6, 6, 6, 6, 6, 14},
       {notFound, notFound, notFound, notFound, notFound, notFound},
       6},
      {Impression::RolledContactlessMoving,
       Position::LeftFullPalm,
       {Position::LeftThumb},
       {10, 9, 8, 7, 6, 30},
       {0, 0, 0, 0, 0, 41},
       {notFound, notFound, notFound, notFound, missing, notFound},
       5},
      {Impression::LiveScanPalm,
       Position::LeftUpperPalm,
       {},
       {10, 9, 8, 7, 30},
       {0, 0, 0, 0, 10},
       {notFound, notFound, notFound, notFound, notFound},
       5},
  };
  for (const Case& c : cases) {
    // A new list for each case, so no entries remain from the one before.
    KFTestExpected expected;
    KInt32 actualCount;
    K_OK(KFAttributesCreateForPosition(c.impression, c.position, c.missing.data(), KInt32(c.missing.size()),
                                       &expected.arhObjects, &expected.count, &actualCount));
    EXPECT_EQ(expected.List(&KFAttributes::position), c.positions);
    EXPECT_EQ(expected.List(&KFAttributes::impressionType), c.impressions);
    EXPECT_EQ(expected.Statuses(), c.statuses);
    EXPECT_EQ(expected.arhObjects[0]->imageIndex, 0);
    EXPECT_EQ(actualCount, c.actualCount);
  }
}

TEST(KFExpectedFingersTest, RefusesWhatCantBe) {
  // Shared by all the calls, so the check at the end covers each of them.
  KFTestExpected expected;
  KInt32 actualCount;
  const auto create = [&](Impression impression, Position position, const Position* arMissing, KInt32 count) {
    return KFAttributesCreateForPosition(impression, position, arMissing, count, &expected.arhObjects,
                                         &expected.count, &actualCount);
  };
  const Position unknown = Position::Unknown;
  K_FAILS("-16 impressionType is an invalid enum value (impressionType)",
          create(Impression(16), Position::Unknown, nullptr, 0));
  K_FAILS("-10 The specified position is not compatible with the specified impressionType",
          create(Impression::LiveScanRolled, Position::PlainThumbs, nullptr, 0));
  // The array is null here too, but the error names the count, which is therefore checked first.
  K_FAILS("-12 missingPositionCount is less than zero (missingPositionCount)",
          create(Impression::LiveScanPlain, Position::PlainThumbs, nullptr, -1));
  K_FAILS("-11 arMissingPositions is NULL (arMissingPositions)",
          create(Impression::LiveScanPlain, Position::PlainThumbs, nullptr, 1));
  // A position that isn't a finger can't be missing, unlike a real finger outside the group, which
  // is ignored.
  K_FAILS("-10 One of arMissingPositions items is invalid",
          create(Impression::LiveScanPlain, Position::PlainThumbs, &unknown, 1));
  // None of the failed calls has left a list behind.
  EXPECT_EQ(expected.arhObjects, nullptr);
}
