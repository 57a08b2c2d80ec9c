#include "biometrics/identification/KMCore.h"
#include "tests/biometrics/model/StoredTemplates.h"
#include "tests/biometrics/model/VoiceRecords.h"

namespace {

Bytes Phrase(KInt32 phraseId, KUInt32 voice) { return Save(NewVoiceRecord(phraseId, 200, 0, voice)); }

KInt32 Identify(const Bytes& probe, const Bytes& gallery, HKMatchingDetails* phDetails = nullptr) {
  KMCore core;
  KInt32 score = -1;
  EXPECT_EQ(KMCoreIdentifyStart(&core, {}, probe.data(), probe.size(), nullptr, phDetails), 0);
  EXPECT_EQ(KMCoreIdentifyNext(&core, {}, 0, gallery.data(), gallery.size(), phDetails ? *phDetails : nullptr,
                               &score),
            0);
  EXPECT_EQ(KMCoreIdentifyEnd(&core), 0);
  return score;
}

}  // namespace

TEST(KMVoiceProbeTest, ComparesEachPhraseWithItsLike) {
  const Bytes first = Phrase(1, 1), second = Phrase(2, 2), both = Join("KST", {second, first});
  KRef<KMatchingDetails> details;
  const KInt32 one = Identify(first, first);
  EXPECT_GT(one, 48);
  EXPECT_GT(Identify(Join("KST", {first, second}), both, details.Out()), one);
  for (const KInt32 i : {0, 1}) {
    KRef<KSMatchingDetails> phrase;
    K_OK(KMatchingDetailsGetVoiceEx(details, i, phrase.Out()));
    EXPECT_EQ(phrase->galleryIndex, 1 - i);
    EXPECT_GT(phrase->score, 48);
  }
  EXPECT_LT(Identify(first, Phrase(1, 3)), 48);
  const Bytes again = Phrase(1, 4), recordings = Join("KST", {first, again});  // of one phrase
  EXPECT_LT(Identify(recordings, recordings), std::max(one, Identify(again, again)));
  EXPECT_EQ(Identify(first, Phrase(2, 1)), 0);    // another phrase
  EXPECT_EQ(Identify(first, Phrase(0, 1)), one);  // any phrase
}
