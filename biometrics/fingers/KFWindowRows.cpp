#include "biometrics/fingers/KFWindowRows.h"

#include <algorithm>

// How many of `length` pixels lie within the radius of one of them.
static KInt32 CountWithin(KInt32 position, KInt32 length, KInt32 radius) {
  return std::min(position, radius) + 1 + std::min(length - 1 - position, radius);
}

KResult KFWindowRows::Init(const KFWorkImage& source, KInt32 windowRadius) {
  image = &source;
  radius = windowRadius;
  K_TRY(columns.Init(image->Width(), radius));
  K_TRY(sums.SetCount(image->Width()));
  K_TRY(shares.SetCount(image->Width()));
  K_TRY(means.SetCount(image->Width()));
  for (KInt32 y = 0; y < std::min(radius, image->Height()); y++)
    for (KInt32 x = 0; x < image->Width(); x++) columns.begin()[x] += (*image)[y][x];
  return 0;
}

const KInt32* KFWindowRows::NextSums() {
  const KInt32 width = image->Width(), entering = row + radius, leaving = row - radius - 1;
  KUInt16* column = columns.begin();
  if (entering < image->Height())
    for (KInt32 x = 0; x < width; x++) column[x] += (*image)[entering][x];
  if (leaving >= 0)
    for (KInt32 x = 0; x < width; x++) column[x] -= (*image)[leaving][x];
  columns.Sum(width, sums.begin());
  row++;
  return sums.begin();
}

const KUInt8* KFWindowRows::NextMeans() {
  const KInt32 width = image->Width(), rows = CountWithin(row, image->Height(), radius);
  if (rows != rowsInWindow) {
    rowsInWindow = rows;
    for (KInt32 x = 0; x < width; x++) shares[x] = 1.0 / (rows * CountWithin(x, width, radius));
  }
  const KInt32* sum = NextSums();
  const KDouble* share = shares.begin();
  KUInt8* mean = means.begin();
  // Half a unit more than the sum stays clear of whole numbers, so that an inexact share does no harm.
  for (KInt32 x = 0; x < width; x++) mean[x] = KUInt8(KInt32((sum[x] + 0.5) * share[x]));
  return mean;
}
