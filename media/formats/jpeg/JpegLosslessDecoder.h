// Decodes lossless JPEG files. libjpeg doesn't, but reads what stands before their frame.

#pragma once

#include <vector>

#include "core/object/KBuffer.h"
#include "core/services/streams/KBinaryReader.h"
#include "media/formats/KPredictedPixels.h"
#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg/JpegStream.h"

class JpegLosslessDecoder {
 public:
  // The stream stands behind the frame's marker.
  KResult Open(HKStream hStream, const jpeg_decompress_struct& jpeg);
  KResult ReadFrame(HJpegInfo hInfo);
  KResult ReadPixels(HKImage hImage);  // of a byte for each component

 private:
  struct Component {
    KUInt8 id = 0;
    bool isRead = false;
    KInt32 shift = 0;  // its pixels lack that many bits
  };

  struct Scan {
    KPixelPrediction prediction;
    std::vector<KHuffmanDecoder> decoders;
    std::vector<KPredictedChannel> channels;
  };

  KResult ReadSegment();
  KResult ReadHuffmanTables();
  KResult ReadRestartInterval();
  KResult ReadScanHeader(HKImage hImage, Scan* pScan);
  KResult ReadScan(HKImage hImage, KUInt8* pNextMarker);

  KRef<KBinaryReader> reader;
  KRef<KBuffer> segment;  // without its marker and length
  static constexpr KSizeType maxTableCount = 4;
  KHuffmanTable tables[2][maxTableCount];  // of the first class; but some encoders name the second one
  KUInt32 restartInterval = 0;
  std::vector<Component> components;
};
