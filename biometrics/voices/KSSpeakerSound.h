// The sound as the models of speakers hear it: the band of speech, at 8000 Hz.

#pragma once

#include "core/services/lists/KList.h"

struct KSBandPass {
  struct Section {  // of the second order
    KDouble b0 = 1, b1 = 0, b2 = 0, a1 = 0, a2 = 0;
  };
  static constexpr KInt32 maxSectionCount = 6;

  KInt32 sectionCount = 0;
  Section sections[maxSectionCount];

  KResult Init(KInt32 sampleRate);  // of those that sound usually has
  void Filter(std::span<KDouble> samples) const;
};

// From -1 to 1, so that faint sound stays faint: the detector of speech leaves it out.
KResult KSGetSpeakerSound(KInt32 sampleRate, std::span<const KInt16> samples, KListOf<KSingle>* pSound);
