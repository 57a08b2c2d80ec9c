// X-vectors: who speaks, as a network hears it that looks at a tenth of a second at a time and then at how
// all of them vary.

#pragma once

#include "biometrics/voices/KSParamsXVExtract.h"
#include "biometrics/voices/KSSpeakerModel.h"

constexpr KInt32 ksXVectorLength = 200;
constexpr KInt32 ksXVectorInputs16K = 150, ksXVectorInputs8K = 115;  // of each model's first layer

// For KDataFileManagerLoadRecordW.
KResult KSXVectorModel16KLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel);
KResult KSXVectorModel8KLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel);

// Each embedding gets one value more than ksXVectorLength. Sound below 16 kHz leaves the first one empty.
// Without a frame that can be heard, both stay as they are.
KResult KSXVectorExtract(HKSSpeakerModel hModel16K, HKSSpeakerModel hModel8K, const KSParamsXVExtract& params,
                         std::span<const KSSegment> segments, KListOf<KSingle>* pXVector16K,
                         KListOf<KSingle>* pXVector8K, bool* pHasEnough);
