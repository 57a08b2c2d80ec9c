// Asks a person in front of a camera for what a picture can't do, and judges from frame to frame whether it
// is done: look here, blink, turn the head.
//
//   KLActiveLivenessState run;
//   K_TRY(KLActiveLivenessSetup(&run, params));
//   while (!run.IsFinished()) KLActiveLivenessUpdate(&run, frame);  // and show run.actions

#pragma once

#include <optional>

#include "biometrics/faces/points/KLParams.h"
#include "core/services/lists/KList.h"

enum class KLBlinkEvent : KInt32 {
  EyesCovered = -2,
  Ended = -1,
  None = 0,
  Began = 1,
};

struct KLLivenessFrame {
  bool hasFace = false;
  bool isElsewhere = false;             // too far from the last one to be the same face
  std::optional<KSingle> passiveScore;  // 0 to 1; none: nothing has judged the face yet
  KLBlinkEvent blinkEvent = KLBlinkEvent::None;
  KSingle yaw = 0, pitch = 0;  // degrees
  KInt32 motionLevel = 0;      // 0 to 255
  KSingle seconds = 0;         // since the frame before
};

enum class KLLivenessResult : KInt32 {
  Undecided = 0,
  Live = 1,
  BlinkTimeout = -1,
  TooLong = -2,
  TooManyBlinks = -4,
  BadImage = -5,
  ActionTimeout = -6,
  WrongTurn = -7,
  Spoof = -8,
};

enum class KLFrameUse : KInt32 {  // for who makes templates of the frames
  CollectAnew = -1,               // those taken so far may show somebody else
  None = 0,
  Sample = 1,
  Challenge = 2,
};

enum class KLRequestedAction : KInt32 {
  Centre = 1,
  Finish = 2,
  Blink = 3,
  TurnRight = 4,  // these four are drawn by lot
  TurnLeft = 5,
  TurnUp = 6,
  TurnDown = 7,
  TurnWithTargets = 8,
  KeepStill = 9,
};
enum class KLActionStatus { NotStarted, Running, Done };

struct KLActiveLivenessState {
  enum Phase {
    Begin,
    Watch,  // the passive score
    RandomWait,
    AwaitBlink,
    Confirm,
    Evaluate,
    Centre,
    NextTarget,
    TurnToTarget,
    BlinkOnTarget,
    FinalCentre,
    KeepRotating,
    ActionCentre,  // these of a sequence of actions
    ActionTurn,
    ActionTurnBack,
    ActionBlink,
    ActionKeepStill,
    FinalCheck,
    SuccessHold,  // in which the frames for the template are taken
    Finished,
  };

  // The settings
  KLivenessMode mode = KLivenessMode::None;
  bool usesNetwork = true;  // which gives the passive score
  KSingle threshold = 0, effectiveThreshold = 0;
  KSingle maxDuration = 0, blinkTimeout = 0, actionTimeout = 0;  // seconds, as all times here
  KInt32 targetCount = 0;
  KInt32 yawThreshold = 0, pitchThreshold = 0;  // degrees, as all angles here
  KUInt64 seed = 0;
  bool isRepeatable = false;            // each frame begins with the seed
  KListOf<KLRequestedAction> sequence;  // of the mode Custom

  // What a frame leads to
  Phase phase = Begin;
  KLLivenessResult result = KLLivenessResult::Undecided;
  KLFrameUse frameUse = KLFrameUse::None;
  KLivenessAction actions = KLivenessAction::None;  // to be shown
  KInt32 targetYaw = 0, targetPitch = 0;
  KSingle smoothYaw = 0, smoothPitch = 0;
  bool isActive = false;       // something is asked for
  bool hasRestarted = false;   // for the caller, who clears these two
  bool resetsPassive = false;  // the passive measure is to begin anew
  KInt32 samplesTaken = 0;     // which the caller counts

  bool IsFinished() const { return phase == Finished; }
  bool HasLostFace() const {  // for longer than tracking fails now and then, or a picture can be held up
    constexpr KSingle moment = 0.2f;
    return awayTime > moment;
  }
  KInt32 Yaw() const { return KInt32(smoothYaw); }  // in whole degrees
  KInt32 Pitch() const { return KInt32(smoothPitch); }
  KSingle BlinkRate() const { return KSingle(blinkCount) / (elapsed + 0.1f); }  // a second

  // For those who write what the person is asked for.
  void Show(KLivenessAction action) { actions = actions | action; }
  void Succeed(KLFrameUse use);
  void End(KLLivenessResult value);
  void Fail();                           // for the limit that was exceeded, else for the result
  KLLivenessResult CheckLimits() const;  // Undecided: there is time left
  bool IsConvincing() const;             // what the person did counts only for a face that looks alive
  void ChooseYawTarget();                // another one
  void SeekTarget();
  bool HoldTarget(KLBlinkEvent event, KSingle seconds);  // true: done

  // What it remembers between frames
  KUInt64 random = 0;
  KSingle elapsed = 0, awayTime = 0;
  KInt32 cooldown = 5;  // frames
  KSingle successHold = 0;
  bool isScoreHigh = false, isScoreLow = true;
  KSingle highTime = 0, lowTime = 0;
  KInt32 suspicion = 0;  // how often the score stayed low
  KInt32 blinkCount = 0;
  KSingle sinceBlink = 3;
  KSingle waitTime = 0, randomWait = 0, confirmTime = 0, actionTime = 0, keepStillTime = 0;
  KInt32 targetsLeft = 0;
  KInt32 actionIndex = 0;  // in the sequence
  KLActionStatus actionStatus = KLActionStatus::NotStarted;
};

KResult KLActiveLivenessSetup(KLActiveLivenessState* pState, const KLStreamParams& params);
void KLActiveLivenessUpdate(KLActiveLivenessState* pState, const KLLivenessFrame& frame);
