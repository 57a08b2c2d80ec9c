/*
 * Checks clustering by linkage against a slow but plain reference, and the cutting of a finished
 * tree into labels. Random points become a list of pair distances, which goes both to the
 * reference and to the tested function; their merge heights must agree step by step. Ties, NaN and
 * a wrong number of distances are tested apart, as is the cut, on a tree written by hand.
 */
#include "biometrics/faces/enrolment/KleLinkage.h"

#include <cmath>
#include <random>

#include "tests/KTest.h"

namespace {

using enum KleLinkageMethod;

// The textbook's way: the whole table, and all of it searched each time.
std::vector<double> Heights(KleLinkageMethod method, std::span<const KSingle> distances, KInt32 count) {
  // Methods from Centroid on work with squared distances, so the order of the enumeration matters
  // here and in the choice from combined.
  const bool isSquared = method >= Centroid;
  std::vector<std::vector<double>> table;
  std::vector<double> sizes, heights;
  for (KInt32 i = 0; i < count; i++) {
    table.emplace_back();
    sizes.push_back(1);
    for (KInt32 k = 0; k < count; k++) {
      const double d = i == k ? 0 : distances[KlePairIndex(count, i, k)];
      table.back().push_back(isSquared ? d * d : d);
    }
  }
  while (table.size() > 1) {
    KSizeType p = 0, q = 1;
    for (KSizeType i = 0; i < table.size(); i++)
      for (KSizeType k = i + 1; k < table.size(); k++)
        if (table[i][k] < table[p][q]) std::tie(p, q) = std::pair(i, k);
    // Copied before the loop, which overwrites table[p][q] when k is p.
    const double d = table[p][q], np = sizes[p], nq = sizes[q], n = np + nq;
    heights.push_back(isSquared ? std::sqrt(d) : d);
    for (KSizeType k = 0; k < table.size(); k++) {
      const double a = table[p][k], b = table[q][k], nk = sizes[k];
      // The new cluster's distance to k by each method, in the enumeration's order. For points at
      // 0, 2 and 5, the first two merge with d = 4, a = 25 and b = 9. Centroid gives 17 - 1 = 16,
      // a height of 4; Ward gives (50 + 18 - 4) / 3 = 21.3, a height of 4.6.
      const double combined[] = {std::min(a, b),
                                 std::max(a, b),
                                 (np * a + nq * b) / n,
                                 (a + b) / 2,
                                 (np * a + nq * b) / n - np * nq * d / (n * n),
                                 (a + b) / 2 - d / 4,
                                 ((nk + np) * a + (nk + nq) * b - nk * d) / (nk + n)};
      table[q][k] = table[k][q] = combined[KInt32(method)];
    }
    table[q][q] = 0;
    sizes[q] = n;
    // The merged cluster lives on in q. Row, column and size of p must go together, or the indices
    // no longer match.
    table.erase(table.begin() + KSSizeType(p));
    for (auto& row : table) row.erase(row.begin() + KSSizeType(p));
    sizes.erase(sizes.begin() + KSSizeType(p));
  }
  return heights;
}

KListOf<KleMerge> Link(KleLinkageMethod method, std::vector<KSingle> distances) {
  KListOf<KleMerge> merges;
  EXPECT_TRUE(KTestSucceeded("linkage", KleLinkage(method, distances, &merges)));
  return merges;
}

}  // namespace

TEST(KleLinkageTest, MergesTheNearestByEachMethod) {
  std::mt19937 random(1);
  std::uniform_real_distribution<KSingle> place(0, 1);
  for (const KInt32 count : {2, 7, 40, 150})
    for (KInt32 method = 0; method <= KInt32(Ward); method++) {
      std::vector<std::array<KSingle, 3>> points(static_cast<KSizeType>(count));
      for (auto& point : points)
        for (KSingle& x : point) x = place(random);
      std::vector<KSingle> distances;
      // Pairs have to come in this order, (0,1), (0,2) and so on, to fit KlePairIndex().
      for (KSizeType i = 0; i < points.size(); i++)
        for (KSizeType k = i + 1; k < points.size(); k++)
          distances.push_back(std::hypot(points[i][0] - points[k][0], points[i][1] - points[k][1],
                                         points[i][2] - points[k][2]));
      const std::vector<double> expected = Heights(KleLinkageMethod(method), distances, count);
      const KListOf<KleMerge> merges = Link(KleLinkageMethod(method), distances);
      ASSERT_EQ(merges.count, count - 1);
      for (KInt32 i = 0; i < merges.count; i++)
        ASSERT_NEAR(merges[i].height, expected[KSizeType(i)], 1e-4) << count << " by " << method;
    }
}

TEST(KleLinkageTest, TheLastOfEqualPairsComesFirst) {
  // Six distances are the pairs of four things, and (2, 3) is the last of them.
  const KListOf<KleMerge> equal = Link(Complete, std::vector<KSingle>(6, 1));
  EXPECT_EQ(std::pair(equal[0].first, equal[0].second), std::pair(2, 3));
  const KListOf<KleMerge> unknown = Link(Ward, std::vector<KSingle>(6, NAN));
  EXPECT_EQ(std::pair(unknown[0].first, unknown[0].second), std::pair(0, 1));
  // Things are 0 to 3, so 4 is the cluster made by the first merge.
  EXPECT_EQ(std::pair(unknown[1].first, unknown[1].second), std::pair(2, 4));
  EXPECT_TRUE(std::isnan(unknown[2].height));
  KListOf<KleMerge> merges;
  // Two distances fit no number of things: two things have one pair and three have three.
  std::vector<KSingle> two(2);
  K_FAILS("-10 distances is invalid (distances)", KleLinkage(Single, two, &merges));
}

TEST(KleLinkageTest, CutsTheTreeIntoClusters) {
  // Merge i makes cluster 5 + i: 5 is {1, 3}, 6 is {0, 4} and 7 is {1, 2, 3}. Cut into three,
  // thing 2 and clusters 5 and 6 remain, labelled 1, 2 and 3 in that order. Asking for nine gives
  // the five single things.
  const KleMerge merges[] = {{1, 3, 1}, {0, 4, 2}, {2, 5, 3}, {6, 7, 4}};  // of five things
  const struct {
    KInt32 clusterCount;
    std::vector<KInt32> labels;
  } cases[] = {{1, {1, 1, 1, 1, 1}},
               {2, {1, 2, 2, 2, 1}},
               {3, {3, 2, 1, 2, 3}},
               {5, {1, 2, 3, 4, 5}},
               {9, {1, 2, 3, 4, 5}}};
  for (const auto& [clusterCount, expected] : cases) {
    std::vector<KInt32> labels(5);
    K_OK(KleCutTree(merges, clusterCount, labels));
    EXPECT_EQ(labels, expected) << clusterCount;
  }
}
