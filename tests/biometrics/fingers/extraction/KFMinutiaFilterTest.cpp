/*
 * Compares the minutia filter with a plain quadratic version of its rule on scattered minutiae,
 * for both full and half skeletons. A second test places two minutiae on either side of the limit
 * at which background nearby removes them. The random generator has a fixed seed, so runs repeat
 * exactly.
 */
#include "biometrics/fingers/extraction/KFMinutiaFilter.h"

#include <algorithm>
#include <random>
#include <vector>

#include "biometrics/model/KFRecord.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

constexpr KInt32 width = 200, height = 150;

std::vector<KFMinutia> Scatter(KInt32 count) {  // more closely towards the right
  std::mt19937 random(11);
  std::vector<KFMinutia> minutiae;
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 x = KInt32(random() % width), other = KInt32(random() % width);
    // Taking the larger of two draws crowds the right side, so the crowd rule has work to do. The
    // angles fall into two groups half a turn apart, which gives many opposed pairs.
    minutiae.push_back({.x = KUInt16(std::max(x, other)),
                        .y = KUInt16(random() % height),
                        .type = random() % 2 ? KFMinutiaType::End : KFMinutiaType::Bifurcation,
                        .angle = KUInt8(random() % 2 * 128 + random() % 16)});
  }
  std::sort(minutiae.begin(), minutiae.end(),
            [](const KFMinutia& a, const KFMinutia& b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
  return minutiae;
}

// The rule held against every other minutia, without any thought of speed.
std::vector<KFMinutia> FilterSlowly(const std::vector<KFMinutia>& minutiae, const KFSkeletonRules& rules) {
  // Crowding is judged first, against the whole list, and those marked take no part in the pairing
  // below.
  std::vector<bool> areMarked;
  for (const KFMinutia& m : minutiae)
    areMarked.push_back(std::ranges::count_if(minutiae, [&](const KFMinutia& other) {
                          const KInt32 dx = m.x - other.x, dy = m.y - other.y;
                          return &m != &other && dx * dx + dy * dy < rules.crowdRadius * rules.crowdRadius;
                        }) > rules.crowdLimit);
  for (KSizeType i = 0; i < minutiae.size(); i++)
    for (KSizeType k = i + 1; k < minutiae.size(); k++) {
      const KFMinutia &a = minutiae[i], &b = minutiae[k];
      const KInt32 dx = std::abs(a.x - b.x), dy = std::abs(a.y - b.y), squared = dx * dx + dy * dy;
      const bool areForks = a.type == KFMinutiaType::Bifurcation && b.type == KFMinutiaType::Bifurcation;
      // Angles wrap at 256, and opposed means at most 20 steps from half a turn. For 130 and 5 the
      // difference is 125, 3 steps off, so they are opposed.
      const bool areOpposed = std::abs(KUInt8(a.angle - b.angle) - 128) < 21;
      const bool areFlaw = rules.isHalf ? dx < 3 && dy < 3 : areOpposed && squared < (areForks ? 36 : 9);
      // Marking takes two at a time in list order: once a pair is marked, a third minutia close to
      // it finds no partner there and may stay. Another order could therefore keep other minutiae.
      if (!areMarked[i] && !areMarked[k] && areFlaw) areMarked[i] = areMarked[k] = true;
    }
  std::vector<KFMinutia> kept;
  for (KSizeType i = 0; i < minutiae.size(); i++) {
    const KFMinutia& m = minutiae[i];
    if (!areMarked[i] && m.x >= rules.margin && m.y >= rules.margin && m.x < width - rules.margin &&
        m.y < height - rules.margin)
      kept.push_back(m);
  }
  return kept;
}

}  // namespace

TEST(KFMinutiaFilterTest, KeepsWhatTheSlowRuleKeeps) {
  const KFWorkImage orientation = KFTestImageOf(width, height, 0);
  for (const KFSkeletonRules& rules : {kfFullSkeletonRules, kfHalfSkeletonRules})
    for (const KInt32 count : {0, 1, 150, 400}) {
      const std::vector<KFMinutia> minutiae = Scatter(count);
      KRef<KFRecord> record;
      K_OK(KFRecordCreateEx(false, width, height, 500, 500, 0, record.Out()));
      KFSubRecord& subRecord = *record->subRecords[0];
      for (const KFMinutia& m : minutiae) K_OK(subRecord.Add(m));
      // The count limit is lifted so that only the rules decide what is kept.
      K_OK(KFFilterMinutiae(orientation, {.maxMinutiaCount = K_INT_MAX}, rules, subRecord));
      const std::vector<KFMinutia> expected = FilterSlowly(minutiae, rules);
      ASSERT_EQ(KSizeType(subRecord.minutiae.count), expected.size());
      // Lists of 0 and 1 must stay whole, while 150 and 400 must lose something, or the comparison
      // would prove little.
      EXPECT_EQ(count < 2, expected.size() == minutiae.size());
      for (KSizeType i = 0; i < expected.size(); i++) {
        EXPECT_EQ(subRecord.minutiae[KInt32(i)].x, expected[i].x);
        EXPECT_EQ(subRecord.minutiae[KInt32(i)].y, expected[i].y);
      }
    }
}

TEST(KFMinutiaFilterTest, TakesNoneBesideTheBackground) {
  KFWorkImage orientation = KFTestImageOf(width, height, 0);
  orientation[50][110] = kfBackground;
  KRef<KFRecord> record;
  K_OK(KFRecordCreateEx(false, width, height, 500, 500, 0, record.Out()));
  KFSubRecord& subRecord = *record->subRecords[0];
  // The minutiae are at (99, 40) and (100, 41), with the background pixel at (110, 50). Offsets of
  // 11 and 10 pixels are still far enough, 10 and 9 are not.
  for (const KUInt16 x : {99, 100}) K_OK(subRecord.Add({.x = x, .y = KUInt16(x - 59)}));
  K_OK(KFFilterMinutiae(orientation, {}, kfFullSkeletonRules, subRecord));
  ASSERT_EQ(subRecord.minutiae.count, 1);
  EXPECT_EQ(subRecord.minutiae[0].x, 99);
}
