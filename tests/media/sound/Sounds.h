// Short sounds for tests.

#pragma once

#include <vector>

#include "media/sound/KSoundBuffer.h"
#include "tests/KTest.h"

using Bytes = std::vector<KUInt8>;

template <class T>
KRef<KSoundBuffer> SoundOf(KSoundFormat format, const std::vector<T>& values, KInt32 sampleRate = 8000) {
  KRef<KSoundBuffer> sound;
  const KSizeType size = values.size() * sizeof(T);
  EXPECT_PRED_FORMAT1(KTestSucceeded,
                      KSoundBufferCreateFromSamples(
                          format, sampleRate, KInt32(size / KSizeType(KSoundFormatGetFrameSize(format))),
                          values.data(), size, 0, sound.Out()));
  return sound;
}

template <class T>
std::vector<T> ValuesOf(HKSoundBuffer hSoundBuffer) {
  const auto values = hSoundBuffer->Values<T>();
  return {values.begin(), values.end()};
}
