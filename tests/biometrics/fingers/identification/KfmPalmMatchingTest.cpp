#include "biometrics/fingers/identification/KfmPalmMatching.h"

#include "biometrics/model/KFRecordQuality.h"
#include "tests/biometrics/fingers/identification/KfmTestPalms.h"

namespace {

KInt32 Match(const KRef<KFRecord>& probe, const KRef<KFRecord>& gallery,
             const KFPalmMatchingParams& params = {}, HKFMatchingDetails hDetails = nullptr) {
  KfmPalmRecord probeRecord, galleryRecord;
  KfmPalmData prepared;
  KInt32 score = -1;
  const auto data = std::make_unique<KfmMatchingData>();
  EXPECT_EQ(KfmPalmRecordFromRecord(probe, &probeRecord), 0);
  EXPECT_EQ(KfmPalmRecordFromRecord(gallery, &galleryRecord), 0);
  EXPECT_EQ(KfmPalmDataPrepare(params, probeRecord, &prepared), 0);
  EXPECT_EQ(KfmMatchPalm(*data, params, prepared, galleryRecord, hDetails, &score), 0);
  return score;
}

}  // namespace

TEST(KfmPalmMatchingTest, TellsPalmsOfAThousandMinutiaeApart) {
  const KRef<KFRecord> palm = KfmTestPalm(1, 1000), again = KfmTestPalmAgain(palm),
                       other = KfmTestPalm(2, 1000);
  for (const KFPalmMatchingParams& params :
       {KFPalmMatchingParams{}, KFPalmMatchingParams{.maximalRotation = 20},
        KFPalmMatchingParams{
            .useQuality = true, .matchMinutiaeWithSameTypeOnly = true, .useRegistration = true}}) {
    EXPECT_GT(Match(again, palm, params), 48);
    EXPECT_LT(Match(other, palm, params), 20);
  }
  KRef<KFMatchingDetails> details;
  K_OK(KCreate(details.Out()));
  EXPECT_EQ(Match(palm, again, {}, details), details->score);
  const KFMatchingDetails::Part& part = details->parts[0];
  EXPECT_GT(part.pairs.count, 600);
  for (const KfmPair& pair : part.pairs) EXPECT_EQ(pair.probeIndex, pair.galleryIndex * 5 / 4 + 1);
}

TEST(KfmPalmMatchingTest, OnlyMinutiaeOfOneTypeArePairedWhenAsked) {
  const KRef<KFRecord> palm = KfmTestPalm(1, 300), exchanged = KfmTestPalm(1, 300);
  for (KFMinutia& m : exchanged->subRecords[0]->minutiae)
    m.type = m.type == KFMinutiaType::End ? KFMinutiaType::Bifurcation : KFMinutiaType::End;
  EXPECT_GT(Match(palm, exchanged), 48);
  EXPECT_LT(Match(palm, exchanged, {.matchMinutiaeWithSameTypeOnly = true}), 20);
}

TEST(KfmPalmMatchingTest, MinutiaeWithFewNeighboursAreOfLessQuality) {
  const KRef<KFRecord> palm = NewRecord(true);
  palm->ridgeCountsType = KFRidgeCountsType::EightNeighborsWithIndexes;
  palm->position = KFPosition::RightFullPalm;
  constexpr KUInt16 places[][2] = {{1000, 1000}, {1050, 1010}, {1010, 1050}, {950, 1010}, {3000, 3000}};
  for (const auto [x, y] : places) K_OK(palm->subRecords[0]->Add({.x = x, .y = y, .quality = 60}));
  K_OK(KFSubRecordResetMinutiaNeighbors(palm->subRecords[0], true));
  KfmPalmRecord record;
  K_OK(KfmPalmRecordFromRecord(palm, &record));
  EXPECT_EQ(record.minutiae[0].quality, 45);  // three neighbours
  EXPECT_EQ(record.minutiae[4].quality, 30);  // none
  const KUInt8 features[128] = {0x52};
  K_OK(KFRecordAddFeatureBlock(palm, 256, 0, features));
  K_OK(KfmPalmRecordFromRecord(palm, &record));
  EXPECT_TRUE(record.hasFeatures);
  K_OK(KFRecordAddFeatureBlock(palm, 256, 0, std::span(features).first(127)));
  EXPECT_EQ(KfmPalmRecordFromRecord(palm, &record).code, keFailed);
}

TEST(KfmPalmMatchingTest, KnowsItsLimits) {
  for (const KInt32 count : {0, 1}) EXPECT_EQ(Match(KfmTestPalm(1, count), KfmTestPalm(1, count)), 0);
  KfmPalmRecord record;
  K_FAILS("-10 Passed finger KFRecord to palm KFMatcher or vice versa",
          KfmPalmRecordFromRecord(NewRecord(), &record));
  const KRef<KFRecord> large = KfmTestPalm(1, 0);
  K_OK(large->subRecords[0]->minutiae.SetCount(70000));
  K_FAILS("-12 minutiaCount is out of range (minutiaCount)", KfmPalmRecordFromRecord(large, &record));
  EXPECT_TRUE(KfmArePalmsCompatible(KFPosition::RightFullPalm, KFPosition::RightThenar));
  EXPECT_TRUE(KfmArePalmsCompatible(KFPosition::RightThenar, KFPosition::RightFullPalm));
  EXPECT_TRUE(KfmArePalmsCompatible(KFPosition::UnknownPalm, KFPosition::LeftOther));
  EXPECT_FALSE(KfmArePalmsCompatible(KFPosition::RightFullPalm, KFPosition::LeftThenar));
  EXPECT_FALSE(KfmArePalmsCompatible(KFPosition::RightThumb, KFPosition::RightThenar));
}
