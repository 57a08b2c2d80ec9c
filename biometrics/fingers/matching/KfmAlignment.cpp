#include "biometrics/fingers/matching/KfmAlignment.h"

#include <cmath>

const std::array<KFTurn, 256> kfTurns = [] {
  std::array<KFTurn, 256> table;
  for (int i = 0; i < 256; i++) {
    const double angle = 2 * M_PI * i / 256;
    table[KSizeType(i)] = {KInt32(std::lround(16384 * std::sin(angle))),
                           KInt32(std::lround(16384 * std::cos(angle)))};
  }
  return table;
}();

static KInt32 RoundedMean(KInt64 sum, KInt64 count) {
  return KInt32((2 * sum + (sum < 0 ? -count : count)) / (2 * count));
}

KfmAlignment KfmAlign(std::span<const KfmMatchedPoint> points) {
  KfmAlignment a;
  const KInt64 count = KInt64(points.size());
  if (count == 0) return a;
  KInt64 sumX = 0, sumY = 0, sines = 0, cosines = 0;
  for (const KfmMatchedPoint& p : points) {
    sumX += p.galleryX;
    sumY += p.galleryY;
    sines += kfTurns[p.turn].sine;
    cosines += kfTurns[p.turn].cosine;
  }
  a.centerX = RoundedMean(sumX, count);
  a.centerY = RoundedMean(sumY, count);
  a.rotation = KFDirectionOfLong(KInt32(cosines), KInt32(sines));
  const KFTurn& turn = kfTurns[a.rotation];
  KInt64 shiftX = 0, shiftY = 0;
  for (const KfmMatchedPoint& p : points) {
    const KInt32 x = p.galleryX - a.centerX, y = p.galleryY - a.centerY;
    shiftX += p.probeX - (((x * turn.cosine - y * turn.sine + 8192) >> 14) + a.centerX);
    shiftY += p.probeY - (((y * turn.cosine + x * turn.sine + 8192) >> 14) + a.centerY);
  }
  a.translationX = RoundedMean(shiftX, count);
  a.translationY = RoundedMean(shiftY, count);
  return a;
}
