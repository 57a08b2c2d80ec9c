// The layers that multiply and shift whole channels.

#include <cmath>
#include <limits>

#include "core/base/KVectorised.h"
#include "knet/KLayer.h"

namespace {

struct Change {
  KSingle origin = 0, factor = 1, summand = 0;
};
K_VECTORISED void Apply(const Change& c, const KSingle* pInput, KSingle* pOutput, KInt32 count) {
  const Change change = c;
  for (KInt32 i = 0; i < count; i++)
    pOutput[i] = (pInput[i] - change.origin) * change.factor + change.summand;
}

struct KLayerBatchNorm final : KLayer {  // to a mean of 0 and a deviation of 1
  KInt32 usesGlobalStatistics = 1;
  KSingle movingAverageFraction = 0.999f, epsilon = 1e-5f;

  KLayerBatchNorm() : KLayer(KLayerType::BatchNorm) {}
  KResult Transfer(KLayerFields& fields) override {
    K_TRY(fields(usesGlobalStatistics, movingAverageFraction, epsilon));
    return usesGlobalStatistics ? KResult(0) : KErrorReportW(keNotImplemented);
  }
  bool WorksInPlace() const override { return true; }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
};

KResult KLayerBatchNorm::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  K_VALID_AS(bottom.dimensionCount >= 2 && blobs.count >= 3, u"hLayer");
  for (const KInt32 statistics : {0, 1}) K_TRY(KLayerCheckBlob(*this, statistics, {bottom[1]}));
  run.tops[0]->shape = bottom;
  return 0;
}

KResult KLayerBatchNorm::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KInt32 channelCount = bottom.shape[1], size = bottom.shape.Count(2);
  const KSingle weight = blobs[2]->data[0];  // of the sums
  const KSingle scale = weight < std::numeric_limits<KSingle>::epsilon() ? 0 : 1 / weight;
  for (KInt32 i = 0; i < bottom.shape[0] * channelCount; i++) {
    const KInt32 channel = i % channelCount;
    const Change change{.origin = blobs[0]->data[channel] * scale,
                        .factor = 1 / std::sqrt(blobs[1]->data[channel] * scale + epsilon)};
    Apply(change, bottom.data + KSSizeType(i) * size, top.data + KSSizeType(i) * size, size);
  }
  return 0;
}

struct KLayerScale final : KLayer {
  KInt32 axis = 1;  // the first of those that have factors of their own
  KInt32 axisCount = 1, hasBias = 0;

  KLayerScale() : KLayer(KLayerType::Scale) {}
  KResult Transfer(KLayerFields& fields) override { return fields(axis, axisCount, hasBias); }
  bool WorksInPlace() const override { return true; }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;

 private:
  const KBlobShape& FactorShape(const KLayerRun& run) const {
    return run.bottoms.count == 2 ? run.bottoms[1]->shape : blobs[0]->shape;
  }
  KInt32 FirstAxis(const KLayerRun& run) const {
    const KInt32 dimensionCount = run.bottoms[0]->shape.dimensionCount;
    return FactorShape(run).dimensionCount == 0 ? 0 : axis < 0 ? axis + dimensionCount : axis;
  }
};

KResult KLayerScale::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 2, 1, 1));
  K_VALID_AS(run.bottoms.count == 2 || blobs.count > 0, u"hLayer");
  const KBlobShape &bottom = run.bottoms[0]->shape, &factors = FactorShape(run);
  const KInt32 first = FirstAxis(run);
  K_VALID_AS(first >= 0 && first <= bottom.dimensionCount - factors.dimensionCount &&
                 std::equal(factors.begin(), factors.end(), bottom.begin() + first),
             u"hLayer");
  if (hasBias) K_TRY(KLayerCheckBlob(*this, 1, factors));
  run.tops[0]->shape = bottom;
  return 0;
}

KResult KLayerScale::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KSingle* pFactors = run.bottoms.count == 2 ? run.bottoms[1]->data : blobs[0]->data;
  const KInt32 factorCount = FactorShape(run).Count(), outerCount = bottom.shape.Count(0, FirstAxis(run)),
               size = bottom.shape.Count() / outerCount / factorCount;
  for (KInt32 i = 0; i < outerCount * factorCount; i++) {
    const Change change{.factor = pFactors[i % factorCount],
                        .summand = hasBias ? blobs[1]->data[i % factorCount] : 0};
    Apply(change, bottom.data + KSSizeType(i) * size, top.data + KSSizeType(i) * size, size);
  }
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerBatchNorm, KLayer)
K_OBJECT_TYPE(KLayerScale, KLayer)
