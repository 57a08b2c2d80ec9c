/*
 * Checks how match scores are combined while keeping their meaning: a score s stands for a false
 * match chance of 10^(-s / 10). Single functions are held against known numbers and a series, and
 * the matrix function against bounds and simulated strangers.
 */
#include "biometrics/model/KMScores.h"

#include <cmath>
#include <random>

#include "tests/KTest.h"

namespace {

KInt32 Normalize(KInt32 rows, KInt32 columns, const std::vector<KInt32>& scores) {
  KInt32 score = -1;
  EXPECT_EQ(KMNormalizeScoreMatrix(rows, columns, scores.data(), &score), 0);
  return score;
}

}  // namespace

TEST(KMScoresTest, KeepTheProbabilityOfAFalseMatch) {
  EXPECT_EQ(KMNormalizeCountScore(1, 48), 48);
  // Two scores adding up to 48 are likelier than one of 48: the sum loses 10 * log10(1 + 4.8 * ln
  // 10), about 10.8, which leaves 37.
  EXPECT_EQ(KMNormalizeCountScore(2, 48), 37);
  EXPECT_EQ(KMNormalizeCountScore(2, 0), 0);
  // The best of ten tries is ten times as likely to be false, which costs 10 points; the result
  // stops at 0.
  EXPECT_EQ(KMBestOfScore(10, 48), 38);
  EXPECT_EQ(KMBestOfScore(10, 5), 0);
  EXPECT_EQ(KMNormalizeBestOfScore(1, 30), 30);
  EXPECT_EQ(KMNormalizeBestOfScore(10, 30), 20);
  EXPECT_EQ(KMNormalizeBestOfScore(10, 100), 90);
  EXPECT_EQ(KMNormalizeBestOfScore(5, 0), 0);
  EXPECT_EQ(KMCombineScores(2, 0, 0), 0);
  EXPECT_GT(KMCombineScores(4, 60, 62), KMCombineScores(4, 50, 52));
  // The chance that so many scores add up to this much, added up term by term.
  for (const KInt32 count : {3, 10, 40}) {
    const double sum = 300, x = sum * std::log(10) / 10;
    double term = 1, series = 1;
    for (KInt32 i = 1; i < count; i++) series += term *= x / i;
    EXPECT_NEAR(KMNormalizeCountScoreExact(count, sum), std::max(0.0, sum - 10 * std::log10(series)), 1e-9);
  }
  EXPECT_NEAR(KMNormalizeCountScore(100, 20000), 18000, 500);  // whose series no number holds
}

TEST(KMScoresTest, AMatrixIsWorthItsBestEvidence) {
  EXPECT_EQ(Normalize(1, 1, {55}), 55);
  // A negative entry counts as no score, so a matrix of them is worth 0.
  EXPECT_EQ(Normalize(1, 1, {-1}), 0);
  EXPECT_EQ(Normalize(2, 2, {0, 0, 0, 0}), 0);
  EXPECT_EQ(Normalize(3, 3, std::vector<KInt32>(9, -1)), 0);
  const KInt32 one = Normalize(3, 3, {80, 0, 0, 0, 0, 0, 0, 0, 0}),
               all = Normalize(3, 3, {80, 0, 0, 0, 80, 0, 0, 0, 80});
  EXPECT_GT(one, 50);
  EXPECT_GT(all, one);
  KInt32 score;
  K_FAILS("-12 probeCount is out of range (probeCount)", KMNormalizeScoreMatrix(65536, 1, &score, &score));
  K_FAILS("-11 arScores is NULL (arScores)", KMNormalizeScoreMatrix(1, 1, nullptr, &score));
}

TEST(KMScoresTest, NoScoreIsWorthMoreWithThoseOfItsRowAndColumn) {
  std::mt19937 random(1);
  for (KInt32 n = 0; n < 20; n++) {
    constexpr KInt32 columns = 30;
    std::vector<KInt32> scores(2 * columns);
    for (KInt32& s : scores) s = KInt32(random() % 50) - 5;
    const KInt32 found = Normalize(2, columns, scores);
    for (KInt32 i = 0; i < 2 * columns; i++) {
      KInt32 count = 0, best = 0, sum = 0;
      for (KInt32 j = 0; j < 2 * columns; j++) {
        const KInt32 other = scores[KSizeType(j)];
        // Keeps the scores in the row or column of i, itself included, and leaves out negative
        // ones.
        if (other < 0 || (i / columns != j / columns && i % columns != j % columns)) continue;
        count++;
        best = std::max(best, other);
        sum += other;
      }
      if (scores[KSizeType(i)] <= 0) continue;
      EXPECT_GE(found + 1, KMBestOfScore(2, KMCombineScores(count, best, sum)));  // rounded
    }
  }
}

TEST(KMScoresTest, AllFingersOfStrangersHardlyMatch) {
  std::mt19937 random(1);
  KInt32 falseCount = 0;
  for (KInt32 n = 0; n < 2000; n++) {
    std::vector<KInt32> scores(100);
    // Adding 1 avoids the logarithm of 0. A score of at least 30 then has a chance of 1 in 1000.
    for (KInt32& s : scores) s = KInt32(-10 * std::log10((double(random()) + 1) / 0x1p32));
    falseCount += Normalize(10, 10, scores) >= 30;
  }
  // About 2 of the 2000 matrices should reach 30 by chance; the limit allows up to 19.
  EXPECT_LT(falseCount, 20);
}
