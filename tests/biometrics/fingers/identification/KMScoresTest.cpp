#include "biometrics/fingers/identification/KMScores.h"

#include <cmath>
#include <random>

#include "tests/KTest.h"

TEST(KMScoresTest, KeepTheProbabilityOfAFalseMatch) {
  EXPECT_EQ(KMNormalizeCountScore(1, 48), 48);
  EXPECT_EQ(KMNormalizeCountScore(2, 48), 37);
  EXPECT_EQ(KMNormalizeCountScore(2, 0), 0);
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
  KInt32 score;
  const auto normalize = [&](KInt32 rows, KInt32 columns, const std::vector<KInt32>& scores) {
    EXPECT_EQ(KMNormalizeScoreMatrix(rows, columns, scores.data(), &score), 0);
    return score;
  };
  EXPECT_EQ(normalize(1, 1, {55}), 55);
  EXPECT_EQ(normalize(1, 1, {-1}), 0);
  EXPECT_EQ(normalize(2, 2, {0, 0, 0, 0}), 0);
  EXPECT_EQ(normalize(3, 3, std::vector<KInt32>(9, -1)), 0);
  const KInt32 one = normalize(3, 3, {80, 0, 0, 0, 0, 0, 0, 0, 0}),
               all = normalize(3, 3, {80, 0, 0, 0, 80, 0, 0, 0, 80});
  EXPECT_GT(one, 50);
  EXPECT_GT(all, one);
  std::mt19937 random(1);
  for (KInt32 n = 0; n < 20; n++) {  // no score with those of its row and column is worth more
    constexpr KInt32 columns = 30;
    std::vector<KInt32> scores(2 * columns);
    for (KInt32& s : scores) s = KInt32(random() % 50) - 5;
    const KInt32 found = normalize(2, columns, scores);
    for (KInt32 i = 0; i < 2 * columns; i++) {
      KInt32 count = 0, best = 0, sum = 0;
      for (KInt32 j = 0; j < 2 * columns; j++) {
        const KInt32 other = scores[KSizeType(j)];
        if (other < 0 || (i / columns != j / columns && i % columns != j % columns)) continue;
        count++;
        best = std::max(best, other);
        sum += other;
      }
      if (scores[KSizeType(i)] > 0) EXPECT_GE(found + 1, KMCombineScores(count, best, sum));  // rounded
    }
  }
  K_FAILS("-12 probeCount is out of range (probeCount)", KMNormalizeScoreMatrix(65536, 1, &score, &score));
  K_FAILS("-11 arScores is NULL (arScores)", KMNormalizeScoreMatrix(1, 1, nullptr, &score));
}
