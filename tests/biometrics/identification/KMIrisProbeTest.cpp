#include <thread>

#include "biometrics/identification/KMCore.h"
#include "tests/biometrics/irises/Eyes.h"
#include "tests/biometrics/model/IrisRecords.h"
#include "tests/biometrics/model/StoredTemplates.h"

namespace {

constexpr KInt32 threshold = 48;

Bytes Eye(KUInt64 eye, KUInt64 picture, KEPosition position) {
  const KRef<KERecord> record = Encode(KDrawEye(eye, picture));
  record->position = position;
  return Save(record);
}

KInt32 Identify(const Bytes& probe, const Bytes& gallery, const KMatchingParams& params = {},
                HKMatchingDetails* phDetails = nullptr) {
  KMCore core;
  KInt32 score = -1;
  EXPECT_EQ(KMCoreIdentifyStart(&core, params, probe.data(), probe.size(), nullptr, phDetails), 0);
  EXPECT_EQ(KMCoreIdentifyNext(&core, params, 0, gallery.data(), gallery.size(),
                               phDetails ? *phDetails : nullptr, &score),
            0);
  EXPECT_EQ(KMCoreIdentifyEnd(&core), 0);
  return score;
}

}  // namespace

TEST(KMIrisProbeTest, ComparesEachEyeWithThoseOfItsSide) {
  using enum KEPosition;
  const Bytes right = Eye(1, 1, Right), left = Eye(2, 1, Left);
  const Bytes probe = Join("KET", {Eye(1, 2, Right), Eye(2, 2, Left)});
  KRef<KMatchingDetails> details;
  const KInt32 both = Identify(probe, Join("KET", {left, right}), {}, details.Out());
  const KInt32 one = Identify(probe, Join("KET", {right}));
  EXPECT_GT(one, threshold);
  EXPECT_GT(both, one);
  KRef<KEMatchingDetails> eye;
  for (const KInt32 i : {0, 1}) {
    K_OK(KMatchingDetailsGetIrisEx(details, i, eye.Out()));
    EXPECT_EQ(eye->galleryIndex, 1 - i);
    EXPECT_GT(eye->score, threshold);
  }
  const Bytes again = Join("KET", {right, Eye(1, 2, Right)});
  EXPECT_LT(Identify(again, again), Identify(right, right));  // two pictures of one eye are no two eyes
  EXPECT_EQ(Identify(Eye(1, 2, Left), right), 0);
  EXPECT_GT(Identify(Eye(1, 2, Unknown), right), threshold);
  EXPECT_LT(Identify(Join("KET", {Eye(3, 2, Right), Eye(4, 2, Left)}), Join("KET", {left, right})),
            threshold);
}

TEST(KMIrisProbeTest, IrisesMaySelectForOthers) {
  const Bytes probe = Eye(1, 2, KEPosition::Right), same = Eye(1, 1, KEPosition::Right),
              other = Eye(2, 1, KEPosition::Right);
  const KMatchingParams params{.fusionType = KMFusionType::SelectByIrisThenFuse};
  EXPECT_GT(Identify(probe, same, params), threshold);
  EXPECT_EQ(Identify(probe, other, params), 0);
}

TEST(KMIrisProbeTest, ThreadsShareAProbe) {
  const Bytes stored = Eye(1, 2, KEPosition::Right), same = Eye(1, 1, KEPosition::Right),
              other = Eye(2, 1, KEPosition::Right);
  const KMatchingParams params;
  KMProbePtr probe;
  K_OK(KMCreateIrisProbe(params, stored, &probe));
  KInt32 expected;
  K_OK(probe->Match(params, same, nullptr, &expected));
  std::vector<std::jthread> threads;
  for (KInt32 i = 0; i < 8; i++)
    threads.emplace_back([&] {
      for (KInt32 k = 0; k < 50; k++) {
        KInt32 score;
        K_OK(probe->Match(params, same, nullptr, &score));
        EXPECT_EQ(score, expected);
        K_OK(probe->Match(params, other, nullptr, &score));
        EXPECT_LT(score, threshold);
      }
    });
}

TEST(KMIrisProbeTest, DamagedTemplatesAreRefused) {
  const KMatchingParams params;
  const Bytes eye = Eye(1, 2, KEPosition::Right);
  KMProbePtr probe;
  K_OK(KMCreateIrisProbe(params, eye, &probe));
  for (const KSizeType size : {KSizeType(0), KSizeType(2), KSizeType(15), eye.size() - 1}) {
    KInt32 score;
    K_FAILS("-15 Unexpected end of stream",
            probe->Match(params, std::span(eye).first(size), nullptr, &score));
    KMProbePtr damaged;
    K_FAILS("-15 Unexpected end of stream", KMCreateIrisProbe(params, std::span(eye).first(size), &damaged));
  }
}
