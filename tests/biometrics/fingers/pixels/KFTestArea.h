// Areas of small images, and windows that end at them.

#pragma once

#include "biometrics/fingers/pixels/KRowImageArea.h"
#include "tests/biometrics/fingers/pixels/KFTestImage.h"

inline KRowImageArea KFTestAreaOf(const KFWorkImage& image) {
  KRowImageArea area;
  EXPECT_EQ(KFRegionBoundsInit(image.Width(), image.Height(), &area), 0);
  return area;
}

// A part of the image: rows of a trapezium in their box.
inline KRowImageArea KFTestSlantedArea(const KFWorkImage& image, const KRect& box) {
  KRowImageArea area = KFTestAreaOf(image);
  area.box = box;
  area.band.first = box.y;
  area.band.end = box.y + box.height;
  for (KInt32 y = box.y; y < area.band.end; y++)
    area.band.columns[y] = {box.x + (y - box.y) / 4, box.x + box.width - (y - box.y) / 3};
  return area;
}

inline bool KFTestHolds(const KRect& box, KInt32 x, KInt32 y) {
  return x >= box.x && y >= box.y && x < box.x + box.width && y < box.y + box.height;
}

// Whether a pixel lies in the band, `margin` pixels from its ends.
inline bool KFTestHolds(const KFBand& band, KInt32 x, KInt32 y, KInt32 margin) {
  return y >= band.first + margin && y < band.end - margin && x >= band.columns[y].first + margin &&
         x < band.columns[y].end - margin;
}

// Calls use(x, y) for the pixels of a window that lie in the box; tells how many there are.
template <class F>
KInt32 KFTestWindow(const KRect& box, KInt32 x, KInt32 y, KInt32 radius, F use) {
  KInt32 count = 0;
  for (KInt32 j = y - radius; j <= y + radius; j++)
    for (KInt32 i = x - radius; i <= x + radius; i++)
      if (KFTestHolds(box, i, j)) {
        use(i, j);
        count++;
      }
  return count;
}

// The mean of each column's mean, each from a share of 65536 that was rounded.
template <class F>
KInt32 KFTestMeanOfColumns(const KRect& box, KInt32 x, KInt32 y, KInt32 radius, F valueAt) {
  const auto divide = [](KInt64 sum, KInt64 count) { return sum * ((131072 + count) / (2 * count)) >> 16; };
  KInt64 sum = 0, columns = 0;
  for (KInt32 i = std::max(box.x, x - radius); i <= std::min(box.x + box.width - 1, x + radius); i++) {
    KInt64 columnSum = 0, rows = 0;
    for (KInt32 j = std::max(box.y, y - radius); j <= std::min(box.y + box.height - 1, y + radius); j++) {
      columnSum += valueAt(i, j);
      rows++;
    }
    sum += divide(columnSum, rows);
    columns++;
  }
  return KInt32(divide(sum, columns));
}
