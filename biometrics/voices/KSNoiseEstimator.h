// How strong the noise under a voice is: in each band the weakest moments of the last 1.5 seconds tell.

#pragma once

#include "core/services/lists/KList.h"

constexpr KInt32 ksNoiseBinCount = 129;  // of a frame of 256 samples; one begins each 16 ms

// `power` and `noise` have a row of bins for each frame. The estimate learns nothing from the frames that
// `isLoud` marks, from those that hiss, nor from the first ones of a sound that begins with a voice.
KResult KSEstimateNoisePsd(std::span<const KSingle> power, std::span<const KUInt8> isLoud, bool beginsVoiced,
                           std::span<KSingle> noise);
