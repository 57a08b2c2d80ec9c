// Who speaks, as residual networks see it in pictures of the spectrum.

#pragma once

#include "biometrics/voices/KSParamsXVExtract.h"
#include "biometrics/voices/KSSpeakerModel.h"
#include "knet/KNet.h"

constexpr KInt32 ksResnetLength = 128;

// The layers behind the networks. For KDataFileManagerLoadRecordW.
KResult KSResnetModel16kBELoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel);
KResult KSResnetModel8kBELoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel);

// The frames of one segment after another, mostly cut or widened to a multiple of 16.
KResult KSSelectVoicedFrames(std::span<const KSSegment> segments, KInt32 frameCount,
                             KListOf<KInt32>* pFrames);

struct KSResnet {
  KRef<KNet> net;
  KRef<KSSpeakerModel> backEnd;
};
// Each embedding gets one value more than ksResnetLength. Sound below 16 kHz leaves the first one empty.
KResult KSResnetExtract(const KSResnet& resnet16K, const KSResnet& resnet8K, const KSParamsXVExtract& params,
                        std::span<const KSSegment> segments, KListOf<KSingle>* pEmbedding16K,
                        KListOf<KSingle>* pEmbedding8K);
