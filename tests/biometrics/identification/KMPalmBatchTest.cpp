#include "biometrics/identification/KMPalmBatch.h"

#include "biometrics/identification/KMCore.h"
#include "tests/biometrics/fingers/identification/KfmTestPalms.h"

TEST(KMPalmBatchTest, FindsTheBestPalmOfEachProbe) {
  const KRef<KFRecord> right = KfmTestPalm(1, 200), left = KfmTestPalm(2, 200, KFPosition::LeftFullPalm);
  std::vector<KfmPalmRecord> gallery;
  for (const KRef<KFRecord>& palm : {KfmTestPalm(3, 200), KfmTestPalmAgain(left), KfmTestPalmAgain(right)})
    K_OK(KfmPalmRecordFromRecord(palm, &gallery.emplace_back()));
  std::vector<KfmPalmData> probes;
  for (const KRef<KFRecord>& palm : {right, left, KfmTestPalm(4, 200, KFPosition::RightWritersPalm)}) {
    KfmPalmRecord record;
    K_OK(KfmPalmRecordFromRecord(palm, &record));
    K_OK(KfmPalmDataPrepare({}, record, &probes.emplace_back()));
  }
  KListOf<KMBestMatch> matches;
  K_OK(KMMatchPalmBatch({}, {.probes = probes, .gallery = gallery}, &matches));
  ASSERT_EQ(matches.count, 3);
  EXPECT_EQ(matches[0].galleryIndex, 2);
  EXPECT_GT(matches[0].score, 48);
  EXPECT_EQ(matches[0].trait, KInt32(KFPosition::RightFullPalm));
  EXPECT_EQ(matches[0].comparedCount, 2);
  EXPECT_EQ(matches[1].galleryIndex, 1);
  EXPECT_EQ(matches[2].comparedCount, 0);

  const KInt32 scores[] = {70, 500, 70, 500, 200, 500, 500, 500, 500};  // only some go together
  KMScoreHistogram histogram;
  const KFPalmMatchingParams params{.useFinalScoreNormalization = true, .fsnA = 2, .fsnB = 1};
  K_OK(KMMatchPalmBatch(params,
                        {.probes = probes, .gallery = gallery, .arScores = scores, .pHistogram = &histogram},
                        &matches));
  EXPECT_EQ(matches[0].galleryIndex, 0);  // the first of equals
  EXPECT_EQ(matches[0].score, 141);
  EXPECT_EQ(matches[1].score, 401);
  EXPECT_EQ(histogram.counts[141], 2);
  EXPECT_EQ(histogram.counts[255], 1);
}

TEST(KMPalmBatchTest, PalmsAreIdentifiedLikeFingers) {
  const KRef<KFRecord> right = KfmTestPalm(1, 300), left = KfmTestPalm(2, 300, KFPosition::LeftFullPalm);
  const Bytes probe = Save(right), gallery = Save(KfmTestPalmAgain(right)), other = Save(left);
  KMCore core;
  KInt32 score;
  KRef<KMatchingDetails> details;
  K_OK(KMCoreIdentifyStart(&core, {}, probe.data(), probe.size(), nullptr, details.Out()));
  K_OK(KMCoreIdentifyNext(&core, {}, 48, gallery.data(), gallery.size(), details, &score));
  EXPECT_GT(score, 48);
  KRef<KFMatchingDetails> palm;
  K_OK(KMatchingDetailsGetPalmEx(details, 0, palm.Out()));
  EXPECT_EQ(palm->score, score);
  K_OK(KMCoreIdentifyNext(&core, {}, 48, other.data(), other.size(), details, &score));
  EXPECT_EQ(score, 0);
}
