#include "biometrics/fingers/KFWindowRows.h"

#include <algorithm>

#include "core/base/KVectorised.h"

// How many of `length` pixels lie within the radius of one of them.
static KInt32 CountWithin(KInt32 position, KInt32 length, KInt32 radius) {
  return std::min(position, radius) + 1 + std::min(length - 1 - position, radius);
}

K_VECTORISED static void AddRow(KUInt16* columns, const KUInt8* row, KInt32 width) {
  for (KInt32 x = 0; x < width; x++) columns[x] += row[x];
}
K_VECTORISED static void SubtractRow(KUInt16* columns, const KUInt8* row, KInt32 width) {
  for (KInt32 x = 0; x < width; x++) columns[x] -= row[x];
}

// Half a unit more than the sum stays clear of whole numbers, so that an inexact share does no harm.
K_VECTORISED static void FindMeans(const KInt32* sums, const KDouble* shares, KInt32 width, KUInt8* means) {
  for (KInt32 x = 0; x < width; x++) means[x] = KUInt8(KInt32((sums[x] + 0.5) * shares[x]));
}

KResult KFWindowRows::Init(const KFWorkImage& source, KInt32 windowRadius) {
  image = &source;
  radius = windowRadius;
  K_TRY(columns.Init(image->Width(), radius));
  K_TRY(sums.SetCount(image->Width()));
  K_TRY(shares.SetCount(image->Width()));
  K_TRY(means.SetCount(image->Width()));
  for (KInt32 y = 0; y < std::min(radius, image->Height()); y++)
    AddRow(columns.begin(), (*image)[y], image->Width());
  return 0;
}

const KInt32* KFWindowRows::NextSums() {
  const KInt32 width = image->Width(), entering = row + radius, leaving = row - radius - 1;
  if (entering < image->Height()) AddRow(columns.begin(), (*image)[entering], width);
  if (leaving >= 0) SubtractRow(columns.begin(), (*image)[leaving], width);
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
  FindMeans(NextSums(), shares.begin(), width, means.begin());
  return means.begin();
}
