// Finds speech among noise, hiss and tones in a sound of 8000 Hz: by its pitch, and by its energy once the
// noise is taken out.

#pragma once

#include "biometrics/voices/KSRobustVadModel.h"

struct KSSegment {  // of a sound, in frames of 10 ms, both inclusive
  KInt32 start, end;
};

// A longer sound comes in blocks of 30 seconds at most: `frameOffset` tells where each begins.
KResult KSRobustVadDetect(HKSRobustVadModel hModel, KSingle threshold, std::span<const KSingle> sound,
                          KInt32 frameOffset, KListOf<KSSegment>* pSegments);
