#include "biometrics/faces/liveness/KLActiveLiveness.h"

#include "tests/biometrics/faces/liveness/KLTestPerson.h"

namespace {

struct Outcome {
  KLLivenessResult result;
  KSingle seconds;
  KInt32 samples;
};

Outcome Judge(const KLStreamParams& params, KLTestPerson person) {
  KLActiveLivenessState run;
  EXPECT_TRUE(KTestSucceeded("setup", KLActiveLivenessSetup(&run, params)));
  KInt32 samples = 0;
  while (!run.IsFinished() && run.elapsed < 60) {
    KLActiveLivenessUpdate(&run, person.Act(run));
    run.hasRestarted = run.resetsPassive = false;
    if (run.frameUse == KLFrameUse::Sample) {
      run.samplesTaken++;
      samples++;
    }
  }
  EXPECT_TRUE(run.IsFinished());
  return {run.result, run.elapsed, samples};
}

}  // namespace

TEST(KLActiveLivenessTest, WhoDoesWhatHeIsAskedIsLive) {
  for (const KLivenessMode mode : kltLivenessModes)
    for (KInt32 i = 0; i < 20; i++) {  // with other challenges each time
      const Outcome outcome = Judge(KLTestLivenessParams(mode), {});
      ASSERT_EQ(outcome.result, KLLivenessResult::Live) << KInt32(mode);
      EXPECT_LT(outcome.seconds, 15);
      EXPECT_GT(outcome.samples, 0);
    }
  for (const char* const sequence :
       {"blink", "turnLeft,turnRight", "turnUp,turnDown,blink", "turnWithTargets,delay"})
    EXPECT_EQ(Judge(KLTestLivenessParams(KLivenessMode::Custom, sequence), {}).result, KLLivenessResult::Live)
        << sequence;
}

TEST(KLActiveLivenessTest, WhoDoesNothingIsNot) {
  for (const KLivenessMode mode : kltLivenessModes) {
    const Outcome outcome = Judge(KLTestLivenessParams(mode),
                                  {.obeys = false, .score = mode == KLivenessMode::Simple ? 0.3f : 0.9f});
    EXPECT_LT(outcome.result, KLLivenessResult::Undecided) << KInt32(mode);
    EXPECT_LT(outcome.seconds, 31);

    KLActiveLivenessState empty;
    K_OK(KLActiveLivenessSetup(&empty, KLTestLivenessParams(mode)));
    while (!empty.IsFinished() && empty.elapsed < 60) KLActiveLivenessUpdate(&empty, {.seconds = 0.5f});
    EXPECT_EQ(empty.result, KLLivenessResult::TooLong);
  }
}

TEST(KLActiveLivenessTest, APictureThatIsMovedAboutIsASpoof) {
  for (const KLivenessMode mode : {KLivenessMode::Passive, KLivenessMode::Active, KLivenessMode::Custom})
    EXPECT_EQ(Judge(KLTestLivenessParams(mode), {.score = 0.1f}).result, KLLivenessResult::Spoof)
        << KInt32(mode);
  // However short the run is
  EXPECT_EQ(Judge(KLTestLivenessParams(KLivenessMode::Custom, "blink,keepStill"), {.score = 0.1f}).result,
            KLLivenessResult::Spoof);
}

TEST(KLActiveLivenessTest, WaitsForTheFirstScore) {
  for (const KLivenessMode mode : {KLivenessMode::Passive, KLivenessMode::Active, KLivenessMode::Custom}) {
    EXPECT_EQ(Judge(KLTestLivenessParams(mode), {.scoreAfter = 3}).result, KLLivenessResult::Live)
        << KInt32(mode);
    EXPECT_LT(Judge(KLTestLivenessParams(mode), {.scoreAfter = 99}).result, KLLivenessResult::Undecided)
        << KInt32(mode);
  }
}

TEST(KLActiveLivenessTest, MotionAndCoveredEyesEndARun) {
  KLActiveLivenessState run;
  const KLLivenessFrame still{.hasFace = true, .passiveScore = 0.9f, .seconds = 1};
  KLLivenessFrame moved = still, covered = still;
  moved.motionLevel = 30;
  covered.blinkEvent = KLBlinkEvent::EyesCovered;
  K_OK(KLActiveLivenessSetup(&run, KLTestLivenessParams(KLivenessMode::Active)));
  KLActiveLivenessUpdate(&run, moved);
  EXPECT_EQ(run.result, KLLivenessResult::Spoof);
  EXPECT_EQ(run.frameUse, KLFrameUse::CollectAnew);
  KLStreamParams passive = KLTestLivenessParams(KLivenessMode::Passive);
  passive.livenessBlinkTimeout = 0;
  K_OK(KLActiveLivenessSetup(&run, passive));
  while (run.result != KLLivenessResult::Live) KLActiveLivenessUpdate(&run, still);
  KLActiveLivenessUpdate(&run, moved);  // it may be somebody else now
  EXPECT_EQ(run.result, KLLivenessResult::Undecided);
  KLActiveLivenessUpdate(&run, covered);
  EXPECT_TRUE(run.IsFinished());
  EXPECT_EQ(run.result, KLLivenessResult::Undecided);
}

// Somebody steps aside, or hides beside a picture that the network takes for a face.
TEST(KLActiveLivenessTest, NobodyTakesThePlaceOfWhoIsLive) {
  const struct {
    bool isPictureFirst, isPictureLast;
    KSingle pause;
  } cases[] = {
      {false, true, 0.4f}, {true, false, 0.4f}, {false, false, 0.4f}, {false, true, 0}, {true, false, 0}};
  for (const KLivenessMode mode : kltLivenessModes)
    for (const auto& [isPictureFirst, isPictureLast, pause] : cases)
      for (KSingle change = 0.4f; change < 8; change += 0.4f) {
        KLActiveLivenessState run;
        K_OK(KLActiveLivenessSetup(&run, KLTestLivenessParams(mode, " ", 7)));
        KLTestPerson person, picture{.obeys = false, .score = mode == KLivenessMode::Simple ? 0.3f : 0.9f};
        KInt32 ofPicture = 0;  // frames that may become templates
        bool hasChanged = false;
        while (!run.IsFinished()) {
          const bool isAway = run.elapsed >= change && run.elapsed < change + pause;
          const bool isPicture = run.elapsed < change ? isPictureFirst : isPictureLast;
          KLLivenessFrame frame = (isPicture ? picture : person).Act(run);
          frame.hasFace = !isAway;
          frame.isElsewhere = pause == 0 && run.elapsed >= change && !std::exchange(hasChanged, true);
          KLActiveLivenessUpdate(&run, frame);
          run.hasRestarted = run.resetsPassive = false;
          if (run.frameUse == KLFrameUse::CollectAnew) ofPicture = 0;
          if (run.frameUse > KLFrameUse::None) ofPicture += isPicture;
          if (run.frameUse == KLFrameUse::Sample) run.samplesTaken++;
        }
        const bool isLive = run.result == KLLivenessResult::Live;
        EXPECT_TRUE(isPictureFirst || isPictureLast ? !isLive || ofPicture == 0 : isLive)
            << KInt32(mode) << " " << isPictureFirst << isPictureLast << " " << pause << " " << change;
      }
}

TEST(KLActiveLivenessTest, ReadsSequencesOfActions) {
  using enum KLRequestedAction;
  const auto sequence = [](const char* text, KUInt32 seed = 0) {
    KLActiveLivenessState run;
    EXPECT_EQ(KLActiveLivenessSetup(&run, KLTestLivenessParams(KLivenessMode::Custom, text, seed)), 0);
    return std::vector(run.sequence.begin(), run.sequence.end());
  };
  EXPECT_EQ(sequence("blink,keepStill"), (std::vector{Centre, Blink, KeepStill, Finish}));
  EXPECT_EQ(sequence("delay,turnDown,turnU"), (std::vector{Centre, KeepStill, TurnDown, TurnUp, Finish}));
  EXPECT_EQ(sequence(" ").size(), 5u);
  EXPECT_EQ(sequence(" ", 7), sequence(" ", 7));
  KLActiveLivenessState run;
  for (const char* const text : {"blink, keepStill", "Blink", "link", "turnLeft;blink"})
    K_FAILS("-32 Unable to parse liveness description",
            KLActiveLivenessSetup(&run, KLTestLivenessParams(KLivenessMode::Custom, text)));
}
