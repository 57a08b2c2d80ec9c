#include "biometrics/model/KMScores.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr double smallest = 0x1p-23;  // less is nothing
const double tenPerLog = 10 / std::log(10);

double BestOf(KInt32 count, double score) { return score - 10 * std::log10(count); }

// ---- Matrices ----

constexpr KMScoreCurve matrixCurves[] = {
    {{1, 16, 57, 72}, {1.0202751, 19.791059, 59.127319, 70.983681}, 0.030210987},
    {{1, 15, 59, 71}, {0.81510377, 19.99032, 62.533417, 73.994698}, 0.04060534},
    {{1, 12, 54, 70}, {0.89084584, 19.377298, 60.440109, 70.983681}, 0.059966978},
    {{1, 11, 49, 66}, {0.98722577, 19.671242, 60.569756, 70.983681}, 0.048332036}};

struct Line {  // a row or a column
  KInt32 count = 0, best = -1, bestIndex = -1;
  KInt64 sum = 0;

  void Add(KInt32 score, KInt32 index) {
    if (score < 0) return;
    count++;
    sum += score;
    if (score <= best) return;  // the first of equals stays
    best = score;
    bestIndex = index;
  }
};

KInt32 Clamp(KInt64 sum) { return KInt32(std::min<KInt64>(sum, K_INT_MAX)); }

struct Evidence {  // several scores that make one
  KInt32 count, best, sum;

  auto operator<=>(const Evidence&) const = default;
};

// Combining takes long. Evidence isn't looked at when other scores, as many, have as high a best and sum.
KInt32 BestEvidence(std::vector<Evidence> all) {
  std::ranges::sort(all, std::greater());
  KInt32 score = 0;
  Evidence last{};
  for (const Evidence& e : all) {
    if (e.count == last.count && e.sum <= last.sum) continue;
    score = std::max(score, KMCombineScores(e.count, e.best, e.sum));
    last = e;
  }
  return score;
}

KInt32 BestLine(const std::vector<Line>& lines) {
  std::vector<Evidence> all;
  for (const Line& line : lines)
    if (line.count > 0) all.push_back({line.count, line.best, Clamp(line.sum)});
  return KMBestOfScore(KInt32(lines.size()), BestEvidence(std::move(all)));
}

// Each record with the one that is most like it. As many pairs could have been chosen in many ways.
KInt32 MutualPairs(const std::vector<Line>& rows, const std::vector<Line>& columns) {
  KInt64 sum = 0;
  KInt32 count = 0;
  double choices = 0;  // in the scale of scores
  for (KInt32 r = 0; r < KInt32(rows.size()); r++) {
    const KInt32 c = rows[KSizeType(r)].bestIndex;
    if (c < 0 || columns[KSizeType(c)].bestIndex != r) continue;
    choices += 10 * std::log10(double(rows.size() - KSizeType(count)) *
                               double(columns.size() - KSizeType(count)) / (count + 1));
    count++;
    sum += rows[KSizeType(r)].best;
  }
  return count == 0 ? 0 : KMRoundScore(KMNormalizeCountScoreExact(count, double(sum)) - choices);
}

}  // namespace

double KMScoreCurve::Map(double value) const {
  double result;
  if (value <= knots[0]) {
    result = values[0] * value / std::max(knots[0], 1.0);
  } else {
    const KInt32 i = value <= knots[1] ? 0 : value <= knots[2] ? 1 : 2;
    result = values[i] + (values[i + 1] - values[i]) * (value - knots[i]) / (knots[i + 1] - knots[i]);
    if (i == 0) result += bend * (knots[1] - value) * (value - knots[0]);
  }
  return result < smallest ? 0 : result;
}

KInt32 KMRoundScore(double value) {
  return value < 0.5 ? 0 : KInt32(std::min(value + 0.5, double(K_INT_MAX)));
}

// The series 1 + x + x^2/2! + ... soon has more digits than a number: its last term is taken as a logarithm,
// the others as multiples of it.
double KMNormalizeCountScoreExact(KInt32 count, double sum) {
  if (count < 2) return sum;
  const double x = sum / tenPerLog;
  if (x <= 0) return 0;
  int sign;
  const double last = (count - 1) * std::log(x) - lgamma_r(count, &sign);
  double term = 1, series = 1;
  for (KInt32 i = count - 1; i > 0 && term > series * 1e-15; i--) {
    term *= i / x;
    series += term;
  }
  return std::max(0.0, sum - tenPerLog * (last + std::log(series)));
}

KInt32 KMNormalizeCountScore(KInt32 count, KInt32 sum) {
  return count < 2 ? sum : KMRoundScore(KMNormalizeCountScoreExact(count, sum));
}

KInt32 KMBestOfScore(KInt32 count, KInt32 score) {
  return count < 2 ? score : KMRoundScore(BestOf(count, score));
}

KInt32 KMNormalizeBestOfScore(KInt32 count, KInt32 score) {
  if (score >= 60) return KMRoundScore(BestOf(count, score));
  const double noMatch = std::pow(1 - std::pow(10, -score / 10.0), count);  // of all
  return KMRoundScore(-10 * std::log10(1 - noMatch));
}

KInt32 KMCombineScores(KInt32 count, KInt32 best, KInt32 sum) {
  struct Estimates {
    double ofBest, ofSum;

    double Gap() const { return std::abs(ofBest - ofSum); }
    double Sum() const { return ofBest + ofSum; }
  };
  const auto estimate = [=](KInt32 n) {
    const KInt64 share = n == count ? sum : (KInt64(sum) * n + count / 2) / count;
    return Estimates{double(KMNormalizeBestOfScore(n, best)), double(KMNormalizeCountScore(n, Clamp(share)))};
  };
  Estimates last = estimate(count);
  double result = last.Sum() / 2, gap = last.Gap();
  for (KInt32 n = count - 1; n >= 2; n--) {
    const Estimates next = estimate(n);
    if ((last.ofBest < last.ofSum) != (next.ofBest < next.ofSum)) {  // the truth lies between
      const double g = std::max(1e-6, last.Gap()), g2 = std::max(1e-6, next.Gap());
      return KMRoundScore((next.Sum() * g + last.Sum() * g2) / (2 * (g + g2)));
    }
    if (next.Gap() < gap) {
      result = next.Sum() / 2;
      gap = next.Gap();
    }
    last = next;
  }
  return KMRoundScore(result);
}

KResult KMNormalizeScoreMatrix(KInt32 probeCount, KInt32 galleryCount, const KInt32* arScores,
                               KInt32* pNormalizedScore) {
  constexpr KInt32 maxCount = 65535;
  K_IN_RANGE(probeCount, 0, maxCount);
  K_IN_RANGE(galleryCount, 0, maxCount);
  K_NOT_NULL(arScores);
  K_NOT_NULL(pNormalizedScore);
  if (probeCount == 1 && galleryCount == 1) {
    *pNormalizedScore = std::max(0, arScores[0]);
    return 0;
  }
  std::vector<Line> rows(KSizeType(probeCount), Line{}), columns(KSizeType(galleryCount), Line{});
  for (KInt32 r = 0; r < probeCount; r++)
    for (KInt32 c = 0; c < galleryCount; c++) {
      const KInt32 score = arScores[KSSizeType(r) * galleryCount + c];
      rows[KSizeType(r)].Add(score, c);
      columns[KSizeType(c)].Add(score, r);
    }
  std::vector<Evidence> crosses;  // of a row and a column
  for (KInt32 r = 0; r < probeCount; r++)
    for (KInt32 c = 0; c < galleryCount; c++) {
      const KInt32 own = arScores[KSSizeType(r) * galleryCount + c];
      if (own <= 0) continue;
      const Line &row = rows[KSizeType(r)], &column = columns[KSizeType(c)];
      crosses.push_back(
          {row.count + column.count - 1, std::max(row.best, column.best), Clamp(row.sum + column.sum - own)});
    }
  // Among so many rows and columns some cross looks good by chance.
  const KInt32 ofCrosses =
      KMBestOfScore(std::min(probeCount, galleryCount), BestEvidence(std::move(crosses)));
  KInt32 score = std::max({BestLine(rows), BestLine(columns), MutualPairs(rows, columns), ofCrosses});
  const auto hasScore = [](const Line& line) { return line.count > 0; };
  const auto hasSeveral = [](const Line& line) { return line.count > 1; };
  const KInt32 rowCount = KInt32(std::ranges::count_if(rows, hasScore)),
               columnCount = KInt32(std::ranges::count_if(columns, hasScore)),
               count = std::min(rowCount, columnCount);
  if (probeCount > 2 && galleryCount > 2 && count >= 2 &&
      (std::ranges::any_of(rows, hasSeveral) || std::ranges::any_of(columns, hasSeveral)))
    score = KMRoundScore(matrixCurves[count <= 3 ? 0 : count <= 5 ? 1 : count <= 9 ? 2 : 3].Map(score));
  *pNormalizedScore = score;
  return 0;
}
