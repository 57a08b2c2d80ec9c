#include "knet/KLayer.h"

namespace {

// Stands for what the caller brings. Of several inputs he brings the first; the others are all zero.
struct KLayerInput final : KLayer {
  KLayerInput() : KLayer(KLayerType::Input) {}
  KResult Transfer(KLayerFields& fields) override {
    KInt32 shapeCount = 0;  // they follow in the file, and no run needs them
    return fields(shapeCount);
  }
  KResult SetUp(KLayerRun& run) const override {
    const KInt32 bottomCount = run.bottoms.count, topCount = run.tops.count;
    K_IN_RANGE(bottomCount, 0, 0);
    K_IN_RANGE(topCount, 1, 2);
    return 0;
  }
  KResult Forward(const KLayerRun& run) const override {
    for (const KTensor* pTop : run.tops) std::ranges::fill(pTop->Values(), 0.f);
    return 0;
  }
  KResult CheckFingerNet() const override { return 0; }
};

}  // namespace

K_OBJECT_TYPE(KLayerInput, KLayer)
