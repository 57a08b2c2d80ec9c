#include "biometrics/identification/KFPalmGeneralization.h"

#include "tests/biometrics/fingers/identification/KfmTestPalms.h"

namespace {

struct Generalized {
  KBiometricStatus status = KBiometricStatus::None;
  KInt32 index = -2;
  KRef<KFRecord> record;
};

Generalized Generalize(const std::vector<KRef<KFRecord>>& palms, const KFPalmExtractionParams& params = {}) {
  const std::vector<HKFRecord> records(palms.begin(), palms.end());
  KMCore core;
  Generalized g;
  EXPECT_TRUE(KTestSucceeded(
      "KFPalmGeneralize", KFPalmGeneralize(&core, &params, records.data(), KInt32(records.size()), &g.status,
                                           &g.index, g.record.Out())));
  EXPECT_FALSE(core.isStarted);
  return g;
}

KInt32 Match(const KRef<KFRecord>& probe, const KRef<KFRecord>& gallery) {
  const Bytes a = Save(probe), b = Save(gallery);
  KMCore core;
  KInt32 score = -1;
  EXPECT_EQ(KMCoreIdentifyStart(&core, {}, a.data(), a.size(), nullptr, nullptr), 0);
  EXPECT_EQ(KMCoreIdentifyNext(&core, {}, 0, b.data(), b.size(), nullptr, &score), 0);
  return score;
}

}  // namespace

TEST(KFPalmGeneralizationTest, ChoosesThePalmThatMatchesTheOthersBest) {
  const KRef<KFRecord> palm = KfmTestPalm(1, 1000), again = KfmTestPalmAgain(palm),
                       stranger = KfmTestPalm(2, 1000);
  const Generalized two = Generalize({palm, again}), four = Generalize({stranger, again, palm, palm});
  for (const Generalized& g : {two, four}) {
    ASSERT_EQ(g.status, KBiometricStatus::Ok);
    ASSERT_TRUE(g.record);
    EXPECT_GT(Match(g.record, KfmTestPalmAgain(again)), 48);
    EXPECT_LT(Match(g.record, stranger), 20);
  }
  EXPECT_EQ(four.index, 2);
  EXPECT_EQ(Save(four.record), Save(palm));
  EXPECT_NE(four.record, palm);
  EXPECT_EQ(Generalize({palm, palm, palm}).index, 0);  // the first of equals
}

TEST(KFPalmGeneralizationTest, WantsEnoughMinutiae) {
  for (const KInt32 count : {0, 99, 100}) {
    const Generalized one = Generalize({KfmTestPalm(1, count)});
    const bool isEnough = count == 100;
    EXPECT_EQ(one.status, isEnough ? KBiometricStatus::Ok : KBiometricStatus::TooFewFeatures);
    EXPECT_EQ(one.index, isEnough ? 0 : -1);
    EXPECT_EQ(one.record != nullptr, isEnough);
  }
}

TEST(KFPalmGeneralizationTest, TakesOnlyPalms) {
  const KRef<KFRecord> palm = KfmTestPalm(1, 10), finger = NewRecord();
  std::vector<HKFRecord> records(256, palm);
  const KFPalmExtractionParams params;
  KMCore core;
  Generalized g;
  const auto generalize = [&](KInt32 count) {
    return KFPalmGeneralize(&core, &params, records.data(), count, &g.status, &g.index, g.record.Out());
  };
  K_FAILS("-12 recordCount is out of range (recordCount)", generalize(0));
  K_FAILS("-12 recordCount is out of range (recordCount)", generalize(256));
  records[1] = finger;
  K_FAILS("-10 One of elements in arhRecords is non-palm and the specified hExtractor is palm",
          generalize(2));
  records[1] = nullptr;
  K_FAILS("-11 One of arhRecords elements is NULL (arhRecords)", generalize(2));
}
