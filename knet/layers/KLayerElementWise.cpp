#include "core/base/KFormat.h"
#include "core/base/KVectorised.h"
#include "knet/KLayer.h"

namespace {

enum : KInt32 { operationProduct, operationSum, operationMaximum };

struct KLayerElementWise final : KLayer {  // joins tensors of one shape, value by value
  KInt32 operation = operationSum;
  KListOf<KSingle> coefficients;  // of a sum; none: all 1
  KInt32 hasStableGradient = 1;   // matters to the training

  KLayerElementWise() : KLayer(KLayerType::ElementWise) {}
  KResult Transfer(KLayerFields& fields) override {
    return fields(operation, coefficients, hasStableGradient);
  }
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data coeff=\"\" operation=\"{S}\"/>\n",
                          operation == operationSum ? u"sum" : u"max");
  }
  bool WorksInPlace() const override { return true; }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
  KResult CheckFingerNet() const override { return 0; }
};

KResult KLayerElementWise::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 2, run.bottoms.maxCount, 1, 1));
  K_VALID_AS(
      coefficients.count == 0 || (operation == operationSum && coefficients.count == run.bottoms.count),
      u"hLayer");
  K_VALID_AS(operation >= operationProduct && operation <= operationMaximum, u"pLayer->operation");
  for (const KTensor* pBottom : run.bottoms)
    if (pBottom->shape != run.bottoms[0]->shape)
      return KErrorReportW(keArgument, u"All bottom blobs shall be equal");
  run.tops[0]->shape = run.bottoms[0]->shape;
  return 0;
}

K_VECTORISED void Multiply(const KSingle* pA, const KSingle* pB, KSingle* pOutput, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) pOutput[i] = pA[i] * pB[i];
}
K_VECTORISED void Add(const KSingle* pA, KSingle factorA, const KSingle* pB, KSingle factorB,
                      KSingle* pOutput, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) pOutput[i] = pA[i] * factorA + pB[i] * factorB;
}
K_VECTORISED void TakeMaximum(const KSingle* pA, const KSingle* pB, KSingle* pOutput, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) pOutput[i] = pB[i] > pA[i] ? pB[i] : pA[i];
}

KResult KLayerElementWise::Forward(const KLayerRun& run) const {
  const auto coefficient = [this](KInt32 i) { return coefficients.count ? coefficients[i] : 1; };
  KSingle* pOutput = run.tops[0]->data;
  const KInt32 count = run.tops[0]->shape.Count();
  for (KInt32 i = 1; i < run.bottoms.count; i++) {
    const KSingle *pSoFar = i == 1 ? run.bottoms[0]->data : pOutput, *pNext = run.bottoms[i]->data;
    if (operation == operationProduct)
      Multiply(pSoFar, pNext, pOutput, count);
    else if (operation == operationSum)
      Add(pSoFar, i == 1 ? coefficient(0) : 1, pNext, coefficient(i), pOutput, count);
    else
      TakeMaximum(pSoFar, pNext, pOutput, count);
  }
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerElementWise, KLayer)
