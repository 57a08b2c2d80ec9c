// Which frames of a sound hold speech, by how their energy changes. A frame has 200 samples of 8000 Hz; one
// begins each 10 ms.

#pragma once

#include "core/services/lists/KList.h"

constexpr KInt32 ksVadHop = 80;

using KSFrameFlags = KListOf<KUInt8>;  // 0 or 1 for each frame

// Calls `action` with the first and the last frame of each run of set flags. One that reaches the last frame
// but one takes the last with it.
template <class Action>
void KSForEachRun(const KSFrameFlags& flags, Action action) {
  KInt32 first = -1;
  for (KInt32 i = 0; i < flags.count; i++) {
    if (first < 0 && flags[i]) first = i;
    const bool isLast = i == flags.count - 1;
    if (first < 0 || (flags[i] && !isLast)) continue;
    action(first, isLast ? i : i - 1);
    first = -1;
  }
}

KResult KSDetectHighEnergyFrames(std::span<const KSingle> sound, KInt32 frameCount, KSFrameFlags* pFlags);
// Where speech may be: around voices, but not around tones that keep their pitch.
KResult KSDetectPitchBlocks(const KSFrameFlags& voiced, std::span<const KSingle> pitch,
                            KSFrameFlags* pBlocks);
KResult KSDetectSpeechFrames(std::span<const KSingle> sound, const KSFrameFlags& voiced,
                             const KSFrameFlags& blocks, KSingle threshold, KSFrameFlags* pSpeech);
