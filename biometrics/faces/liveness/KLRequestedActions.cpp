#include "biometrics/faces/liveness/KLRequestedActions.h"

#include <algorithm>
#include <cmath>

#include "core/base/KRandom.h"
#include "core/object/KError.h"

namespace {

using State = KLActiveLivenessState;
using enum KLRequestedAction;

constexpr KInt32 centred = 12;  // degrees

// ---- The text ----

// A word may be cut short, but begins where one of these does.
constexpr std::u16string_view words =
    u"blink,turnLeft,turnRight,turnUp,turnDown,turnWithTargets,delay,keepStill";
struct Word {
  KSizeType place;
  KLRequestedAction action;
};
constexpr Word places[] = {{0, Blink},     {6, TurnLeft},         {15, TurnRight}, {25, TurnUp},
                           {32, TurnDown}, {41, TurnWithTargets}, {57, KeepStill}, {63, KeepStill}};

KResult AddWord(std::u16string_view word, KListOf<KLRequestedAction>* pSequence) {
  const Word* const pWord = std::ranges::find(places, words.find(word), &Word::place);
  if (pWord == std::end(places)) return KErrorReportW(keKeyNotFound, u"Unable to parse liveness description");
  return pSequence->Add(pWord->action);
}

// ---- The actions ----

void AskToCentre(State& s) {
  s.Show(KLivenessAction::TurnToCenter);
  s.targetYaw = s.targetPitch = 0;
  s.frameUse = KLFrameUse::Challenge;
}

bool IsCentred(const State& s) { return std::abs(s.Yaw()) <= centred && std::abs(s.Pitch()) <= centred; }

void Complete(State& s) {
  s.actionStatus = KLActionStatus::Done;
  s.frameUse = KLFrameUse::None;
}

void AwaitBlink(State& s, KLBlinkEvent event, KSingle seconds) {
  if (s.phase == State::ActionCentre) {
    if (!IsCentred(s)) return AskToCentre(s);
    s.Show(KLivenessAction::Blink);
    s.targetYaw = s.targetPitch = 0;  // no more those of a turn before
    s.frameUse = KLFrameUse::Challenge;
    s.phase = State::ActionBlink;
    return;
  }
  const bool isPosed =
      std::abs(s.Yaw() - s.targetYaw) <= centred && std::abs(s.Pitch() - s.targetPitch) <= centred;
  if (isPosed && (event == KLBlinkEvent::None || event == KLBlinkEvent::Ended)) {
    s.Show(KLivenessAction::Blink);
    s.frameUse = KLFrameUse::Challenge;
    s.waitTime += seconds;
    return;
  }
  s.waitTime = 0;
  s.frameUse = KLFrameUse::None;
  s.phase = State::ActionCentre;
  if (isPosed)
    s.actionStatus = KLActionStatus::Done;
  else
    s.Show(KLivenessAction::TurnToCenter);
}

struct Axis {
  KInt32 angle, target, threshold;

  bool IsReached() const { return target > 0 ? angle >= target : angle <= target; }
  KSingle Excess(KInt32 from) const { return KSingle(std::abs(angle - from) - 8) / KSingle(threshold); }
};

void ShowTurn(State& s) {
  s.Show(s.targetYaw > 0     ? KLivenessAction::TurnRight
         : s.targetYaw < 0   ? KLivenessAction::TurnLeft
         : s.targetPitch > 0 ? KLivenessAction::TurnUp
                             : KLivenessAction::TurnDown);
}

void FollowTurn(State& s, KSingle seconds) {
  s.frameUse = KLFrameUse::None;
  s.actionTime += seconds;
  const Axis yaw{s.Yaw(), s.targetYaw, s.yawThreshold}, pitch{s.Pitch(), s.targetPitch, s.pitchThreshold};
  const auto& [turned, other] = s.targetYaw != 0 ? std::pair(yaw, pitch) : std::pair(pitch, yaw);
  if (turned.IsReached()) {
    s.Show(KLivenessAction::TurnToCenter);
    s.actionTime = 0;
    s.phase = State::ActionTurnBack;
    return;
  }
  ShowTurn(s);
  const bool isOpposite = turned.angle * turned.target < 0;
  if ((isOpposite && turned.Excess(turned.target) > 2 - s.threshold) ||
      other.Excess(0) > 1.2f - s.threshold) {
    s.result = KLLivenessResult::WrongTurn;
    s.phase = State::FinalCheck;
  }
}

void Turn(State& s, KLRequestedAction action, KSingle seconds) {
  constexpr KInt32 lowestPitch = -15;
  if (s.phase == State::ActionTurn) return FollowTurn(s, seconds);
  const bool isYaw = action == TurnRight || action == TurnLeft;
  if (std::abs(s.Yaw()) > (isYaw ? centred : s.yawThreshold) ||
      std::abs(s.Pitch()) > (isYaw ? s.pitchThreshold : centred))
    return AskToCentre(s);
  if (s.phase == State::ActionTurnBack) {
    s.actionTime = 0;
    return Complete(s);
  }
  s.targetYaw = action == TurnRight ? s.yawThreshold : action == TurnLeft ? -s.yawThreshold : 0;
  s.targetPitch = action == TurnUp     ? s.pitchThreshold
                  : action == TurnDown ? std::max(-s.pitchThreshold, lowestPitch)
                                       : 0;
  s.frameUse = KLFrameUse::Challenge;
  s.phase = State::ActionTurn;
  ShowTurn(s);
}

void KeepStillFor(State& s, KSingle seconds) {
  s.Show(KLivenessAction::KeepStill);
  s.keepStillTime += seconds;
  if (s.keepStillTime > 0.5f) s.actionStatus = KLActionStatus::Done;
}

void FinishRun(State& s) {
  if (s.phase == State::SuccessHold) {
    s.frameUse = s.successHold > 0 ? KLFrameUse::Sample : KLFrameUse::None;
    s.phase = State::Finished;
  } else if (s.phase == State::ActionCentre) {
    if (!IsCentred(s)) return AskToCentre(s);
    s.frameUse = KLFrameUse::None;
    s.phase = State::FinalCheck;
  } else if (s.IsConvincing()) {  // else there is time for it
    s.Succeed(KLFrameUse::None);
  }
}

void Start(State& s, KLRequestedAction action) {
  s.actionStatus = KLActionStatus::Running;
  s.phase = action == KeepStill         ? State::ActionKeepStill
            : action == TurnWithTargets ? State::TurnToTarget
                                        : State::ActionCentre;
  s.waitTime = s.keepStillTime = 0;
  if (action == TurnWithTargets) s.ChooseYawTarget();
}

void Run(State& s, KLRequestedAction action, KLBlinkEvent event, KSingle seconds) {
  switch (action) {
    case Centre:
      return IsCentred(s) ? Complete(s) : AskToCentre(s);
    case Finish:
      return FinishRun(s);
    case Blink:
      return AwaitBlink(s, event, seconds);
    case TurnRight:
    case TurnLeft:
    case TurnUp:
    case TurnDown:
      return Turn(s, action, seconds);
    case TurnWithTargets:
      if (s.phase == State::TurnToTarget)
        s.SeekTarget();
      else if (s.HoldTarget(event, seconds))
        s.actionStatus = KLActionStatus::Done;
      return;
    case KeepStill:
      return KeepStillFor(s, seconds);
  }
}

}  // namespace

KResult KLParseRequestedActions(std::u16string_view text, KInt32 randomCount, KUInt64* pRandom,
                                KListOf<KLRequestedAction>* pSequence) {
  K_TRY(pSequence->Add(Centre));
  if (text.size() <= 1) {
    for (KInt32 i = 0; i < randomCount; i++)
      K_TRY(pSequence->Add(KLRequestedAction((KRandomNextLcg64(pRandom) & 3) | KUInt32(TurnRight))));
  } else {
    for (KSizeType begin = 0, end; begin <= text.size(); begin = end + 1) {
      end = std::min(text.find(u',', begin), text.size());
      K_TRY(AddWord(text.substr(begin, end - begin), pSequence));
    }
  }
  return pSequence->Add(Finish);
}

void KLRunRequestedActions(State& s, KLBlinkEvent event, KSingle seconds) {
  if (s.IsFinished()) return;
  if (s.result < KLLivenessResult::Undecided) return s.Fail();
  if (s.actionStatus == KLActionStatus::Running) Run(s, s.sequence[s.actionIndex], event, seconds);
  if (s.IsFinished() || s.result < KLLivenessResult::Undecided) return;
  if (s.actionStatus == KLActionStatus::Done) {
    s.actionIndex++;
    s.actionStatus = KLActionStatus::NotStarted;
  }
  if (s.actionStatus != KLActionStatus::NotStarted) return;
  Start(s, s.sequence[s.actionIndex]);
  Run(s, s.sequence[s.actionIndex], event, seconds);
}
