#include "biometrics/fingers/identification/KfmCandidates.h"

#include "biometrics/fingers/identification/KfmCouples.h"
#include "biometrics/model/KFVector.h"
#include "tests/biometrics/fingers/identification/KfmTestRecords.h"

namespace {

struct Found {
  KfmCandidates probe[kfmMaxMinutiaCount] = {}, gallery[kfmMaxMinutiaCount] = {};

  Found(KfmFindCandidatesProc find, const KfmTurboSubRecord& p, const KfmGallerySubRecord& g,
        const KfmSearchRules& rules) {
    find(p, g, rules, probe, gallery);
  }
  std::vector<KInt32> All() const {
    std::vector<KInt32> all;
    for (const auto& side : {std::span(probe), std::span(gallery)})
      for (const KfmCandidates& c : side) all.insert(all.end(), {c.first, c.second});
    return all;
  }
};

constexpr KfmSearchRules standard{16, 16, 17, 30, 40};

}  // namespace

TEST(KfmCandidatesTest, EveryVariantFindsTheSame) {
  std::vector<KfmSearchRules> cases(10, standard);
  cases[1].usesCurvatures = false;
  cases[2].usesRidgeCounts = false;
  cases[3].rotation = 0;
  cases[4].rotation = 200;
  cases[5].maximalRotation = 20;
  cases[6].gScale = 130;
  cases[7] = {60, 60, 25, 64, 64};
  cases[8] = {0, 0, 1, 1, 1};
  cases[9].minimum = 0x7FFF;  // which no pair exceeds
  const auto gallery = std::make_unique<KfmGallerySubRecord>();
  for (const KInt32 count : {1, 16, 33, 255}) {
    const KRef<KFRecord> record = KfmTestRecord(1, count);
    std::unique_ptr<KfmTurboData> probe;
    KfmTurboRecord other;
    K_OK(KfmTurboDataPrepare({}, record, {}, &probe));
    K_OK(KfmTurboRecordFromRecord({}, KfmTestImpression(*record, 10, 5, 5), {}, &other));
    gallery->Load(other.Minutiae(0), 255);
    for (const KfmSearchRules& rules : cases) {
      const auto plain = Found(KfmFindCandidates, probe->subRecords[0], *gallery, rules).All();
      ASSERT_TRUE(KfmCanUseVectors(rules));
      for (const KfmFindCandidatesProc variant : KfmFindCandidatesVariants())
        EXPECT_EQ(Found(variant, probe->subRecords[0], *gallery, rules).All(), plain)
            << count << " minutiae, case " << &rules - cases.data();
    }
  }
  EXPECT_FALSE(KfmCanUseVectors({130, 130, 17, 30, 40}));  // sums would not fit
  EXPECT_FALSE(KfmCanUseVectors({16, 16, 0x8000, 30, 40}));
}

TEST(KfmCandidatesTest, AWindowOfAnglesWrapsAround) {
  std::unique_ptr<KfmTurboData> probe;
  K_OK(KfmTurboDataPrepare({}, KfmTestRecord(1, 200), {}, &probe));
  const KfmTurboSubRecord& sub = probe->subRecords[0];
  for (const KInt32 rotation : {0, 30, 250})
    for (KInt32 angle = 0; angle < 256; angle++) {
      KfmSearchRules rules = standard;
      rules.rotation = rotation;
      std::vector<bool> isInside(200);
      for (const auto [begin, end] : KfmAngleWindow(sub, KUInt8(angle), rules).ranges)
        for (KInt32 i = begin; i < end; i++) isInside[KSizeType(i)] = true;
      for (KInt32 i = 0; i < sub.count; i++)
        EXPECT_EQ(isInside[KSizeType(i)],
                  KFCircularDistance(sub.points[i].angle, KUInt8(angle + rotation)) <= 36);
    }
}

// Two pairs may share a minutia when records have little else. The other side is then looked at from the pair
// that comes later.
TEST(KfmCouplesTest, MinutiaeInOnePlaceHaveADirectionToo) {
  const KfmPoint probe[] = {{50, 50, 0, 0}}, gallery[] = {{10, 15, 0, 0}, {10, 10, 0, 0}};
  const KfmMatchedPair pairs[] = {{0, 0}, {0, 1}};
  constexpr KfmGeometryRules rules{16, 16};
  KfmCouples couples;
  K_OK(couples.Load(pairs, probe, gallery));
  EXPECT_TRUE(couples.Find(pairs[0], 1, rules).empty());
  const auto found = couples.Find(pairs[1], 0, rules);
  EXPECT_TRUE(std::ranges::any_of(found, [](const KfmCouple& couple) { return couple.other == 0; }));
}
