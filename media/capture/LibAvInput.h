// What FFmpeg opens, a file or a device, and the decoder of one stream in it.

#pragma once

#include "media/capture/LibAvDecoder.h"

struct LibAvInput {
  LibAvDecoder decoder;
  AVFormatContext* file = nullptr;
  AVPacket* packet = nullptr;
  int index = -1;  // of the stream; -1: there is none of the type

  LibAvInput() = default;
  ~LibAvInput();
  LibAvInput(const LibAvInput&) = delete;
  LibAvInput& operator=(const LibAvInput&) = delete;

  KResult ChooseStream(KMediaType mediaType, bool isLive);  // once the file is open
};
