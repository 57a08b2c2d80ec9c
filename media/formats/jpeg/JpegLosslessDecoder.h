// Decodes lossless JPEG files. libjpeg doesn't, but reads what stands before their frame.

#pragma once

#include <vector>

#include "core/object/KBuffer.h"
#include "core/services/streams/KBinaryReader.h"
#include "media/formats/KHuffmanTable.h"
#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg/JpegStream.h"

class JpegLosslessDecoder {
 public:
  KResult Open(HKStream hStream,
               const jpeg_decompress_struct& jpeg);  // the stream is behind the frame's marker
  KResult ReadFrame(HJpegInfo hInfo);
  KResult ReadPixels(HKImage hImage);  // of a byte for each component

 private:
  struct Component {
    KUInt8 id = 0;
    bool isRead = false;
    KInt32 shift = 0;  // its pixels lack that many bits
  };

  KResult ReadSegment();
  KResult ReadHuffmanTables();
  KResult ReadRestartInterval();
  KResult ReadScan(HKImage hImage, KUInt8* pNextMarker);

  KRef<KBinaryReader> reader;
  KRef<KBuffer> segment;  // without its marker and length
  KHuffmanTable tables[4];
  KUInt32 restartInterval = 0;
  std::vector<Component> components;
};
