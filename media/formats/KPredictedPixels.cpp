/*
 * Walks the pixels row by row, reads a coded difference for each channel and adds it to what the
 * neighbours foretell. Those neighbours are pixels written just before, so the order of the loops
 * matters.
 */
#include "media/formats/KPredictedPixels.h"

#include "core/object/KError.h"

// A code for the number of bits, then the bits: those of a negative number begin with 0.
static bool ReadDifference(KBitReader& bits, const KHuffmanDecoder& decoder, KInt32* pValue) {
  const KInt32 size = bits.ReadSymbol(decoder);
  if (size < 0 || size > 16) return false;
  *pValue = bits.Read(size);
  if (*pValue < 0) return false;
  // With size 3, values from 4 on stay and lower ones lose 7: 5 is 5, 2 becomes -5. Size 0 gives
  // 0.
  if (*pValue < 1 << size >> 1) *pValue -= (1 << size) - 1;
  return true;
}

KResult KReadPredictedPixels(KBitReader& bits, const KPixelPrediction& prediction,
                             std::span<const KPredictedChannel> channels, KUInt32 width, KUInt32 height) {
  for (KUInt32 y = 0; y < height; y++)
    for (KUInt32 x = 0; x < width; x++)
      for (const KPredictedChannel& channel : channels) {
        KUInt8* pPixel = channel.pFirstPixel + y * prediction.stride + x * prediction.step;
        KInt32 difference;
        if (!ReadDifference(bits, *channel.pDecoder, &difference)) return KErrorReportW(keFormat);
        *pPixel = KUInt8(prediction.Of(pPixel, x, y) + difference);
      }
  return 0;
}
