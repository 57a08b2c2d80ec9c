// The 68 points of a face by a shape model of the size that trained ones have, from 15 starts.

#include <benchmark/benchmark.h>

#include <random>

#include "biometrics/model/FpHead.h"
#include "biometrics/model/FpModelFit.h"

namespace {

// Times the fit of a face's points with a model that has the dimensions of a trained one but
// random contents, on an image of noise. RandomModel fills the tables stage by stage in one flat
// list each, and their lengths must agree with the counts set at its start. The seeds are fixed,
// so each run does the same work.
KRef<FpModel> RandomModel() {
  KRef<FpModel> model;
  (void)KCreate(model.Out());
  FpModel& m = *model;
  std::mt19937 random(1);
  m.stageCount = 10, m.treesPerStage = 500, m.leafCount = 32, m.featuresPerStage = 500;
  m.halfLength = m.pointCount = FpHead::pointCount;
  m.shapeLength = m.coefficientCount = 2 * m.pointCount;
  for (KInt32 i = 0; i < m.shapeLength; i++) (void)m.meanShape.Add(KSingle(random() % 100) / 100);
  for (KInt32 i = 0; i < m.stageCount * m.featuresPerStage; i++)
    (void)m.features.Add({KInt32(random() % KUInt32(m.pointCount)), KSingle(random() % 100) / 1000, 0});
  // Counts within the 500 features of one stage, not among all 5,000.
  const auto feature = [&] { return KUInt16(random() % KUInt32(m.featuresPerStage)); };
  // A binary tree with 32 leaves has 31 inner nodes, so 10 stages of 500 trees take 155,000.
  for (KInt32 i = 0; i < m.stageCount * m.treesPerStage * (m.leafCount - 1); i++)
    (void)m.nodes.Add({feature(), feature(), KInt16(random() % 50)});
  (void)m.leaves.SetCount(m.stageCount * m.treesPerStage * m.leafCount * m.shapeLength);
  // All leaves hold the same small value: the path through a tree decides which memory is read,
  // not what is found there.
  for (KSingle& value : m.leaves) value = 1e-6f;
  return model;
}

void PutPointsOnAFace(benchmark::State& state) {
  const KRef<FpModel> model = RandomModel();
  KRef<KImage> image;
  (void)KImageCreate(kpfGrayscale8U, 640, 480, 0, 0, image.Out());
  std::mt19937 random(2);
  for (KUInt32 y = 0; y < image->height; y++)
    for (KUInt32 x = 0; x < image->width; x++) image->Row(y)[x] = KUInt8(random());
  KLFeaturePoint points[FpHead::pointCount];
  for (auto _ : state)
    benchmark::DoNotOptimize(
        FpModelFit(model, image, 200, 100, 250, 250, 0, 15, FpHead::pointCount, points).code);
}
BENCHMARK(PutPointsOnAFace)->Unit(benchmark::kMillisecond);

}  // namespace
