// From the packets of a stream to the samples that we give: pictures as RGB24, upright, and sound as PCM of
// 16 bits with one or two channels.

#pragma once

#include <array>

#include "media/capture/KMediaStream.h"
#include "media/capture/LibAv.h"

inline constexpr AVRational LibAvTicks{1, int(KTicksPerSecond)};
KInt64 LibAvRescale(KInt64 value, AVRational from, AVRational to);  // -1: not known

// Buffers serve again once their readers have let go of them: memory fresh from the system takes longer to
// write than a picture to decode.
class LibAvPictureBuffers {
 public:
  KResult Take(int width, int height, HKBuffer* phBuffer);

 private:
  std::vector<KRef<KBuffer>> kept;
};

struct LibAvDecoder {
  KRef<LibAv> av;
  AVCodecContext* context = nullptr;
  AVRational timeBase = LibAvTicks, frameRate = {0, 0};
  KInt64 startTime = 0;  // in ticks
  int quarters = 0;      // of a turn that sets pictures upright
  KRef<KMediaFormat> format;

  LibAvDecoder() = default;
  ~LibAvDecoder();
  LibAvDecoder(const LibAvDecoder&) = delete;
  LibAvDecoder& operator=(const LibAvDecoder&) = delete;

  // Pictures of a live source don't wait for later ones.
  KResult Open(const AVCodec* pCodec, const AVCodecParameters* pParameters, bool isLive);
  KResult Put(const AVPacket* pPacket);  // NULL: that was all
  KResult Take(KMediaSample* pSample, bool* pIsAtEnd);

  KResult SetVideoFormat(int width, int height, AVRational aspect);  // as they are stored
  KResult SetAudioFormat(int channelCount, int sampleRate);

 private:
  KResult ConvertPicture(KMediaSample* pSample);
  KResult ConvertSound(KMediaSample* pSample);

  AVFrame* frame = nullptr;
  SwsContext* scaler = nullptr;
  SwrContext* resampler = nullptr;
  std::array<int, 3> resampled{};  // channels, sample format and rate that the resampler takes
  LibAvPictureBuffers buffers;
};
