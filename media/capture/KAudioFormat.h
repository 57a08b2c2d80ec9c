// The format of a stream of sound.

#pragma once

#include "media/capture/KMediaFormat.h"

enum : KUInt32 { kasPcm = 1, kasFloat = 3 };  // audio subtypes that sound buffers hold

struct KAudioFormat final : KMediaFormat {
  KInt32 channelCount = 0, sampleRate = 0, bitsPerChannel = 0;

  KAudioFormat() { mediaType = KMediaType::Audio; }
  KResult IsCompatibleWith(HKMediaFormat hOtherFormat, bool exact, KBoolean* pResult) override;
  KResult ToString(HKString hFormat, HKString* phValue) override;  // PCM, 2 channel, 16 bit, 44100 Hz
};
using HKAudioFormat = KAudioFormat*;
K_DECLARE_TYPE(KAudioFormat);

KResult KAudioFormatCreate(HKAudioFormat* phAudioFormat);
KResult KAudioFormatGetChannelCount(HKAudioFormat hAudioFormat, KInt32* pValue);
KResult KAudioFormatSetChannelCount(HKAudioFormat hAudioFormat, KInt32 value);
KResult KAudioFormatGetSampleRate(HKAudioFormat hAudioFormat, KInt32* pValue);  // frames a second
KResult KAudioFormatSetSampleRate(HKAudioFormat hAudioFormat, KInt32 value);
KResult KAudioFormatGetBitsPerChannel(HKAudioFormat hAudioFormat, KInt32* pValue);
KResult KAudioFormatSetBitsPerChannel(HKAudioFormat hAudioFormat, KInt32 value);
