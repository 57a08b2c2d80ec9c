// Sound as WAVE files. Floating-point and integer samples are read, also in the extensible form; the plain
// form is written.

#pragma once

#include "media/sound/KSoundBuffer.h"

// For data that are no WAVE, or of a kind that isn't read, *pResult is false, and the stream stands where it
// stood; without pResult they are a failure. Afterwards it stands behind the samples.
KResult KSoundBufferReadWave(HKStream hStream, KUInt32 flags, HKSoundBuffer* phSoundBuffer,
                             KBoolean* pResult);
KResult KSoundBufferWriteWave(HKSoundBuffer hSoundBuffer, HKStream hStream, KUInt32 flags);
