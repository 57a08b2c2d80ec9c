// Frames of sound, one after the other, in one format and at one rate. It grows like a list, and converts
// what is put into it.

#pragma once

#include "media/sound/KSoundFormatConversion.h"

struct KStream;
using HKStream = KStream*;

struct KSoundBuffer final : KObject {
  KSoundFormat soundFormat;
  KInt32 sampleRate = 0;            // frames a second
  KRef<KArray> minValue, maxValue;  // of each channel
  KInt32 length = 0;                // frames in use
  KRef<KBuffer> samples;            // with room for more

  KResult Clone(HKObject* phClone) override;
  KResult Save(KStream* hStream, KUInt32 saveFlags) override;  // as a WAVE file

  template <class T>
  std::span<T> Values() const {  // of all channels; T is what the format says
    return {static_cast<T*>(samples->ptr), KSizeType(length) * KSampleFormatGetChannelCount(soundFormat)};
  }
};
using HKSoundBuffer = KSoundBuffer*;
K_DECLARE_TYPE(KSoundBuffer);

// Flags are for callers that pass them on; nothing here has a use for them.
KResult KSoundBufferCreate(KSoundFormat soundFormat, KInt32 sampleRate, KInt32 sampleCount, KUInt32 flags,
                           HKSoundBuffer* phSoundBuffer);  // silent, where 0 is silence
KResult KSoundBufferCreateFromSamples(KSoundFormat soundFormat, KInt32 sampleRate, KInt32 sampleCount,
                                      const void* pSamples, KSizeType samplesSize, KUInt32 flags,
                                      HKSoundBuffer* phSoundBuffer);
KResult KSoundBufferCreateFromSamplesBuffer(KSoundFormat soundFormat, KInt32 sampleRate,
                                            KInt32 srcSampleCount, HKBuffer hSamples, KInt32 sampleIndex,
                                            KInt32 sampleCount, KUInt32 flags, HKSoundBuffer* phSoundBuffer);

// A WAVE file (others: media/capture/KSoundBufferSources.h). pSize tells how much of the buffer was read,
// also when that fails.
KResult KSoundBufferCreateFromMemory(HKBuffer hBuffer, KUInt32 flags, KSizeType* pSize,
                                     HKSoundBuffer* phSoundBuffer);

KResult KSoundBufferConvert(KSoundFormat dstSoundFormat, HKSoundBuffer hSrcSoundBuffer, KUInt32 flags,
                            HKSoundBuffer* phSoundBuffer);
KResult KSoundBufferConvertRange(KSoundFormat dstSoundFormat, HKSoundBuffer hSrcSoundBuffer,
                                 KInt32 sampleIndex, KInt32 sampleCount, KUInt32 flags,
                                 HKSoundBuffer* phSoundBuffer);
KResult KSoundBufferGetRange(HKSoundBuffer hSoundBuffer, KInt32 sampleIndex, KInt32 sampleCount,
                             HKSoundBuffer* phResultSoundBuffer);

KResult KSoundBufferAppend(HKSoundBuffer hSoundBuffer, HKSoundBuffer hOther);
KResult KSoundBufferAppendSamples(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat,
                                  KInt32 srcSampleRate, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                  KInt32 srcSampleCount, const void* pSrcSamples, KSizeType srcSamplesSize,
                                  KUInt32 flags);

// Over frames that are there; lengths stay.
KResult KSoundBufferCopySamples(HKSoundBuffer hSrcSoundBuffer, KInt32 sampleIndex,
                                HKSoundBuffer hDstSoundBuffer, KInt32 dstSampleIndex, KInt32 sampleCount);
KResult KSoundBufferSetSamples(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat, KInt32 srcSampleRate,
                               KInt32 srcSampleCount, const void* pSrcSamples, KSizeType srcSamplesSize,
                               KInt32 srcSampleIndex, KInt32 dstSampleIndex, KInt32 sampleCount,
                               KUInt32 flags);
KResult KSoundBufferSetSamplesFromBuffer(HKSoundBuffer hSoundBuffer, KSoundFormat srcSoundFormat,
                                         KInt32 srcSampleRate, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                         KInt32 srcSampleCount, HKBuffer hSrcSamples, KInt32 srcSampleIndex,
                                         KInt32 dstSampleIndex, KInt32 sampleCount, KUInt32 flags);

KResult KSoundBufferCreateConversion(HKSoundBuffer hSoundBuffer, KSoundFormat dstSoundFormat,
                                     HKArray hDstMinValue, HKArray hDstMaxValue, KUInt32 flags,
                                     HKSoundFormatConversion* phConversion);

KResult KSoundBufferGetSoundFormat(HKSoundBuffer hSoundBuffer, KSoundFormat* pValue);
KResult KSoundBufferGetSampleRate(HKSoundBuffer hSoundBuffer, KInt32* pValue);
KResult KSoundBufferGetMinValue(HKSoundBuffer hSoundBuffer, HKArray* phValue);
KResult KSoundBufferSetMinValue(HKSoundBuffer hSoundBuffer, HKArray hValue);  // NULL: the format's
KResult KSoundBufferGetMaxValue(HKSoundBuffer hSoundBuffer, HKArray* phValue);
KResult KSoundBufferSetMaxValue(HKSoundBuffer hSoundBuffer, HKArray hValue);
KResult KSoundBufferGetLength(HKSoundBuffer hSoundBuffer, KInt32* pValue);
KResult KSoundBufferSetLength(HKSoundBuffer hSoundBuffer, KInt32 value);
KResult KSoundBufferGetCapacity(HKSoundBuffer hSoundBuffer, KInt32* pValue);
KResult KSoundBufferSetCapacity(HKSoundBuffer hSoundBuffer, KInt32 value);
KResult KSoundBufferGetSamplesSize(HKSoundBuffer hSoundBuffer, KSizeType* pValue);  // with the room for more
KResult KSoundBufferGetSamplesPtr(HKSoundBuffer hSoundBuffer, void** pValue);
