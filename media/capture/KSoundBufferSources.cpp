#include "media/capture/KSoundBufferSources.h"

#include "core/object/KErrorAside.h"
#include "core/services/streams/KFileStream.h"
#include "media/capture/KMediaReader.h"
#include "media/sound/KWave.h"

// While a sound grows it is copied again and again, which takes as long as decoding it.
static void MakeRoom(HKMediaReader hReader, HKSoundBuffer hSoundBuffer) {
  KTimeSpan length;
  if (KMediaReaderGetLength(hReader, &length) < 0) return;
  const double expected = double(length.ticks) / KTicksPerSecond * hSoundBuffer->sampleRate;
  constexpr double most = 3600.0 * 48000;  // files may tell anything
  const KErrorAside aside;
  if (expected > hSoundBuffer->length && expected < most)
    (void)KSoundBufferSetCapacity(hSoundBuffer, KInt32(expected) + hSoundBuffer->length);
}

static KResult ReadMedia(const KText& fileName, HKSoundBuffer* phSoundBuffer) {
  KRef<KMediaSource> source;
  KRef<KMediaReader> reader;
  KRef<KSoundBuffer> sound, next;
  K_TRY(KMediaSourceCreateFromFile(fileName, 0, source.Out()));
  K_TRY(KMediaReaderCreate(source, KMediaType::Audio, 0, reader.Out()));
  K_TRY(KMediaReaderStart(reader));
  K_TRY(KMediaReaderReadAudioSample(reader, nullptr, nullptr, sound.Out()));
  if (!sound) return KErrorReportW(keFailed, u"There is no audio stream in the media source");
  MakeRoom(reader, sound);
  for (;;) {
    K_TRY(KMediaReaderReadAudioSample(reader, nullptr, nullptr, next.Out()));
    if (!next) break;
    K_TRY(KSoundBufferAppend(sound, next));
  }
  K_TRY(KMediaReaderStop(reader));
  *phSoundBuffer = sound.Detach();
  return 0;
}

KResult KSoundBufferCreateFromFile(const KText& fileName, KUInt32 flags, HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(phSoundBuffer);
  KRef<KFileStream> stream;
  K_TRY(KFileStreamCreateWithAccess(fileName, KFileMode::Open, KFileAccess::Read, stream.Out()));
  return KSoundBufferCreateFromStream(stream, fileName, flags, phSoundBuffer);
}

KResult KSoundBufferCreateFromStream(HKStream hStream, const KText& fileName, KUInt32 flags,
                                     HKSoundBuffer* phSoundBuffer) {
  if (KStringIsNullOrEmpty(fileName)) return KSoundBufferReadWave(hStream, flags, phSoundBuffer, nullptr);
  K_NOT_NULL(hStream);
  K_NOT_NULL(phSoundBuffer);
  KBoolean isWave;
  const KResult result = KSoundBufferReadWave(hStream, flags, phSoundBuffer, &isWave);
  if (result >= 0) return isWave ? result : ReadMedia(fileName, phSoundBuffer);
  if (result != keEndOfStream) {  // else the file was cut short
    const KErrorAside aside;      // what is wrong with the WAVE file tells more
    if (ReadMedia(fileName, phSoundBuffer) >= 0) return 0;
  }
  return result;
}

KResult KSoundBufferCreateFromAudioFormat(HKAudioFormat hFormat, const void* pSample, KSizeType sampleSize,
                                          HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(hFormat);
  if (sampleSize > 0) K_NOT_NULL(pSample);
  const KAudioFormat& format = *hFormat;
  if (format.mediaSubtype != kasPcm && format.mediaSubtype != kasFloat)
    return KErrorReportW(keNotSupported, u"The specified audio format is not supported");
  const KSoundType soundType = format.channelCount == 1   ? KSoundType::Mono
                               : format.channelCount == 2 ? KSoundType::Stereo
                                                          : KSoundType::Undefined;
  const KChannelFormat channelFormat = format.mediaSubtype == kasFloat ? KChannelFormat::FloatingPoint
                                       : format.bitsPerChannel > 8     ? KChannelFormat::SignedInteger
                                                                       : KChannelFormat::UnsignedInteger;
  KSoundFormat soundFormat;
  K_TRY(
      KSoundFormatCreate(soundType, format.channelCount, channelFormat, format.bitsPerChannel, &soundFormat));
  const KSizeType count = sampleSize / KSizeType(KSoundFormatGetFrameSize(soundFormat));
  if (count > K_INT_MAX) return KErrorReportW(keOverflow);
  return KSoundBufferCreateFromSamples(soundFormat, format.sampleRate, KInt32(count), pSample, sampleSize, 0,
                                       phSoundBuffer);
}
