// Sound as WAVE files. Floating-point and integer samples are read, also in the extensible form; the plain
// form is written.

#pragma once

#include "media/sound/KSoundBuffer.h"

// Data that are no WAVE, or of a kind that isn't read, are no failure: *pResult is false, and the stream
// stands where it stood. Afterwards it stands behind the samples.
KResult KSoundBufferReadWave(HKStream hStream, KUInt32 flags, HKSoundBuffer* phSoundBuffer,
                             KBoolean* pResult);
KResult KSoundBufferWriteWave(HKSoundBuffer hSoundBuffer, HKStream hStream, KUInt32 flags);
