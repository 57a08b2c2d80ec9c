#include "biometrics/fingers/matching/KFMinutiaMatching.h"

#include <cmath>
#include <memory>
#include <random>

#include "biometrics/model/KFRecord.h"
#include "tests/KTest.h"

namespace {

using Minutiae = std::vector<KFMinutia>;

constexpr KInt32 center = 250;

Minutiae RandomMinutiae(KUInt32 seed, KInt32 count) {
  std::mt19937 random(seed);
  const auto below = [&](KUInt32 limit) { return random() % limit; };
  Minutiae minutiae;
  while (KInt32(minutiae.size()) < count)
    minutiae.push_back({.x = KUInt16(100 + below(300)),
                        .y = KUInt16(100 + below(300)),
                        .type = KFMinutiaType(1 + below(2)),
                        .angle = KUInt8(below(256))});
  return minutiae;
}

Minutiae Moved(const Minutiae& minutiae, KInt32 turn, KInt32 dx, KInt32 dy) {
  const double angle = turn * M_PI / 128;
  Minutiae moved = minutiae;
  for (KFMinutia& m : moved) {
    const double x = m.x - center, y = m.y - center;
    m.x = KUInt16(std::lround(x * std::cos(angle) - y * std::sin(angle)) + center + dx);
    m.y = KUInt16(std::lround(x * std::sin(angle) + y * std::cos(angle)) + center + dy);
    m.angle = KUInt8(m.angle + turn);
  }
  return moved;
}

std::unique_ptr<KFMatchingSet> SetOf(const Minutiae& minutiae, KUInt8 quality = 255) {
  KRef<KFRecord> record;
  EXPECT_EQ(KFRecordCreateEx(false, 500, 500, 500, 500, KFR_PACKED_NEIGHBORS, record.Out()), 0);
  EXPECT_EQ(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighborsWithIndexes), 0);
  for (const KFMinutia& m : minutiae) EXPECT_EQ(record->subRecords[0]->Add(m), 0);
  EXPECT_EQ(KFSubRecordResetMinutiaNeighbors(record->subRecords[0], true), 0);
  record->subRecords[0]->quality = quality;
  auto set = std::make_unique<KFMatchingSet>();
  set->Load(*record->subRecords[0], true);
  return set;
}

KfmPartDetails Match(const Minutiae& probe, const Minutiae& gallery, const KFMatchingRules& rules = {}) {
  const auto matching = std::make_unique<KFMinutiaMatching>();
  KfmPartDetails details;
  matching->Match(*SetOf(probe), *SetOf(gallery), rules, &details);
  return details;
}

}  // namespace

TEST(KFMinutiaMatchingTest, FindsHowTheSameMinutiaeLie) {
  const Minutiae minutiae = RandomMinutiae(1, 40);
  const KfmPartDetails same = Match(minutiae, minutiae);
  EXPECT_GE(same.pairCount, 36);
  EXPECT_EQ(same.rotation, 0);
  EXPECT_EQ(same.translationX, 0);
  for (KInt32 i = 0; i < same.pairCount; i++) EXPECT_EQ(same.pairs[i].probeIndex, same.pairs[i].galleryIndex);
  const KfmPartDetails moved = Match(Moved(minutiae, 20, 15, -10), minutiae);
  EXPECT_LE(std::abs(KInt8(moved.rotation) - 20), 1);
  EXPECT_GT(moved.score, 48);
}

TEST(KFMinutiaMatchingTest, TellsFingersApart) {
  for (KUInt32 seed = 1; seed <= 20; seed++) {
    const Minutiae minutiae = RandomMinutiae(seed, 40);
    Minutiae part = Moved(minutiae, KInt32(seed * 5) - 50, KInt32(seed), -KInt32(seed));
    part.erase(part.begin(), part.begin() + 13);
    EXPECT_GT(Match(part, minutiae).score, 48) << seed;
    EXPECT_LT(Match(RandomMinutiae(seed + 100, 40), minutiae).score, 24) << seed;
  }
}

TEST(KFMinutiaMatchingTest, MadeUpQualitiesDoNotHelp) {
  const auto matching = std::make_unique<KFMinutiaMatching>();
  const auto madeUp = SetOf(RandomMinutiae(1, 150), 1);
  for (KUInt32 seed = 2; seed <= 50; seed++) {
    KfmPartDetails details;
    matching->Match(*madeUp, *SetOf(RandomMinutiae(seed, 40), 200), {}, &details);
    EXPECT_LT(details.score, 24) << seed;
  }
}

TEST(KFMinutiaMatchingTest, KeepsToItsRules) {
  const Minutiae minutiae = RandomMinutiae(1, 40), turned = Moved(minutiae, 40, 0, 0);
  constexpr KInt32 chance = 24;  // what minutiae of different fingers may reach
  EXPECT_LT(Match(turned, minutiae, {.maximalRotation = 20}).score, chance);
  EXPECT_GT(Match(turned, minutiae, {.maximalRotation = 42}).score, 48);
  Minutiae exchanged = minutiae;
  for (KFMinutia& m : exchanged)
    m.type = m.type == KFMinutiaType::End ? KFMinutiaType::Bifurcation : KFMinutiaType::End;
  EXPECT_GT(Match(exchanged, minutiae).score, 48);
  EXPECT_LT(Match(exchanged, minutiae, {.separatesTypes = true}).score, chance);
  EXPECT_EQ(Match({}, minutiae).score, 0);
}

TEST(KFMinutiaMatchingTest, TellsWhatTheExchangedSidesGive) {
  const auto matching = std::make_unique<KFMinutiaMatching>();
  const auto compare = [&](const Minutiae& probeMinutiae, const Minutiae& galleryMinutiae) {
    const auto probe = SetOf(probeMinutiae), gallery = SetOf(galleryMinutiae);
    const KFMatchingRules rules{.separatesTypes = true};
    KfmPartDetails details, exchanged, expected;
    matching->Match(*probe, *gallery, rules, &details);
    matching->MatchExchanged(rules, details, &exchanged);
    matching->Match(*gallery, *probe, rules, &expected);
    EXPECT_EQ(exchanged.score, expected.score);
    EXPECT_EQ(exchanged.combinationCount, expected.combinationCount);
    EXPECT_EQ(exchanged.rotation, expected.rotation);
    EXPECT_EQ(exchanged.translationX, expected.translationX);
    EXPECT_EQ(exchanged.centerY, expected.centerY);
    ASSERT_EQ(exchanged.pairCount, expected.pairCount);
    for (KInt32 i = 0; i < expected.pairCount; i++)
      EXPECT_EQ(exchanged.pairs[i].galleryIndex, expected.pairs[i].galleryIndex);
  };
  for (KUInt32 seed = 1; seed <= 20; seed++) {
    SCOPED_TRACE(seed);
    const Minutiae minutiae = RandomMinutiae(seed, KInt32(seed) * 2);
    compare(Moved(minutiae, 5, 5, 3), minutiae);
    compare(RandomMinutiae(seed + 1, 40), minutiae);
  }

  // Two halves, of which one turned to the left and one to the right: either may give the rotation.
  Minutiae ends = RandomMinutiae(1, 20), forks = ends;
  for (KFMinutia& m : ends) m.type = KFMinutiaType::End;
  for (KFMinutia& m : forks) m.type = KFMinutiaType::Bifurcation;
  const auto both = [&](KInt32 turn) {
    Minutiae minutiae = Moved(ends, turn, 0, 0);
    for (const KFMinutia& m : Moved(forks, -turn, 1000, 0)) minutiae.push_back(m);
    return minutiae;
  };
  compare(both(64), both(0));
}
