#include "core/base/KFormat.h"
#include "knet/KBlas.h"
#include "knet/KLayer.h"

namespace {

struct KLayerInnerProduct final : KLayer {
  KInt32 output = -1, hasBias = 1;
  KInt32 axis = 1;  // the first of those that make one vector
  KInt32 isTransposed = 0;

  KLayerInnerProduct() : KLayer(KLayerType::InnerProduct) {}
  KResult Transfer(KLayerFields& fields) override;
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data out-size=\"{I}\"/>\n", output);
  }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
};

KResult KLayerInnerProduct::Transfer(KLayerFields& fields) {
  K_TRY(fields(output, hasBias, axis, isTransposed));
  return isTransposed ? KErrorReportW(keNotImplemented) : KResult(0);
}

KResult KLayerInnerProduct::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  KBlobShape& top = run.tops[0]->shape;
  KInt32 first;
  K_TRY(KLayerGetAxis(bottom, axis, &first));
  K_VALID_AS(top.dimensionCount > first && top[first] == output, u"hLayer");
  K_TRY(KLayerCheckBlob(*this, 0, {output, bottom.Count(first)}));
  if (hasBias) K_TRY(KLayerCheckBlob(*this, 1, {output}));
  top = bottom;
  top.dimensionCount = first + 1;
  top[first] = output;
  return 0;
}

KResult KLayerInnerProduct::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KInt32 vectorCount = top.shape.Count() / output, inputCount = bottom.shape.Count() / vectorCount;
  const KSingle* pWeights = blobs[0]->data;
  std::ranges::fill(top.Values(), 0.f);
  for (KInt32 i = 0; i < vectorCount && hasBias; i++)
    std::copy_n(blobs[1]->data, output, top.data + KSSizeType(i) * output);
  return vectorCount == 1
             ? KBlasGemvRowMajor(kbtNone, output, inputCount, 1, pWeights, bottom.data, 1, top.data)
             : KBlasGemmRowMajor(kbtNone, kbtTransposed, vectorCount, output, inputCount, 1, bottom.data,
                                 pWeights, 1, top.data);
}

}  // namespace

K_OBJECT_TYPE(KLayerInnerProduct, KLayer)
