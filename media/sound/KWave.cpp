#include "media/sound/KWave.h"

#include <algorithm>

#include "core/object/KError.h"
#include "media/sound/KXiffReader.h"
#include "media/sound/KXiffWriter.h"

namespace {

constexpr KUInt32 formatId = KXiffId("fmt "), factId = KXiffId("fact"), dataId = KXiffId("data"),
                  waveType = KXiffId("WAVE");

enum Tag : KUInt32 { Integer = 1, Float = 3, Extensible = 0xFFFE };
enum ChannelMask : KUInt32 { FrontCenter = 4, FrontLeftAndRight = 3 };

constexpr KUInt8 subFormatEnd[] = {0x00, 0x00, 0x10, 0x00, 0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71};

struct WaveFormat {  // the fields of the chunk
  KUInt32 tag, sampleRate, bytesPerSecond;
  KInt32 channelCount, frameSize, bitsPerChannel;
  KUInt32 channelMask;
};

template <class T>
KResult ReadField(HKXiffReader hReader, T* pValue) {  // of two bytes
  KUInt16 value;
  K_TRY(KXiffReaderReadUInt16(hReader, &value));
  *pValue = T(value);
  return 0;
}

KResult ReadExtension(HKXiffReader hReader, WaveFormat* pFormat, bool* pIsWave) {
  KInt32 size, validBits;
  KUInt8 end[sizeof subFormatEnd];
  K_TRY(ReadField(hReader, &size));
  if (size < 22) return KErrorReportW(keFormat, u"WAVE fmt extension size is less than expected");
  K_TRY(ReadField(hReader, &validBits));
  K_TRY(KXiffReaderReadUInt32(hReader, &pFormat->channelMask));
  K_TRY(KXiffReaderReadUInt32(hReader, &pFormat->tag));
  K_TRY(KXiffReaderRead(hReader, end, sizeof end));
  *pIsWave = validBits == pFormat->bitsPerChannel && std::ranges::equal(end, subFormatEnd);
  return 0;
}

KResult ReadFormat(HKXiffReader hReader, WaveFormat* pFormat, bool* pIsWave) {
  WaveFormat& f = *pFormat;
  K_TRY(ReadField(hReader, &f.tag));
  K_TRY(ReadField(hReader, &f.channelCount));
  K_TRY(KXiffReaderReadUInt32(hReader, &f.sampleRate));
  K_TRY(KXiffReaderReadUInt32(hReader, &f.bytesPerSecond));
  K_TRY(ReadField(hReader, &f.frameSize));
  K_TRY(ReadField(hReader, &f.bitsPerChannel));
  if (f.channelCount == 0) return KErrorReportW(keFormat, u"WAVE fmt nChannels is zero");
  if (f.sampleRate > K_INT_MAX)
    return KErrorReportW(keNotSupported, u"WAVE fmt nSamplesPerSec greater than K_INT_MAX is not supported");
  *pIsWave = f.channelCount <= K_MAX_CHANNEL_COUNT && f.bitsPerChannel > 0 && f.bitsPerChannel <= 64 &&
             f.bitsPerChannel % 8 == 0 && f.frameSize == f.channelCount * f.bitsPerChannel / 8 &&
             f.bytesPerSecond == KUInt64(f.frameSize) * f.sampleRate;
  if (!*pIsWave) return 0;
  if (f.tag == Extensible) return ReadExtension(hReader, pFormat, pIsWave);
  f.channelMask = f.channelCount == 1 ? FrontCenter : FrontLeftAndRight;
  *pIsWave = f.channelCount <= 2;
  return 0;
}

KResult GetSoundFormat(const WaveFormat& f, KSoundFormat* pSoundFormat, bool* pIsWave) {
  *pIsWave = f.tag == Integer || (f.tag == Float && f.bitsPerChannel >= 32);
  if (!*pIsWave) return 0;
  const bool isMono = f.channelCount == 1 && f.channelMask == FrontCenter,
             isStereo = f.channelCount == 2 && f.channelMask == FrontLeftAndRight;
  return KSoundFormatCreate(isMono     ? KSoundType::Mono
                            : isStereo ? KSoundType::Stereo
                                       : KSoundType::Undefined,
                            f.channelCount,
                            f.tag == Float          ? KChannelFormat::FloatingPoint
                            : f.bitsPerChannel == 8 ? KChannelFormat::UnsignedInteger
                                                    : KChannelFormat::SignedInteger,
                            f.bitsPerChannel, pSoundFormat);
}

KResult ReadData(HKXiffReader hReader, KSoundFormat soundFormat, KUInt32 sampleRate,
                 HKSoundBuffer* phSoundBuffer) {
  const KSizeType size = hReader->Current().size,
                  frameSize = KSizeType(KSoundFormatGetFrameSize(soundFormat));
  if (size % frameSize != 0) return KErrorReportW(keFormat, u"WAVE data chunk contains not whole samples");
  if (size / frameSize > K_INT_MAX) return KErrorReportW(keOverflow);
  KRef<KSoundBuffer> sound;
  K_TRY(KSoundBufferCreate(soundFormat, KInt32(sampleRate), 0, 0, sound.Out()));
  K_TRY(KXiffReaderReadNewBuffer(hReader, size, sound->samples.Out()));
  sound->length = KInt32(size / frameSize);
  *phSoundBuffer = sound.Detach();
  return 0;
}

KResult SkipFact(HKXiffReader hReader) {
  KUInt32 sampleCount;
  K_TRY(KXiffReaderReadUInt32(hReader, &sampleCount));
  if (sampleCount <= K_INT_MAX) return 0;
  return KErrorReportW(keNotSupported, u"WAVE fact dwSampleLength greater than K_INT_MAX is not supported");
}

// Gives no sound when the chunks are of no kind that is read.
KResult ReadChunks(HKXiffReader hReader, HKSoundBuffer* phSoundBuffer) {
  KSoundFormat soundFormat;
  WaveFormat format{};
  for (bool hasFact = false;;) {
    KBoolean isRead;
    K_TRY(KXiffReaderReadSubchunk(hReader, &isRead));
    if (!isRead) break;
    const KUInt32 id = hReader->Current().id;
    if (id == formatId && !soundFormat) {
      bool isWave = false;
      K_TRY(ReadFormat(hReader, &format, &isWave));
      if (isWave) K_TRY(GetSoundFormat(format, &soundFormat, &isWave));
      if (!isWave) return 0;
    } else if (id == factId && !hasFact) {
      K_TRY(SkipFact(hReader));
      hasFact = true;
    } else if (id == dataId) {
      if (!soundFormat) return KErrorReportW(keFormat, u"WAVE data chunk without fmt chunk");
      return ReadData(hReader, soundFormat, format.sampleRate, phSoundBuffer);
    }
    K_TRY(KXiffReaderCloseChunk(hReader));
  }
  return KErrorReportW(keFormat, soundFormat ? u"WAVE data chunk not found" : u"WAVE fmt chunk not found");
}

KResult Read(HKStream hStream, KInt64 position, HKSoundBuffer* phSoundBuffer) {
  KUInt8 id[4];
  KSizeType size;
  KRef<KBinaryReader> reader;
  K_TRY(KBinaryReaderCreate(hStream, KByteOrder::LittleEndian, reader.Out()));
  K_TRY(KBinaryReaderReadBytes(reader, id, sizeof id, false, &size));
  K_TRY(KStreamSetPosition(hStream, position));
  if (size < sizeof id || std::memcmp(id, "RIFF", sizeof id) != 0) return 0;
  KRef<KXiffReader> chunks;
  K_TRY(KXiffReaderCreate(hStream, 0, chunks.Out()));
  return chunks->Current().groupType == waveType ? ReadChunks(chunks, phSoundBuffer) : KResult(0);
}

// Eight bits are unsigned in such files, and more are signed.
KResult GetWrittenFormat(KSoundFormat soundFormat, KSoundFormat* pValue) {
  const KInt32 bits = KSampleFormatGetBitsPerChannel(soundFormat);
  const KChannelFormat channelFormat = KSampleFormatGetChannelFormat(soundFormat);
  return KSoundFormatCreate(KSoundFormatGetSoundType(soundFormat), KSampleFormatGetChannelCount(soundFormat),
                            channelFormat == KChannelFormat::FloatingPoint ? channelFormat
                            : bits == 8                                    ? KChannelFormat::UnsignedInteger
                                                                           : KChannelFormat::SignedInteger,
                            bits, pValue);
}

KResult WriteFormat(HKXiffWriter hWriter, KSoundFormat soundFormat, KInt32 sampleRate) {
  const bool isFloat = KSampleFormatGetChannelFormat(soundFormat) == KChannelFormat::FloatingPoint;
  const KUInt64 frameSize = KUInt64(KSoundFormatGetFrameSize(soundFormat)),
                bytesPerSecond = frameSize * KUInt32(sampleRate);
  if (bytesPerSecond > K_UINT_MAX) return KErrorReportW(keOverflow);
  K_TRY(KXiffWriterOpenChunk(hWriter, formatId));
  K_TRY(KXiffWriterWriteUInt16(hWriter, isFloat ? Float : Integer));
  K_TRY(KXiffWriterWriteUInt16(hWriter, KUInt16(KSampleFormatGetChannelCount(soundFormat))));
  K_TRY(KXiffWriterWriteUInt32(hWriter, KUInt32(sampleRate)));
  K_TRY(KXiffWriterWriteUInt32(hWriter, KUInt32(bytesPerSecond)));
  K_TRY(KXiffWriterWriteUInt16(hWriter, KUInt16(frameSize)));
  K_TRY(KXiffWriterWriteUInt16(hWriter, KUInt16(KSampleFormatGetBitsPerChannel(soundFormat))));
  return KXiffWriterCloseChunk(hWriter);
}

KResult WriteData(HKXiffWriter hWriter, const KSoundBuffer& sound, HKSoundFormatConversion hConversion) {
  constexpr KInt32 blockLength = KSoundFormatConversion::blockLength;
  KUInt8 block[2 * sizeof(KUInt64) * blockLength];
  const KSizeType frameSize = KSizeType(KSoundFormatGetFrameSize(sound.soundFormat));
  const KUInt8* pFrames = KBufferBytes(sound.samples).data();
  K_TRY(KXiffWriterOpenChunk(hWriter, dataId));
  for (KInt32 rest = sound.length; rest > 0;) {
    const KInt32 count = std::min(rest, blockLength);
    KSizeType size, srcSize;
    KInt32 converted;
    K_TRY(KSoundFormatConversionConvert(hConversion, block, sizeof block, count, pFrames,
                                        KSizeType(rest) * frameSize, count, &size, &srcSize, &converted));
    K_TRY(KXiffWriterWrite(hWriter, block, size));
    pFrames += srcSize;
    rest -= count;
  }
  return KXiffWriterCloseChunk(hWriter);
}

}  // namespace

KResult KSoundBufferReadWave(HKStream hStream, KUInt32 flags, HKSoundBuffer* phSoundBuffer,
                             KBoolean* pResult) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(phSoundBuffer);
  if (!pResult) {
    KBoolean isRead;
    K_TRY(KSoundBufferReadWave(hStream, flags, phSoundBuffer, &isRead));
    return isRead
               ? KResult(0)
               : KErrorReportW(keNotSupported, u"KSoundBuffer reading from non-WAVE stream is not supported");
  }
  *phSoundBuffer = nullptr;
  *pResult = false;
  if (!hStream->canSeek) return 0;
  KInt64 position;
  K_TRY(KStreamGetPosition(hStream, &position));
  KRef<KSoundBuffer> sound;
  K_TRY(Read(hStream, position, sound.Out()));
  if (!sound) return KStreamSetPosition(hStream, position);
  *phSoundBuffer = sound.Detach();
  *pResult = true;
  return 0;
}

KResult KSoundBufferWriteWave(HKSoundBuffer hSoundBuffer, HKStream hStream, KUInt32) {
  K_NOT_NULL(hSoundBuffer);
  K_NOT_NULL(hStream);
  KSoundFormat soundFormat;
  K_TRY(GetWrittenFormat(hSoundBuffer->soundFormat, &soundFormat));
  KRef<KSoundFormatConversion> conversion;
  K_TRY(KSoundBufferCreateConversion(hSoundBuffer, soundFormat, nullptr, nullptr, 0, conversion.Out()));
  KRef<KXiffWriter> writer;
  K_TRY(KXiffWriterCreate(hStream, KXiffType::Riff, waveType, 0, writer.Out()));
  K_TRY(WriteFormat(writer, soundFormat, hSoundBuffer->sampleRate));
  K_TRY(KXiffWriterOpenChunk(writer, factId));
  K_TRY(KXiffWriterWriteUInt32(writer, KUInt32(hSoundBuffer->length)));
  K_TRY(KXiffWriterCloseChunk(writer));
  K_TRY(WriteData(writer, *hSoundBuffer, conversion));
  return writer.Release();  // which writes the sizes
}
