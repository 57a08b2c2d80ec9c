#include "biometrics/faces/KLActiveLiveness.h"

#include <algorithm>
#include <cmath>

#include "tests/KTest.h"

namespace {

constexpr KSingle frameTime = 0.04f;

struct Person {
  bool obeys = true;
  KSingle score = 0.9f;    // that a network gives his face
  KSingle scoreAfter = 0;  // seconds, until which there is none
  KSingle yaw = 6, pitch = 0, turn = 1;
  KSingle askedToBlink = 0;
  bool isBlinking = false;

  static void Approach(KSingle target, KSingle* pAngle) {
    *pAngle += std::clamp(target - *pAngle, -60 * frameTime, 60 * frameTime);
  }

  KLLivenessFrame Act(const KLActiveLivenessState& run) {
    const auto isAsked = [&](KLivenessAction action) {
      return obeys && (run.actions & action) != KLivenessAction::None;
    };
    KLLivenessFrame frame{.hasFace = true, .seconds = frameTime};
    if (isAsked(KLivenessAction::KeepRotatingYaw)) {
      if (std::abs(yaw) > 18) turn = yaw > 0 ? -1 : 1;
      yaw += turn * 60 * frameTime;
    } else if (isAsked(~(KLivenessAction::Blink | KLivenessAction::KeepStill))) {
      Approach(KSingle(run.targetYaw) * 1.2f, &yaw);
      Approach(KSingle(run.targetPitch) * 1.2f, &pitch);
    }
    askedToBlink = isAsked(KLivenessAction::Blink) ? askedToBlink + frameTime : 0;
    if (std::exchange(isBlinking, askedToBlink > 0.4f)) frame.blinkEvent = KLBlinkEvent::Ended;
    if (isBlinking) {
      frame.blinkEvent = KLBlinkEvent::Began;
      askedToBlink = 0;
    }
    if (run.elapsed >= scoreAfter) frame.passiveScore = score;
    frame.yaw = yaw;
    frame.pitch = pitch;
    return frame;
  }
};

struct Outcome {
  KLLivenessResult result;
  KSingle seconds;
  KInt32 samples;
};

Outcome Judge(const KLStreamParams& params, Person person) {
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

KLStreamParams Params(KLivenessMode mode, const char* sequence = " ", KUInt32 seed = 0) {
  KLStreamParams params;
  params.livenessMode = mode;
  params.livenessCustomSequence = KLDefaultText(std::u16string(sequence, sequence + std::strlen(sequence)));
  params.livenessSeed = seed;
  return params;
}

constexpr KLivenessMode modes[] = {KLivenessMode::Passive, KLivenessMode::Active,
                                   KLivenessMode::PassiveAndActive, KLivenessMode::Simple,
                                   KLivenessMode::Custom};

}  // namespace

TEST(KLActiveLivenessTest, WhoDoesWhatHeIsAskedIsLive) {
  for (const KLivenessMode mode : modes)
    for (KInt32 i = 0; i < 20; i++) {  // with other challenges each time
      const Outcome outcome = Judge(Params(mode), {});
      ASSERT_EQ(outcome.result, KLLivenessResult::Live) << KInt32(mode);
      EXPECT_LT(outcome.seconds, 15);
      EXPECT_GT(outcome.samples, 0);
    }
  for (const char* const sequence :
       {"blink", "turnLeft,turnRight", "turnUp,turnDown,blink", "turnWithTargets,delay"})
    EXPECT_EQ(Judge(Params(KLivenessMode::Custom, sequence), {}).result, KLLivenessResult::Live) << sequence;
}

TEST(KLActiveLivenessTest, WhoDoesNothingIsNot) {
  for (const KLivenessMode mode : modes) {
    const Outcome outcome =
        Judge(Params(mode), {.obeys = false, .score = mode == KLivenessMode::Simple ? 0.3f : 0.9f});
    EXPECT_LT(outcome.result, KLLivenessResult::Undecided) << KInt32(mode);
    EXPECT_LT(outcome.seconds, 31);
  }
}

TEST(KLActiveLivenessTest, APictureThatIsMovedAboutIsASpoof) {
  for (const KLivenessMode mode : {KLivenessMode::Passive, KLivenessMode::Active, KLivenessMode::Custom})
    EXPECT_EQ(Judge(Params(mode), {.score = 0.1f}).result, KLLivenessResult::Spoof) << KInt32(mode);
  // However short the run is
  EXPECT_EQ(Judge(Params(KLivenessMode::Custom, "blink,keepStill"), {.score = 0.1f}).result,
            KLLivenessResult::Spoof);
}

TEST(KLActiveLivenessTest, WaitsForTheFirstScore) {
  for (const KLivenessMode mode : {KLivenessMode::Passive, KLivenessMode::Active, KLivenessMode::Custom}) {
    EXPECT_EQ(Judge(Params(mode), {.scoreAfter = 3}).result, KLLivenessResult::Live) << KInt32(mode);
    EXPECT_LT(Judge(Params(mode), {.scoreAfter = 99}).result, KLLivenessResult::Undecided) << KInt32(mode);
  }
}

TEST(KLActiveLivenessTest, MotionAndCoveredEyesEndARun) {
  KLActiveLivenessState run;
  const KLLivenessFrame still{.hasFace = true, .passiveScore = 0.9f, .seconds = 1};
  KLLivenessFrame moved = still, covered = still;
  moved.motionLevel = 30;
  covered.blinkEvent = KLBlinkEvent::EyesCovered;
  K_OK(KLActiveLivenessSetup(&run, Params(KLivenessMode::Active)));
  KLActiveLivenessUpdate(&run, moved);
  EXPECT_EQ(run.result, KLLivenessResult::Spoof);
  EXPECT_EQ(run.frameUse, KLFrameUse::CollectAnew);
  K_OK(KLActiveLivenessSetup(&run, Params(KLivenessMode::Passive)));
  KLActiveLivenessUpdate(&run, still);
  KLActiveLivenessUpdate(&run, covered);
  EXPECT_TRUE(run.IsFinished());
  EXPECT_EQ(run.result, KLLivenessResult::Undecided);
}

TEST(KLActiveLivenessTest, ReadsSequencesOfActions) {
  using enum KLRequestedAction;
  const auto sequence = [](const char* text, KUInt32 seed = 0) {
    KLActiveLivenessState run;
    EXPECT_EQ(KLActiveLivenessSetup(&run, Params(KLivenessMode::Custom, text, seed)), 0);
    return std::vector(run.sequence.begin(), run.sequence.end());
  };
  EXPECT_EQ(sequence("blink,keepStill"), (std::vector{Centre, Blink, KeepStill, Finish}));
  EXPECT_EQ(sequence("delay,turnDown,turnU"), (std::vector{Centre, KeepStill, TurnDown, TurnUp, Finish}));
  EXPECT_EQ(sequence(" ").size(), 5u);
  EXPECT_EQ(sequence(" ", 7), sequence(" ", 7));
  KLActiveLivenessState run;
  for (const char* const text : {"blink, keepStill", "Blink", "link", "turnLeft;blink"})
    K_FAILS("-32 Unable to parse liveness description",
            KLActiveLivenessSetup(&run, Params(KLivenessMode::Custom, text)));
}
