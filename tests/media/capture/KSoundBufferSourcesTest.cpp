#include "media/capture/KSoundBufferSources.h"

#include "core/services/streams/KFileStream.h"
#include "tests/media/capture/Films.h"
#include "tests/media/sound/Sounds.h"

TEST(KSoundBufferSourcesTest, ReadsFilesThatAreNoWave) {
  const Films films;
  KRef<KSoundBuffer> sound;
  const std::string music = films.Make("music.mp3", "-f lavfi -i sine=duration=1:sample_rate=44100 -ac 1");
  K_OK(KSoundBufferCreateFromFile(music, 0, sound.Out()));
  EXPECT_EQ(sound->soundFormat, ksfMono16S);
  EXPECT_EQ(sound->sampleRate, 44100);
  EXPECT_NEAR(sound->length, 44100, 3000);

  const std::string wave = films.Make("sound.wav", "-f lavfi -i sine=duration=1:sample_rate=8000 -ac 1");
  K_OK(KSoundBufferCreateFromFile(wave, 0, sound.Out()));
  EXPECT_EQ(sound->length, 8000);

  KRef<KFileStream> stream;
  K_OK(KFileStreamCreateWithAccess(music, KFileMode::Open, KFileAccess::Read, stream.Out()));
  K_FAILS("-6 KSoundBuffer reading from non-WAVE stream is not supported",
          KSoundBufferCreateFromStream(stream, nullptr, 0, sound.Out()));
}

TEST(KSoundBufferSourcesTest, ReadsRareKindsOfWaveFiles) {
  const Films films;
  const std::string sine = "-f lavfi -i sine=duration=1:sample_rate=8000 ";
  KRef<KSoundBuffer> sound;
  const struct {
    std::string path;
    KSoundFormat format;
  } files[] = {
      {films.Make("fine.wav", sine + "-c:a pcm_s24le"), ksfMono16S},
      {films.Make("streamed.wav", sine + "-f wav - | cat >"), ksfMono16S},
      {films.Make("four.wav", sine + "-ac 4"), ksfStereo16S},
  };
  for (const auto& [path, format] : files) {
    K_OK(KSoundBufferCreateFromFile(path, 0, sound.Out()));
    EXPECT_EQ(sound->soundFormat, format) << path;
    EXPECT_EQ(sound->length, 8000) << path;
  }
  K_FAILS("-15 Unexpected end of stream",
          KSoundBufferCreateFromFile(films.Cut(films.Make("whole.wav", sine), 0.5), 0, sound.Out()));
  K_FAILS("-29 WAVE fmt chunk not found",
          KSoundBufferCreateFromFile(films.Write("empty.wav", {"RIFF\4\0\0\0WAVE", 12}), 0, sound.Out()));
}

TEST(KSoundBufferSourcesTest, TakesSamplesOfAFormat) {
  const KInt16 samples[] = {1, -2, 3, -4};
  KRef<KAudioFormat> format;
  KRef<KSoundBuffer> sound;
  K_OK(KAudioFormatCreate(format.Out()));
  format->channelCount = 2;
  format->bitsPerChannel = 16;
  format->sampleRate = 8000;
  K_FAILS("-6 The specified audio format is not supported",
          KSoundBufferCreateFromAudioFormat(format, samples, 8, sound.Out()));
  format->mediaSubtype = kasPcm;
  K_OK(KSoundBufferCreateFromAudioFormat(format, samples, 7, sound.Out()));
  EXPECT_EQ(ValuesOf<KInt16>(sound), (std::vector<KInt16>{1, -2}));  // the second frame isn't whole
  format->channelCount = 3;
  K_FAILS("-5 Operation is not implemented",
          KSoundBufferCreateFromAudioFormat(format, samples, 8, sound.Out()));
}
