#include "biometrics/faces/liveness/KLActiveLiveness.h"

#include <algorithm>
#include <cmath>

#include "biometrics/faces/liveness/KLRequestedActions.h"
#include "core/base/KRandom.h"
#include "core/object/KError.h"
#include "platform/System.h"

namespace {

using State = KLActiveLivenessState;

constexpr KInt32 restartCooldown = 5;  // frames
constexpr KSingle quickBlinks = 0.3f;  // a second: more than anybody's

void Seed(State& s) { s.random = s.seed + 2862933555777941757; }

// ---- What is measured ----

bool IsFarTurned(KSingle yaw, KSingle pitch) {
  constexpr KSingle limit = 25;
  return std::abs(yaw) > limit || std::abs(pitch) > limit;
}

// The larger a step, the more of it counts.
void Smooth(KSingle angle, KSingle* pSmooth) {
  const KSingle step = angle - std::trunc(*pSmooth);
  *pSmooth += std::abs(step) * step / (std::abs(step) + 7);
}

void FollowPose(State& s, const KLLivenessFrame& frame) {
  if (s.mode == KLivenessMode::Custom && s.phase != State::TurnToTarget && s.phase != State::BlinkOnTarget) {
    s.smoothYaw = frame.yaw;
    s.smoothPitch = frame.pitch;
  } else {
    Smooth(frame.yaw, &s.smoothYaw);
    Smooth(frame.pitch, &s.smoothPitch);
  }
}

void OnLongLowScore(State& s) {
  if (!s.usesNetwork) s.resetsPassive = true;
  if (s.mode == KLivenessMode::PassiveAndActive) {
    s.suspicion++;
  } else if (s.usesNetwork) {
    s.phase = State::FinalCheck;
    s.result = KLLivenessResult::Spoof;
  }
}

void WatchScore(State& s, KSingle score, KSingle seconds) {
  struct Patience {
    KSingle share, seconds;  // of the threshold; how long the score may be lower
  };
  const Patience patience = s.isActive      ? Patience{0.55f, 2}
                            : s.usesNetwork ? Patience{0.8f, 1}
                                            : Patience{0.2f, 2.5f};
  s.isScoreHigh = score >= (s.isScoreHigh ? 0.7f : 1) * s.effectiveThreshold;
  s.isScoreLow = score < patience.share * s.effectiveThreshold;
  if (s.phase != State::Watch && !s.isActive) return;
  if (s.isScoreLow && s.lowTime > patience.seconds) {
    s.lowTime = 0;
    OnLongLowScore(s);
  } else {
    s.lowTime = s.isScoreLow ? s.lowTime + seconds : 0;
  }
}

// Gives the event that counts: two in quick succession are one.
KLBlinkEvent FollowBlinks(State& s, KLBlinkEvent event, KSingle seconds) {
  constexpr KSingle shortestPause = 0.3f;
  const bool isAsked =
      s.phase == State::AwaitBlink || s.phase == State::BlinkOnTarget || s.phase == State::ActionBlink;
  if (s.sinceBlink < shortestPause && !isAsked) event = KLBlinkEvent::None;
  if (event == KLBlinkEvent::Began && !isAsked) s.blinkCount++;
  if (event == KLBlinkEvent::EyesCovered) s.phase = State::Finished;
  s.sinceBlink = event == KLBlinkEvent::None ? s.sinceBlink + seconds : 0;
  return event;
}

void CheckTime(State& s) {
  if (s.phase == State::SuccessHold) return;
  if (s.isActive) {
    if (s.CheckLimits() != KLLivenessResult::Undecided) {
      s.phase = State::FinalCheck;
      s.result = KLLivenessResult::BlinkTimeout;
    }
  } else if (s.elapsed > s.maxDuration ||
             s.waitTime > s.blinkTimeout * (s.mode == KLivenessMode::Passive ? 1.5f : 1)) {
    s.phase = State::Evaluate;
  }
  if (s.blinkCount >= 2 && s.BlinkRate() >= quickBlinks) {
    s.phase = State::Evaluate;
    s.result = KLLivenessResult::TooManyBlinks;
  }
}

void BeginAnew(State& s) {
  s.phase = State::Begin;
  s.frameUse = KLFrameUse::CollectAnew;
  s.samplesTaken = 0;
  s.cooldown = restartCooldown;
  s.isScoreHigh = false;
  s.isScoreLow = true;
  s.highTime = s.actionTime = 0;
  s.targetsLeft = s.targetCount;
  s.actionIndex = 0;
  s.actionStatus = KLActionStatus::NotStarted;
}

// Whoever comes next may be somebody else: what was seen and done until now counts no more.
void LeaveFace(State& s) {
  if (s.result != KLLivenessResult::Undecided)
    s.End(s.result);
  else if (s.elapsed > s.maxDuration)
    s.End(KLLivenessResult::TooLong);
  else
    BeginAnew(s);
}

// False: there is nothing to judge in this frame.
bool FollowFace(State& s, const KLLivenessFrame& frame) {
  const bool hasFace = frame.hasFace && std::isfinite(frame.yaw) && std::isfinite(frame.pitch);
  s.awayTime = hasFace ? 0 : s.awayTime + frame.seconds;
  if (hasFace && !frame.isElsewhere) return true;
  s.waitTime = 0;
  s.frameUse = KLFrameUse::None;
  if (hasFace || s.HasLostFace()) LeaveFace(s);
  return false;
}

// ---- What is asked for ----

void ShowStillness(State& s) {
  if (!s.usesNetwork) s.Show(KLivenessAction::KeepStill);
}

void Begin(State& s) {
  s.result = KLLivenessResult::Undecided;
  s.frameUse = KLFrameUse::None;
  switch (s.mode) {
    case KLivenessMode::Passive:
      s.phase = State::Watch;
      break;
    case KLivenessMode::Active:
      s.phase = State::Centre;
      break;
    case KLivenessMode::PassiveAndActive:
      s.phase = s.isActive ? State::Centre : State::Watch;
      break;
    case KLivenessMode::Simple:
      s.phase = State::KeepRotating;
      break;
    case KLivenessMode::None:
    case KLivenessMode::Custom:
      break;
  }
}

void Watch(State& s, KSingle seconds) {
  s.frameUse = KLFrameUse::None;
  s.highTime = s.isScoreHigh ? s.highTime + seconds : 0;
  if (s.threshold == 0 || (s.highTime >= 1 && s.sinceBlink > 2.5f)) {
    s.randomWait = s.threshold == 0 ? 0 : 2 * KRandomNextLcg64Single(&s.random);
    s.confirmTime = 0;
    s.phase = s.blinkTimeout > 0 ? State::RandomWait : State::Confirm;
  }
  ShowStillness(s);
}

void WaitAtRandom(State& s, KSingle seconds) {
  s.frameUse = KLFrameUse::Challenge;
  s.randomWait -= seconds;
  if (s.randomWait <= 0 && s.BlinkRate() > quickBlinks) s.randomWait = 2 * KRandomNextLcg64Single(&s.random);
  if (s.randomWait <= 0) {
    s.waitTime = 0;
    s.phase = State::AwaitBlink;
  }
  if (!s.isScoreHigh) s.phase = State::Watch;
  ShowStillness(s);
}

void AwaitBlink(State& s, KLBlinkEvent event, KSingle seconds) {
  s.frameUse = KLFrameUse::None;
  s.highTime = s.isScoreHigh ? s.highTime + seconds : 0;
  if (event != KLBlinkEvent::Began) {
    s.waitTime += seconds;
    s.Show(KLivenessAction::Blink);
    return;
  }
  s.waitTime = s.confirmTime = 0;
  s.phase = s.threshold == 0 ? State::Evaluate : State::Confirm;
  ShowStillness(s);
}

void Confirm(State& s, KSingle seconds) {
  s.frameUse = KLFrameUse::Challenge;
  s.confirmTime += seconds;
  if (s.confirmTime > 0.5f) s.phase = State::Evaluate;
  ShowStillness(s);
}

void Evaluate(State& s) {
  if (const KLLivenessResult limit = s.CheckLimits(); limit != KLLivenessResult::Undecided) {
    s.End(limit);
  } else if (s.blinkCount >= 2 && s.BlinkRate() >= quickBlinks) {
    s.End(KLLivenessResult::TooManyBlinks);
  } else if (s.isScoreHigh) {
    s.Succeed(KLFrameUse::None);
  } else {
    s.result = KLLivenessResult::Undecided;
    s.phase = State::Watch;
    s.frameUse = KLFrameUse::CollectAnew;
  }
}

void ChooseNextTarget(State& s) {
  constexpr KInt32 lastTarget = 10;
  if (s.targetsLeft > 1 || (s.targetCount <= 2 && s.targetsLeft >= 1) || s.BlinkRate() > 3) {
    s.ChooseYawTarget();
  } else if (s.targetsLeft == 1) {
    const KInt32 target = KRandomNextLcg64Single(&s.random) >= 0.5f ? lastTarget : -lastTarget;
    s.targetYaw = std::abs(target - s.targetYaw) < 10 ? -target : target;
  } else {
    s.phase = State::FinalCentre;
    return;
  }
  s.targetsLeft--;
  s.waitTime = 0;
  s.phase = State::TurnToTarget;
}

void Centre(State& s) {
  s.Show(KLivenessAction::RotateYaw);
  s.frameUse = KLFrameUse::Challenge;
  if (std::abs(s.Yaw()) > 4)
    s.targetYaw = 0;
  else
    s.phase = State::NextTarget;
}

void CentreAtLast(State& s) {
  s.Show(KLivenessAction::RotateYaw);
  s.targetYaw = 0;
  s.frameUse = KLFrameUse::None;
  if (std::abs(s.Yaw()) <= 4 && s.IsConvincing()) s.Succeed(KLFrameUse::Challenge);
}

void HoldSuccess(State& s, KSingle seconds) {
  constexpr KInt32 wantedSamples = 5;
  if (s.successHold > 0 && s.samplesTaken < wantedSamples) {
    s.successHold -= seconds;
    s.frameUse = KLFrameUse::Sample;
  } else {
    s.phase = State::Finished;
    s.frameUse = KLFrameUse::None;
  }
}

void RunPhase(State& s, KLBlinkEvent event, KSingle score, KSingle seconds) {
  switch (s.phase) {
    case State::Begin:
      return Begin(s);
    case State::Watch:
      return Watch(s, seconds);
    case State::RandomWait:
      return WaitAtRandom(s, seconds);
    case State::AwaitBlink:
      return AwaitBlink(s, event, seconds);
    case State::Confirm:
      return Confirm(s, seconds);
    case State::Evaluate:
      return Evaluate(s);
    case State::Centre:
      return Centre(s);
    case State::NextTarget:
      return ChooseNextTarget(s);
    case State::TurnToTarget:
      return s.SeekTarget();
    case State::BlinkOnTarget:
      if (s.HoldTarget(event, seconds)) ChooseNextTarget(s);
      return;
    case State::FinalCentre:
      return CentreAtLast(s);
    case State::KeepRotating:
      s.Show(KLivenessAction::KeepRotatingYaw);
      s.frameUse = KLFrameUse::Challenge;
      if (score >= s.threshold) s.Succeed(KLFrameUse::Sample);
      return;
    case State::SuccessHold:
      return HoldSuccess(s, seconds);
    case State::FinalCheck:
      return s.Fail();
    default:
      s.frameUse = KLFrameUse::None;
  }
}

void ChooseFrameUse(State& s, const KLLivenessFrame& frame, bool hasMoved) {
  constexpr KInt32 maxSamples = 40;
  if (s.cooldown > 0) {
    s.frameUse = KLFrameUse::None;
    s.cooldown--;
  }
  if (s.hasRestarted || hasMoved) {
    s.frameUse = KLFrameUse::CollectAnew;
    s.samplesTaken = 0;
    s.cooldown = restartCooldown;
  } else if (s.frameUse > KLFrameUse::None &&
             (std::abs(frame.yaw) > 15 || s.elapsed < 0.5f || s.samplesTaken > maxSamples)) {
    s.frameUse = KLFrameUse::None;
  }
  if (hasMoved && s.phase == State::SuccessHold) s.End(KLLivenessResult::Undecided);
}

}  // namespace

void KLActiveLivenessState::Succeed(KLFrameUse use) {
  result = KLLivenessResult::Live;
  successHold = 2;
  phase = SuccessHold;
  frameUse = use;
}

void KLActiveLivenessState::End(KLLivenessResult value) {
  result = value;
  phase = Finished;
}

void KLActiveLivenessState::Fail() {
  const KLLivenessResult limit = CheckLimits();
  frameUse = KLFrameUse::None;
  End(limit != KLLivenessResult::Undecided ? limit : result);
}

KLLivenessResult KLActiveLivenessState::CheckLimits() const {
  return elapsed > maxDuration        ? KLLivenessResult::TooLong
         : waitTime > blinkTimeout    ? KLLivenessResult::BlinkTimeout
         : actionTime > actionTimeout ? KLLivenessResult::ActionTimeout
                                      : KLLivenessResult::Undecided;
}

bool KLActiveLivenessState::IsConvincing() const {
  return !usesNetwork || !isScoreLow || mode == KLivenessMode::PassiveAndActive;
}

void KLActiveLivenessState::ChooseYawTarget() {
  KInt32 target = targetYaw;
  while (std::abs(target - targetYaw) < 10 || std::abs(target) > 20)
    target = (KInt32(KRandomNextLcg64(&random) % 11) - 5) * 5;
  targetYaw = target;
}

void KLActiveLivenessState::SeekTarget() {
  Show(KLivenessAction::RotateYaw);
  if (std::abs(Yaw() - targetYaw) >= 4) return;
  Show(KLivenessAction::Blink);
  waitTime = 0;
  frameUse = KLFrameUse::None;
  phase = Phase::BlinkOnTarget;
}

bool KLActiveLivenessState::HoldTarget(KLBlinkEvent event, KSingle seconds) {
  Show(KLivenessAction::RotateYaw);
  const bool isOnTarget = std::abs(Yaw() - targetYaw) < 10;
  if (isOnTarget && (event == KLBlinkEvent::None || event == KLBlinkEvent::Ended)) {
    Show(KLivenessAction::Blink);
    waitTime += seconds;
    return false;
  }
  waitTime = 0;
  frameUse = KLFrameUse::None;
  if (!isOnTarget) phase = Phase::TurnToTarget;
  return isOnTarget;
}

KResult KLActiveLivenessSetup(KLActiveLivenessState* pState, const KLStreamParams& params) {
  K_NOT_NULL(pState);
  State s;
  s.mode = params.livenessMode;
  s.usesNetwork = params.passiveLiveness;
  s.threshold = KSingle(params.livenessThreshold) / 100;
  s.effectiveThreshold = s.usesNetwork ? s.threshold : s.threshold * s.threshold;
  s.maxDuration = KSingle(params.livenessMaximalDuration / 1000);  // whole ones
  s.blinkTimeout = KSingle(params.livenessBlinkTimeout) / 1000;
  s.actionTimeout = KSingle(params.livenessActionTimeout) / 1000;
  s.targetCount = s.targetsLeft = params.livenessActiveTargetCount;
  s.yawThreshold = params.livenessYawAngleThreshold;
  s.pitchThreshold = params.livenessPitchAngleThreshold;
  s.isActive = s.mode == KLivenessMode::Active || s.mode == KLivenessMode::Custom;
  s.seed = params.livenessSeed ? params.livenessSeed : KUInt64(platform::UniversalTime());
  s.isRepeatable = params.livenessSeed != 0;
  Seed(s);
  if (s.mode == KLivenessMode::Custom)
    K_TRY(KLParseRequestedActions(KStringViewW(params.livenessCustomSequence), s.targetCount, &s.random,
                                  &s.sequence));
  *pState = std::move(s);
  return 0;
}

void KLActiveLivenessUpdate(KLActiveLivenessState* pState, const KLLivenessFrame& frame) {
  State& s = *pState;
  s.actions = KLivenessAction::None;
  s.elapsed += frame.seconds;
  if (s.isRepeatable) Seed(s);
  if (s.IsFinished()) {
    s.frameUse = KLFrameUse::None;
    return;
  }
  if (!FollowFace(s, frame)) return;
  const bool hasMoved = frame.motionLevel >= (s.mode == KLivenessMode::Simple ? 37 : 25) &&
                        s.elapsed >= 0.5f && !IsFarTurned(frame.yaw, frame.pitch) &&
                        !IsFarTurned(s.smoothYaw, s.smoothPitch);
  FollowPose(s, frame);
  if (s.mode == KLivenessMode::PassiveAndActive && !s.isActive &&
      (s.suspicion >= 4 || (s.phase == State::Watch && s.elapsed > 15))) {
    s.isActive = s.hasRestarted = true;
    s.phase = State::Centre;
  }
  const KSingle score = std::max(0.f, frame.passiveScore.value_or(0));
  if (frame.passiveScore && s.mode != KLivenessMode::Simple && (!s.isActive || s.usesNetwork))
    WatchScore(s, score, frame.seconds);
  const KLBlinkEvent event = FollowBlinks(s, frame.blinkEvent, frame.seconds);
  if (hasMoved && s.mode == KLivenessMode::Passive && !s.IsFinished()) {
    s.phase = State::Watch;
    s.result = KLLivenessResult::Undecided;
  }
  CheckTime(s);
  if (hasMoved && s.isActive) {
    s.phase = State::FinalCheck;
    s.result = KLLivenessResult::Spoof;
  }
  if (s.frameUse == KLFrameUse::CollectAnew) s.frameUse = KLFrameUse::None;
  if (s.mode == KLivenessMode::Custom)
    KLRunRequestedActions(s, event, frame.seconds);
  else
    RunPhase(s, event, score, frame.seconds);
  ChooseFrameUse(s, frame, hasMoved);
}
