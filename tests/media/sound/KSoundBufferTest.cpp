#include "media/sound/KSoundBuffer.h"

#include <limits>

#include "tests/media/sound/Sounds.h"

namespace {

template <class Dst, class Src>
std::vector<Dst> Convert(KSoundFormat dst, KSoundFormat src, const std::vector<Src>& values) {
  KRef<KSoundBuffer> converted;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KSoundBufferConvert(dst, SoundOf(src, values), 0, converted.Out()));
  return ValuesOf<Dst>(converted);
}

}  // namespace

TEST(KSoundBufferTest, ConvertsValuesToTheNearest) {
  using Shorts = std::vector<KInt16>;
  using Floats = std::vector<KSingle>;
  EXPECT_EQ(Convert<KUInt8>(ksfMono8U, ksfMono16S, Shorts{-32768, 0, 32767}), (Bytes{0, 128, 255}));
  EXPECT_EQ(Convert<KInt16>(ksfMono16S, ksfMono32F, Floats{-7, -1, 0, 1, 7}),
            (Shorts{-32768, -32768, 0, 32767, 32767}));
  EXPECT_EQ(Convert<KInt16>(ksfMono16S, ksfMono32F, Floats{std::numeric_limits<KSingle>::quiet_NaN()}),
            Shorts{0});
  EXPECT_EQ(Convert<KInt16>(ksfMono16S, ksfStereo16S, Shorts{1000, 3000, -5, -5}), (Shorts{2000, -5}));
  EXPECT_EQ(Convert<KInt16>(ksfStereo16S, ksfMono16S, Shorts{7, -9}), (Shorts{7, 7, -9, -9}));

  Shorts all(65536);  // more than the blocks that are converted at a time
  for (int i = 0; i < 65536; i++) all[KSizeType(i)] = KInt16(i - 32768);
  EXPECT_EQ(Convert<KInt16>(ksfMono16S, ksfMono32F, Convert<KSingle>(ksfMono32F, ksfMono16S, all)), all);

  KRef<KSoundBuffer> converted;
  const KRef<KSoundBuffer> threeChannels = SoundOf(KSoundFormat(0x413000), Shorts{1, 2, 3});
  K_FAILS("-6 Undefined sound type read is not supported",
          KSoundBufferConvert(ksfMono16S, threeChannels, 0, converted.Out()));
  K_OK(KSoundBufferGetRange(threeChannels, 0, 1, converted.Out()));
  EXPECT_EQ(ValuesOf<KInt16>(converted), (Shorts{1, 2, 3}));
}

TEST(KSoundBufferTest, GrowsLikeAList) {
  KRef<KSoundBuffer> sound;
  K_OK(KSoundBufferCreate(ksfMono16S, 8000, 0, 0, sound.Out()));
  const auto capacity = [&] {
    KInt32 value;
    EXPECT_EQ(KSoundBufferGetCapacity(sound, &value), 0);
    return value;
  };
  EXPECT_EQ(capacity(), 0);
  K_OK(KSoundBufferAppend(sound, SoundOf<KUInt8>(ksfMono8U, {255})));
  EXPECT_EQ(capacity(), 1024);
  K_OK(KSoundBufferSetLength(sound, 1025));
  EXPECT_EQ(capacity(), 2048);
  EXPECT_EQ(sound->Values<KInt16>()[0], 32767);
  K_OK(KSoundBufferSetLength(sound, 1));
  K_OK(KSoundBufferSetLength(sound, 3));
  EXPECT_EQ(ValuesOf<KInt16>(sound), (std::vector<KInt16>{32767, 0, 0}));
  K_OK(KSoundBufferSetCapacity(sound, 3));
  K_OK(KSoundBufferAppend(sound, sound));  // which moves its frames
  EXPECT_EQ(ValuesOf<KInt16>(sound), (std::vector<KInt16>{32767, 0, 0, 32767, 0, 0}));

  K_FAILS("-12 Requested capacity is less than current length (value)", KSoundBufferSetCapacity(sound, 5));
  K_FAILS("-10 Incompatible sampleRate", KSoundBufferAppend(sound, SoundOf<KUInt8>(ksfMono8U, {1}, 8001)));
  K_FAILS("-8 Overflow occurred", KSoundBufferSetCapacity(SoundOf<double>(ksfMono64F, {}), K_INT_MAX));
  EXPECT_EQ(sound->length, 6);
}

TEST(KSoundBufferTest, CopiesFramesWithinTheLengthsOnly) {
  const KRef<KSoundBuffer> src = SoundOf<KInt16>(ksfMono16S, {1, 2, 3, 4}),
                           dst = SoundOf<KInt16>(ksfStereo16S, {0, 0, 0, 0});
  K_OK(KSoundBufferCopySamples(src, 2, dst, 1, 1));
  EXPECT_EQ(ValuesOf<KInt16>(dst), (std::vector<KInt16>{0, 0, 3, 3}));
  K_OK(KSoundBufferCopySamples(src, 0, src, 1, 3));
  EXPECT_EQ(ValuesOf<KInt16>(src), (std::vector<KInt16>{1, 1, 2, 3}));
  K_FAILS("-10 sampleIndex plus sampleCount is greater that srcSoundBuffer length",
          KSoundBufferCopySamples(src, 3, dst, 0, 2));
  const KInt16 frames[2] = {5, 6};
  K_FAILS("-12 sampleCount is less than zero (sampleCount)",
          KSoundBufferSetSamples(src, ksfMono16S, 8000, 2, frames, sizeof frames, 2, 4, -2, 0));
  K_FAILS("-8 Overflow occurred",
          KSoundBufferSetSamples(src, ksfMono16S, 8000, 2, frames, sizeof frames, 2, 0, K_INT_MAX, 0));
  K_FAILS("-10 srcSamplesSize is less than expected for srcSoundFormat and srcSampleCount (srcSamplesSize)",
          KSoundBufferSetSamples(src, ksfMono16S, 8000, 3, frames, sizeof frames, 0, 0, 1, 0));
}
