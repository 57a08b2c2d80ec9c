// Takes the noise out of a sound of 8000 Hz.

#pragma once

#include "core/services/lists/KList.h"

// `isLoud` marks the frames of 16 ms that are loud without a voice. After the last whole frame comes silence.
KResult KSEnhanceSpeech(std::span<const KSingle> sound, std::span<const KUInt8> isLoud, bool beginsVoiced,
                        KListOf<KSingle>* pEnhanced);
