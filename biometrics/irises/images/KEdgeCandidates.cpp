#include "biometrics/irises/images/KEdgeCandidates.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>

namespace {

constexpr KSingle leastStrength = 1 / 128.0f, leastOfStrongest = 0.25f, leastDistance = 3;
constexpr KInt32 reach = 2;  // of a spline, in samples to each side

using Weights = std::array<KSingle, 2 * reach + 1>;

// Of the samples round a point that lies at most half a sample from the middle one: a quartic spline, or one
// of its derivatives.
Weights SplineAt(KSingle offset, KInt32 derivative = 0) {
  constexpr KInt32 degree = 4;
  constexpr KSingle powers[][degree + 1] = {{1 / 384.0f, -1 / 48.0f, 1 / 16.0f, -1 / 12.0f, 1 / 24.0f},
                                            {19 / 96.0f, -11 / 24.0f, 1 / 4.0f, 1 / 6.0f, -1 / 6.0f},
                                            {115 / 192.0f, 0, -5 / 8.0f, 0, 1 / 4.0f},
                                            {19 / 96.0f, 11 / 24.0f, 1 / 4.0f, -1 / 6.0f, -1 / 6.0f},
                                            {1 / 384.0f, 1 / 48.0f, 1 / 16.0f, 1 / 12.0f, 1 / 24.0f}};
  Weights weights{};
  for (KSizeType i = 0; i < weights.size(); i++)
    for (KInt32 power = degree; power >= derivative; power--) {
      KSingle factor = powers[i][power];
      for (KInt32 k = 0; k < derivative; k++) factor *= KSingle(power - k);
      weights[i] = weights[i] * offset + factor;
    }
  return weights;
}

struct Rows {  // of an image with `reach` columns more on each side, where it goes on
  KInt32 width, height;
  KListOf<KSingle> values;

  KSingle* operator[](KInt32 y) const { return values.begin() + KSizeType(y) * KSizeType(width); }
};

KResult SmoothAndWrap(const KFloatImage& image, Rows* pRows) {
  const KInt32 width = image.width, height = image.height;
  KListOf<KSingle> smooth;
  K_TRY(smooth.SetCount(width * height));
  for (KInt32 y = 0; y < height; y++) {
    const KSingle* row = image.Row(y);
    for (KInt32 x = 0; x < width; x++)
      smooth[y * width + x] =
          (row[x > 0 ? x - 1 : width - 1] + row[x + 1 < width ? x + 1 : 0]) * 0.25f + row[x] * 0.5f;
  }
  pRows->width = width + 2 * reach;
  pRows->height = height;
  K_TRY(pRows->values.SetCount(pRows->width * height));
  for (KInt32 y = 0; y < height; y++) {
    const KSingle* row = &smooth[y * width];
    const KSingle *above = y > 0 ? row - width : row + width, *below = y + 1 < height ? row + width : above;
    for (KInt32 i = 0; i < pRows->width; i++) {
      const KInt32 x = (i - reach + width) % width;
      (*pRows)[y][i] = (above[x] + below[x]) * 0.25f + row[x] * 0.5f;
    }
  }
  return 0;
}

struct Derivatives {  // of the light, by column (x) and row (y)
  KSingle y, x, xx, yyy, xyy;
};
bool DerivativesAt(const Rows& rows, KInt32 column, KSingle position, Derivatives* pResult) {
  const KInt32 middle = KInt32(position + 0.5f);
  if (middle < reach || middle + reach >= rows.height) return false;
  const KSingle offset = position - KSingle(middle);
  const Weights along[] = {SplineAt(0), SplineAt(0, 1), SplineAt(0, 2)};
  const Weights across[] = {SplineAt(offset), SplineAt(offset, 1), SplineAt(offset, 2), SplineAt(offset, 3)};
  const auto derive = [&](KInt32 byColumn, KInt32 byRow) {
    KSingle sum = 0;
    for (KInt32 j = 0; j <= 2 * reach; j++) {
      const KSingle* row = rows[middle - reach + j] + column;
      KSingle ofRow = 0;
      for (KInt32 i = 0; i <= 2 * reach; i++) ofRow += row[i] * along[byColumn][KSizeType(i)];
      sum += ofRow * across[byRow][KSizeType(j)];
    }
    return sum;
  };
  *pResult = {derive(0, 1), derive(1, 0), derive(2, 0), derive(0, 3), derive(1, 2)};
  return true;
}

// Where the second derivative falls through 0 between half a row before and after a row: it is the quadratic
// with these values there, and this second derivative of its own.
bool FindFall(KSingle before, KSingle after, KSingle bend, KSingle* pOffset) {
  const KSingle d = bend - 2 * (before + after), discriminant = d * d - 16 * before * after;
  const bool isUpBefore = before > 0, isUpAfter = after > 0;
  const KSingle root = KSingle(std::sqrt(KDouble(std::max(discriminant, FLT_MIN))));
  if (isUpBefore && !isUpAfter) {
    *pOffset = (2 * (before + after) - bend / 2) / (root + 2 * (before - after));
    return true;
  }
  if (isUpBefore != isUpAfter || !(discriminant > 0) || !(isUpBefore ? d > 0 : d < 0)) return false;
  *pOffset = ((before - after) - root / 2) / bend;  // it turns back within the row
  return true;
}

// Only the strongest of those that are close together stays.
KResult Offer(const KEdgeCandidate& candidate, KListOf<KEdgeCandidate>* pCandidates) {
  auto& list = *pCandidates;
  while (list.count > 0 && list[list.count - 1].column == candidate.column &&
         std::fabs(list[list.count - 1].position - candidate.position) <= leastDistance) {
    if (!(candidate.strength > list[list.count - 1].strength)) return 0;
    K_TRY(list.RemoveAt(list.count - 1));
  }
  return list.Add(candidate);
}

KResult SearchColumn(const Rows& rows, KInt32 column, const KSingle* arLight, KSingle* pStrongest,
                     KListOf<KEdgeCandidate>* pCandidates) {
  const KSingle* q = arLight;
  const auto secondAfter = [=](KInt32 y) { return 0.5f * (q[y - 1] - q[y] - q[y + 1] + q[y + 2]); };
  KSingle before = secondAfter(1);
  for (KInt32 y = 2; y <= rows.height - 3; y++) {
    const KSingle after = secondAfter(y);
    const KSingle bend = q[y - 2] - 4 * q[y - 1] + 6 * q[y] - 4 * q[y + 1] + q[y + 2];
    KSingle offset;
    Derivatives f;
    const bool isEdge = FindFall(before, after, bend, &offset);
    before = after;
    if (!isEdge || !DerivativesAt(rows, column, KSingle(y) + offset, &f)) continue;
    const KSingle steepness = std::sqrt(f.yyy * f.yyy + f.xyy * f.xyy);
    if (steepness == 0) continue;
    *pStrongest = std::max(*pStrongest, f.y);
    if (f.y > leastStrength && f.y > std::fabs(f.x))
      K_TRY(Offer({column, KSingle(y) + offset - KSingle(rows.height - 1) / 2, f.y, -f.xyy / steepness, f.xx},
                  pCandidates));
  }
  return 0;
}

}  // namespace

KResult KEdgeCandidatesFind(const KFloatImage& image, KListOf<KEdgeCandidate>* pCandidates) {
  K_TRY(pCandidates->Clear());
  if (image.width < reach || image.height <= 2 * reach) return 0;
  Rows rows;
  KListOf<KSingle> light, strongest;  // along a column; of each column
  K_TRY(SmoothAndWrap(image, &rows));
  K_TRY(light.SetCount(image.height));
  K_TRY(strongest.SetCount(image.width));
  const Weights along = SplineAt(0);
  for (KInt32 x = 0; x < image.width; x++) {
    for (KInt32 y = 0; y < image.height; y++) {
      light[y] = 0;
      for (KInt32 i = 0; i <= 2 * reach; i++) light[y] += rows[y][x + i] * along[KSizeType(i)];
    }
    K_TRY(SearchColumn(rows, x, light.begin(), &strongest[x], pCandidates));
  }
  const auto isWeak = [&](const KEdgeCandidate& c) {
    return c.strength < leastOfStrongest * strongest[c.column];
  };
  return pCandidates->SetCount(
      KInt32(std::remove_if(pCandidates->begin(), pCandidates->end(), isWeak) - pCandidates->begin()));
}
