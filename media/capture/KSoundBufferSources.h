// Sound from whatever holds it: WAVE files, all others that the media framework plays (rarer kinds of WAVE
// among them), and the samples that sources deliver.

#pragma once

#include "media/capture/KAudioFormat.h"
#include "media/sound/KSoundBuffer.h"

KResult KSoundBufferCreateFromFile(const KText& fileName, KUInt32 flags, HKSoundBuffer* phSoundBuffer);
KResult KSoundBufferCreateFromStream(HKStream hStream, const KText& fileName, KUInt32 flags,
                                     HKSoundBuffer* phSoundBuffer);  // without a name only WAVE
KResult KSoundBufferCreateFromAudioFormat(HKAudioFormat hFormat, const void* pSample, KSizeType sampleSize,
                                          HKSoundBuffer* phSoundBuffer);  // PCM and Float
