// Who speaks, whatever is said.

#pragma once

#include "biometrics/model/KSRecord.h"
#include "biometrics/voices/KSParams.h"

// Gives the record the embeddings of all models that the settings ask for. Without enough speech in the sound
// there are none.
KResult KSAddSpeakerFeatures(const KSParamsExtract& params, KInt32 sampleRate,
                             std::span<const KInt16> samples, HKSRecord hRecord, bool* pHasEnough);
