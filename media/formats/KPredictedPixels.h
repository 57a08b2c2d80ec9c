// Pixels that are stored as what they differ by from what their neighbours foretell, in Huffman codes: the
// lossless ones of JPEG and IHead files.

#pragma once

#include "media/formats/KBitReader.h"

using KPixelPredictor = KInt32 (*)(KInt32 left, KInt32 above, KInt32 aboveLeft);

// Those of the JPEG standard, which numbers them from 1 on.
inline constexpr KPixelPredictor kPixelPredictors[] = {
    [](KInt32 left, KInt32, KInt32) { return left; },
    [](KInt32, KInt32 above, KInt32) { return above; },
    [](KInt32, KInt32, KInt32 aboveLeft) { return aboveLeft; },
    [](KInt32 left, KInt32 above, KInt32 aboveLeft) { return left + above - aboveLeft; },
    [](KInt32 left, KInt32 above, KInt32 aboveLeft) { return left + ((above - aboveLeft) >> 1); },
    [](KInt32 left, KInt32 above, KInt32 aboveLeft) { return above + ((left - aboveLeft) >> 1); },
    [](KInt32 left, KInt32 above, KInt32) { return (left + above) >> 1; },
};

struct KPixelPrediction {
  KPixelPredictor predictor;
  KSSizeType step, stride;  // from one pixel to the next, and to the one below
  KInt32 firstValue = 128;  // foretold of the first pixel

  KInt32 Of(const KUInt8* pPixel, KUInt32 x, KUInt32 y) const {  // pixels at an edge have one neighbour
    if (x > 0 && y > 0) return predictor(pPixel[-step], pPixel[-stride], pPixel[-stride - step]);
    return x > 0 ? pPixel[-step] : y > 0 ? pPixel[-stride] : firstValue;
  }
};

struct KPredictedChannel {
  const KHuffmanDecoder* pDecoder;
  KUInt8* pFirstPixel;
};

// Of each pixel, the channels follow each other.
KResult KReadPredictedPixels(KBitReader& bits, const KPixelPrediction& prediction,
                             std::span<const KPredictedChannel> channels, KUInt32 width, KUInt32 height);
