// The weights of a model that tells speakers apart: arrays, one after another in a record of a data file.

#pragma once

#include "core/object/KBuffer.h"
#include "core/services/lists/KList.h"
#include "core/services/streams/KBinaryReader.h"

struct KSSpeakerModel final : KObject {
  KRef<KBuffer> payload;
  KListOf<std::span<const KSingle>> arrays;
};
using HKSSpeakerModel = KSSpeakerModel*;
K_DECLARE_TYPE(KSSpeakerModel);

KResult KSSpeakerModelLoad(HKBinaryReader hReader, KUInt32 payloadSize, std::span<const KInt32> counts,
                           HKSSpeakerModel* phModel);

// What a model says of a voice: `count` values of length 1, and the length that they had. A voice of which
// nothing is known has zeros and a length that no other one has.
KResult KSNormaliseEmbedding(std::span<const KSingle> values, bool isKnown, KListOf<KSingle>* pEmbedding);

// output = bias + weights * input, for a single input.
KResult KSApplyWeights(std::span<const KSingle> weights, std::span<const KSingle> bias,
                       std::span<const KSingle> input, KListOf<KSingle>* pOutput);
