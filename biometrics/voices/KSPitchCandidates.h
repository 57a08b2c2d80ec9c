// Which pitches the harmonics in a sound speak for.

#pragma once

#include "biometrics/voices/KSRobustVadModel.h"

struct KSPitchCandidates {  // in 10 ms of a sound
  static constexpr KInt32 count = 3;

  KSingle frequencies[count], amplitudes[count];  // the strongest first; 0: there are no more
  KSingle power;  // of the whole spectrum, once the block is as loud as speech
};

// Of a sound of 8000 Hz; each frame begins 80 samples after the one before.
KResult KSFindPitchCandidates(HKSRobustVadModel hModel, std::span<const KSingle> sound,
                              KListOf<KSPitchCandidates>* pFrames);

struct KSPeak {
  KInt32 position;
  KSingle value;
};
// Those that no higher one is close to, by position. A level one is where its middle is.
KResult KSFindPeaks(std::span<const KSingle> values, KListOf<KSPeak>* pPeaks);
