// Where a sound of 8000 Hz is voiced, and at which pitch.

#pragma once

#include "biometrics/voices/KSRobustVadModel.h"

struct KSPitchFrame {  // 10 ms
  KSingle voicing;     // how likely it is voiced; no number in silence
  KSingle pitch;       // Hz; 0: none
};

KResult KSTrackPitch(HKSRobustVadModel hModel, std::span<const KSingle> sound, KListOf<KSPitchFrame>* pTrack);
