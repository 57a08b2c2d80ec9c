#include "media/sound/KWave.h"

#include <cstring>

#include "core/services/streams/KObjectSaving.h"
#include "tests/media/sound/Sounds.h"

namespace {

Bytes Save(HKSoundBuffer hSoundBuffer) {
  KRef<KBuffer> saved;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hSoundBuffer, 0, saved.Out()));
  const auto bytes = KBufferBytes(saved);
  return {bytes.begin(), bytes.end()};
}

KResult Load(const Bytes& bytes, KRef<KSoundBuffer>* pSound, KSizeType* pSize = nullptr) {
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(bytes.size(), buffer.Out()));
  K_TRY(KBufferCopyFrom(buffer, 0, bytes.data(), bytes.size()));
  return KSoundBufferCreateFromMemory(buffer, 0, pSize, pSound->Out());
}

template <class T>
void Put(Bytes& bytes, KSizeType at, T value) {
  std::memcpy(&bytes[at], &value, sizeof value);
}

// With a header of the extensible form in place of the plain one.
Bytes Extensible(const Bytes& plain, KUInt32 channelMask) {
  Bytes bytes = plain;
  const KUInt8 extension[] = {
      22, 0,    16,   0,   KUInt8(channelMask), 0, 0, 0, 1, 0, 0, 0, 0, 0, 16, 0, 0x80, 0, 0, 0xAA,
      0,  0x38, 0x9B, 0x71};
  bytes.insert(bytes.begin() + 36, extension, extension + sizeof extension);
  Put<KUInt32>(bytes, 4, KUInt32(bytes.size() - 8));
  Put<KUInt32>(bytes, 16, 40);
  Put<KUInt16>(bytes, 20, 0xFFFE);
  return bytes;
}

}  // namespace

TEST(KWaveTest, FilesHaveTheseBytes) {
  const Bytes expected = {'R', 'I', 'F', 'F', 52,  0,   0,   0,   'W', 'A', 'V', 'E', 'f', 'm', 't',
                          ' ', 16,  0,   0,   0,   1,   0,   2,   0,   68,  172, 0,   0,   16,  177,
                          2,   0,   4,   0,   16,  0,   'f', 'a', 'c', 't', 4,   0,   0,   0,   1,
                          0,   0,   0,   'd', 'a', 't', 'a', 4,   0,   0,   0,   1,   0,   254, 255};
  const KRef<KSoundBuffer> sound = SoundOf<KInt16>(ksfStereo16S, {1, -2}, 44100);
  const Bytes saved = Save(sound);
  EXPECT_EQ(saved, expected);
  KRef<KSoundBuffer> loaded;
  KSizeType size;
  K_OK(Load(saved, &loaded, &size));
  EXPECT_EQ(size, saved.size());
  EXPECT_EQ(loaded->soundFormat, ksfStereo16S);
  EXPECT_EQ(loaded->sampleRate, 44100);
  EXPECT_EQ(ValuesOf<KInt16>(loaded), ValuesOf<KInt16>(sound));
}

TEST(KWaveTest, OtherFormatsAreSavedAsTheNearest) {
  KRef<KSoundBuffer> loaded;
  K_OK(Load(Save(SoundOf<KUInt8>(ksfMono8U, {0, 128, 255})), &loaded));  // an odd size
  EXPECT_EQ(ValuesOf<KUInt8>(loaded), (Bytes{0, 128, 255}));
  K_OK(Load(Save(SoundOf<KUInt16>(KSoundFormat(0x401001), {0, 65535})), &loaded));
  EXPECT_EQ(loaded->soundFormat, ksfMono16S);
  EXPECT_EQ(ValuesOf<KInt16>(loaded), (std::vector<KInt16>{-32768, 32767}));
  K_OK(Load(Save(SoundOf<KSingle>(ksfStereo32F, {0.25f, -0.5f})), &loaded));
  EXPECT_EQ(ValuesOf<KSingle>(loaded), (std::vector<KSingle>{0.25f, -0.5f}));
}

TEST(KWaveTest, TellsWhatIsNoWave) {
  const Bytes stereo = Save(SoundOf<KInt16>(ksfStereo16S, {1, 2})),
              mono = Save(SoundOf<KInt16>(ksfMono16S, {1}));
  const char* const notWave = "-6 KSoundBuffer reading from non-WAVE stream is not supported";
  const auto with = [](Bytes bytes, KSizeType at, KUInt8 value) {
    bytes[at] = value;
    return bytes;
  };
  const struct {
    Bytes bytes;
    const char* error;
  } cases[] = {
      {{}, notWave},
      {with(stereo, 8, 'X'), notWave},
      {with(stereo, 32, 3), notWave},  // the size of a frame
      {with(stereo, 20, 2), notWave},
      {with(stereo, 22, 0), "-29 WAVE fmt nChannels is zero"},
      {with(stereo, 12, 'X'), "-29 WAVE data chunk without fmt chunk"},
      {with(stereo, 48, 'X'), "-29 WAVE data chunk not found"},
      {with(stereo, 52, 3), "-29 WAVE data chunk contains not whole samples"},
      {with(stereo, 52, 8), "-29 XIFF chunk size is less than expected"},
      {Bytes(stereo.begin(), stereo.end() - 1), "-15 Unexpected end of stream"},
      {Extensible(mono, 1), "-5 Operation is not implemented"},
  };
  KRef<KSoundBuffer> loaded;
  for (const auto& [bytes, error] : cases) K_FAILS(error, Load(bytes, &loaded));
  K_OK(Load(Extensible(mono, 4), &loaded));
  EXPECT_EQ(ValuesOf<KInt16>(loaded), std::vector<KInt16>{1});

  Bytes huge = stereo;  // sizes that no file of this length has
  Put<KUInt32>(huge, 4, K_UINT_MAX);
  Put<KUInt32>(huge, 52, K_UINT_MAX - 99);
  K_FAILS("-15 Unexpected end of stream", Load(huge, &loaded));
}

TEST(KWaveTest, DamagedFilesAreRefusedOrUsable) {
  const Bytes wave = Extensible(Save(SoundOf<KInt16>(ksfStereo16S, {1, 2, 3, 4})), 3);
  KInt32 usable = 0;
  const auto load = [&](const Bytes& bytes) {
    KRef<KSoundBuffer> loaded, again;
    if (Load(bytes, &loaded) < 0) return;
    K_OK(Load(Save(loaded), &again));
    EXPECT_EQ(Save(again), Save(loaded));
    usable++;
  };
  for (KSizeType size = 0; size < wave.size(); size++) load({wave.begin(), wave.begin() + KSSizeType(size)});
  for (KSizeType bit = 0; bit < 8 * wave.size(); bit++) {
    Bytes damaged = wave;
    damaged[bit / 8] ^= KUInt8(1 << bit % 8);
    load(damaged);
  }
  EXPECT_GT(usable, 64);  // at least all that only the samples differ in
}
