// A sample format whose samples are frames of sound: a value for each channel, side by side.

#pragma once

#include "media/image/KChannelRange.h"

K_ENUM(KSoundType, "KST", Undefined = 0, Mono = 1, Stereo = 2);

struct KSoundFormat : KSampleFormat {
  constexpr KSoundFormat() = default;
  constexpr explicit KSoundFormat(KUInt32 c) : KSampleFormat(c) {}
};
K_DECLARE_TYPE(KSoundFormat);

inline constexpr KSoundFormat  // those that most code is about
    ksfMono8U{0x00301001},
    ksfMono16S{0x00411001}, ksfMono32F{0x00521001}, ksfMono64F{0x00621001}, ksfStereo8U{0x00302002},
    ksfStereo16S{0x00412002}, ksfStereo32F{0x00522002};

constexpr KSoundType KSoundFormatGetSoundType(KSoundFormat soundFormat) {
  return KSoundType(KSampleFormatGetSampleType(soundFormat));
}
constexpr KInt32 KSoundFormatGetFrameSize(KSoundFormat soundFormat) {  // bytes
  return KSampleFormatGetBytesPerPixel(soundFormat);
}

bool KSoundFormatIsValid(KSoundFormat soundFormat);
KResult KSoundFormatCreate(KSoundType soundType, KInt32 channelCount, KChannelFormat channelFormat,
                           KInt32 bitsPerChannel, KSoundFormat* pValue);  // mono or stereo
KResult KSoundFormatGetSamplesSize(KSoundFormat soundFormat, KInt32 length, KSizeType* pValue);
KResult KSoundFormatToString(KSoundFormat soundFormat, const KText& format, HKString* phValue);

// The ends between which the channels run: the given ones as values of the channels' type, or the format's.
KResult KSoundFormatCreateMinValue(HKArray* phDstMinValue, HKArray hSrcMinValue, KSoundFormat soundFormat);
KResult KSoundFormatCreateMaxValue(HKArray* phDstMaxValue, HKArray hSrcMaxValue, KSoundFormat soundFormat);
