// Sums and means over the square window around each pixel, clipped to the image: one row after the other, at
// the same cost for every radius.

#pragma once

#include <algorithm>

#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "core/services/lists/KList.h"

// Columns of a window that moves down an image; their sums over a row of windows take one addition and one
// subtraction a pixel.
template <class T>
class KFWindowColumns {
 public:
  KResult Init(KInt32 width, KInt32 windowRadius) {
    radius = windowRadius;
    return values.SetCount(width + 2 * radius + 1);
  }
  T* begin() const { return &values[radius + 1]; }

  void Sum(KInt32 width, KInt32* sums) const {
    const T *leaving = values.begin(), *entering = leaving + 2 * radius + 1;
    KInt32 sum = 0;
    for (const T* column = begin(); column < entering; column++) sum += *column;
    for (KInt32 x = 0; x < width; x++) sums[x] = sum += entering[x] - leaving[x];
  }

 private:
  KInt32 radius = 0;
  KListOf<T> values;  // with zeros for what the windows reach beyond the image
};

class KFWindowRows {
 public:
  KResult Init(const KFWorkImage& image, KInt32 windowRadius);  // of at most 128

  // `rowAt(y)` gives the rows to sum over. It is asked for each of them once, from the top, and `radius` rows
  // ahead, so that what is made of the sums may replace what they were made of.
  template <class RowAt>
  const KInt32* NextSums(RowAt rowAt) {
    for (; entered <= row + radius; entered++) Enter(entered < height ? rowAt(entered) : nullptr);
    row++;
    columns.Sum(width, sums.begin());
    return sums.begin();
  }
  template <class RowAt>
  const KUInt8* NextMeans(RowAt rowAt) {  // rounded down
    FindShares();
    return Divide(NextSums(rowAt));
  }

 private:
  void Enter(const KUInt8* values);
  void FindShares();
  const KUInt8* Divide(const KInt32* rowSums);

  KInt32 width = 0, height = 0, radius = 0, row = 0, entered = 0, rowsInWindow = 0;
  KFWindowColumns<KUInt16> columns;  // 257 rows of 255 just fit
  KListOf<KUInt8> kept;              // the rows in the window
  KListOf<KInt32> sums;
  KListOf<KDouble> shares;  // of one pixel in the mean
  KListOf<KUInt8> means;
};
