// The weighted sums of the pixels under lines through the pixels of an image, each in its own direction.
//
// A band of the image is kept for that, in which each pixel stands with those below it: so the columns of a
// tile of weights follow each other, and a vector reads a whole tile.

#pragma once

#include "biometrics/fingers/pixels/KFLineWeights.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "core/services/lists/KList.h"

class KFLineSums {
 public:
  KResult Init(const KFLineWeights& lineWeights, KInt32 imageWidth, KInt32 height);  // of the band

  // The band begins with the row `top`, and has what lines reach above and below it. Below the last band,
  // only new rows are read: those above may have changed.
  void Load(const KFWorkImage& image, KInt32 top);
  void Forget() { loadedRow = -2 * bandHeight; }  // the image is gone through again

  // Of `count` pixels of a row of the band, which stand in the given columns. Those whose mark is 0 may be
  // left out; without marks, none is.
  void Sum(KInt32 row, const KInt32* columns, const KUInt8* orientation, const KUInt8* marks, KInt32 count,
           KInt32* sums) const;

 private:
  static constexpr KInt32 reach = KFLineWeights::reach, tileSize = KFLineWeights::tileSize;
  static constexpr KInt32 rowsAround = 2 * reach + 1 - tileSize;  // of a pixel, in which tiles begin

  template <KInt32 tileCount>
  void SumWide(const KInt16* row, const KInt32* columns, const KUInt8* orientation, const KUInt8* marks,
               KInt32 count, KInt32* sums) const;

  const KFLineWeights* weights = nullptr;
  KInt32 width = 0, stride = 0, bandHeight = 0, loadedRow = 0;
  KInt32 offsets[128][KFLineWeights::maxTileCount];  // from a pixel to the tiles of its line
  KListOf<KInt16> stacks;                            // with zeros at both ends of the rows
  KListOf<KUInt8> zeros;                             // a row outside the image
};
