/*
 * Checks how edges are found in a small picture whose columns run round a circle and whose rows go
 * outwards, and how a two-class model then tells a boundary from clutter. The pictures are drawn
 * from formulas of light, so the place and slope of an edge are known beforehand. The model gets a
 * hand-made list of edges instead: its variances are set from that list first, then repeated
 * updates carry the same model on. The numeric helpers are tried where plain exponentials would
 * overflow.
 */
#include "biometrics/irises/images/KBoundaryModel.h"

#include <cfloat>
#include <cmath>
#include <functional>
#include <limits>

#include "tests/KTest.h"

namespace {

constexpr KInt32 columnCount = 96, rowCount = 16;

// Heights are passed to the formula from the middle of the picture: 16 rows run from -7.5 to 7.5.
// Candidate positions are compared in the same measure.
KFloatImage Draw(const std::function<double(int, double)>& light) {
  KFloatImage image;
  EXPECT_EQ(KFloatImageCreate(columnCount, rowCount, &image), 0);
  for (KInt32 y = 0; y < rowCount; y++)
    for (KInt32 x = 0; x < columnCount; x++) image.Row(y)[x] = KSingle(light(x, y - (rowCount - 1) / 2.0));
  return image;
}
double Step(double distance) { return 1 / (1 + std::exp(-2 * distance)); }

std::vector<KEdgeCandidate> Find(const KFloatImage& image) {
  KListOf<KEdgeCandidate> candidates;
  EXPECT_EQ(KEdgeCandidatesFind(image, &candidates), 0);
  return {candidates.begin(), candidates.end()};
}

}  // namespace

TEST(KEdgeCandidatesTest, AreWhereItGetsLighterOutwards) {
  EXPECT_TRUE(Find(Draw([](int, double) { return 0.7; })).empty());
  EXPECT_TRUE(Find(Draw([](int, double y) { return Step(-y); })).empty());
  // The direction is right here, but a contrast of 0.005 is too faint to count.
  EXPECT_TRUE(Find(Draw([](int, double y) { return 0.005 * Step(y); })).empty());
  const std::vector<KEdgeCandidate> level = Find(Draw([](int, double y) { return Step(y - 1.3); }));
  ASSERT_EQ(level.size(), columnCount);
  for (KInt32 x = 0; x < columnCount; x++) {
    EXPECT_EQ(level[KSizeType(x)].column, x);
    EXPECT_NEAR(level[KSizeType(x)].position, 1.3, 0.05);
    EXPECT_NEAR(level[KSizeType(x)].slope, 0, 1e-3);
  }
}

TEST(KEdgeCandidatesTest, KnowHowTheEdgeGoesOnRoundTheSeam) {
  const double step = 2 * M_PI / columnCount;
  // One whole wave fits the 96 columns, so the edge runs on smoothly from column 95 to column 0.
  const auto found = Find(Draw([=](int x, double y) { return Step(y - 2 * std::sin(x * step)); }));
  ASSERT_EQ(found.size(), columnCount);
  for (const KEdgeCandidate& c : found) {
    EXPECT_NEAR(c.position, 2 * std::sin(c.column * step), 0.1);
    // The slope has the opposite sign of the derivative of the position by column.
    EXPECT_NEAR(c.slope, -2 * step * std::cos(c.column * step), 0.03);
  }
}

TEST(KEdgeCandidatesTest, OnlyTheStrongestOfAPlaceStay) {
  const auto positions = [](double first, double second, double far) {
    std::vector<KInt32> result;
    const auto found = Find(Draw([=](int, double y) {
      return first * Step(3 * (y + 4)) + second * Step(3 * (y + 1)) + far * Step(3 * (y - 4));
    }));
    for (const KEdgeCandidate& c : found)
      if (c.column == 0) result.push_back(KInt32(std::lround(c.position)));
    return result;
  };
  // Equal edges eight rows apart both stay. An edge with a sixth of the strength of the other is
  // dropped. Of two edges three rows apart, at -4 and -1, the stronger one wins, while the one at
  // 4 is far enough away to stay.
  EXPECT_EQ(positions(0.3, 0, 0.3), (std::vector{-4, 4}));
  EXPECT_EQ(positions(0.3, 0, 0.05), std::vector{-4});
  EXPECT_EQ(positions(0.2, 0.4, 0.4), (std::vector{-1, 4}));
  KFloatImage low;
  K_OK(KFloatImageCreate(columnCount, 4, &low));
  EXPECT_TRUE(Find(low).empty());
}

TEST(KBoundaryModelTest, TellsTheBoundaryFromClutter) {
  std::vector<KEdgeCandidate> edges;
  for (KInt32 x = 0; x < columnCount;
       x++) {  // a lash or a reflection before every third place of the boundary
    // Boundary edges lie between 0.9 and 1.1, clutter between -7 and -3, so the sign of the
    // position tells the true class when the weights are checked.
    const KSingle grain = KSingle(std::sin(7 * x)) / 10;
    if (x % 3 == 0) edges.push_back({x, KSingle(x % 5) - 7, 0.3f, x % 2 ? 0.8f : -0.7f, 8 * grain});
    edges.push_back({x, 1 + grain, 0.3f, grain, grain / 10});
  }
  const std::vector<KSingle> logits(columnCount, FLT_MAX);
  const std::vector<KBoundarySample> samples(columnCount);
  KBoundaryModel model;
  // The weights follow the order of the edges, so both lists can be read by the same index.
  KBoundaryModelSetInitialVariances(edges, &model);
  for (int i = 0; i < 8; i++) K_OK(KBoundaryModelUpdate(4, edges, logits.data(), samples.data(), &model));
  for (KInt32 i = 0; i < model.weights.count; i++)
    EXPECT_NEAR(model.weights[i], edges[KSizeType(i)].position > 0, 0.2) << edges[KSizeType(i)].column;
}

TEST(KBoundaryModelTest, StaysSoundWithoutEdges) {
  KBoundaryModel model;
  constexpr KSingle least = KGaussianClass::leastVariance,
                    infinity = std::numeric_limits<KSingle>::infinity();
  KBoundaryModelSetInitialVariances({}, &model);
  // With no edges, null arrays and an infinite first argument must still leave finite variances
  // and a bias of 0.
  K_OK(KBoundaryModelUpdate(infinity, {}, nullptr, nullptr, &model));
  EXPECT_EQ(model.positionVariance, 0.25f);
  EXPECT_EQ(model.boundary.slopeVariance, least);
  EXPECT_EQ(model.clutter.curvatureVariance, 2 * least);
  EXPECT_EQ(model.bias, 0);
}

TEST(KBoundaryModelTest, AddsAndComparesWithoutOverflow) {
  EXPECT_FLOAT_EQ(KLogAddExp({0, 0}), KSingle(M_LN2));
  EXPECT_EQ(KLogAddExp({FLT_MAX, 0}), FLT_MAX);
  // The exponential of 200 is too large for a single and that of -200 too small, so the pair must
  // come out as exactly 0 and 1.
  const auto [none, all] = KSoftmaxPair({0, 200});
  EXPECT_EQ(none, 0);
  EXPECT_EQ(all, 1);
  const KLogisticRecord even[] = {{0, 3, 1}};  // 3 of 4 succeed where the logit is log 3
  KSingle bias = 0;
  for (int i = 0; i < 8; i++) bias = KLogisticBiasNewtonStep(even, bias);
  EXPECT_NEAR(bias, std::log(3), 1e-5);
  EXPECT_EQ(KLogisticBiasNewtonStep({}, 5), 5);
}
