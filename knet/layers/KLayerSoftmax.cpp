#include <cmath>
#include <limits>

#include "core/base/KFormat.h"
#include "knet/KLayer.h"

namespace {

struct KLayerSoftmax final : KLayer {  // makes shares of 1 of the values along an axis
  KInt32 axis = -1;

  KLayerSoftmax() : KLayer(KLayerType::Softmax) {}
  KResult Transfer(KLayerFields& fields) override { return fields(axis); }
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data axis=\"{I}\"/>\n", axis);
  }
  bool WorksInPlace() const override { return true; }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
};

KResult KLayerSoftmax::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  KInt32 first;
  K_TRY(KLayerGetAxis(run.bottoms[0]->shape, axis, &first));
  run.tops[0]->shape = run.bottoms[0]->shape;
  run.workspaceSize = 2 * KInt64(run.tops[0]->shape.Count(first + 1));
  return 0;
}

KSingle Share(KSingle distance) {  // from the greatest value
  constexpr KSingle lowest = -64;
  return distance < lowest ? 0 : KSingle(std::exp(KDouble(distance)));
}

KResult KLayerSoftmax::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KBlobShape& shape = bottom.shape;
  KInt32 first;
  K_TRY(KLayerGetAxis(shape, axis, &first));
  const KInt32 size = shape.Count(first + 1);
  KSingle *pGreatest = run.workspace, *pSums = pGreatest + size;
  for (KInt32 outer = 0; outer < shape.Count(0, first); outer++) {
    const auto forEach = [&](auto function) {  // of the values along the axis, and its place in a row of sums
      const KSSizeType begin = KSSizeType(outer) * shape[first] * size;
      for (KInt32 i = 0; i < shape[first]; i++)
        for (KInt32 j = 0; j < size; j++) {
          const KSSizeType at = begin + KSSizeType(i) * size + j;
          function(bottom.data[at], top.data[at], j);
        }
    };
    std::fill_n(pGreatest, size, std::numeric_limits<KSingle>::lowest());
    std::fill_n(pSums, size, 0.f);
    forEach([=](KSingle in, KSingle&, KInt32 j) { pGreatest[j] = std::max(pGreatest[j], in); });
    forEach([=](KSingle in, KSingle& out, KInt32 j) { pSums[j] += out = Share(in - pGreatest[j]); });
    forEach([=](KSingle, KSingle& out, KInt32 j) { out /= pSums[j]; });
  }
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerSoftmax, KLayer)
