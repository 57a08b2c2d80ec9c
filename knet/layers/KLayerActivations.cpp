// The layers that change each value by itself.

#include <cmath>
#include <limits>

#include "core/base/KFormat.h"
#include "core/base/KVectorised.h"
#include "knet/KLayer.h"

namespace {

struct Activation : KLayer {
  using KLayer::KLayer;
  bool WorksInPlace() const override { return true; }
  KResult SetUp(KLayerRun& run) const override {
    K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
    run.tops[0]->shape = run.bottoms[0]->shape;
    return 0;
  }

 protected:
  template <class Function>
  static KResult Apply(const KLayerRun& run, Function function) {
    std::ranges::transform(run.bottoms[0]->Values(), run.tops[0]->data, function);
    return 0;
  }
};

K_VECTORISED void Rectify(const KSingle* pInput, KSingle* pOutput, KInt32 count, KSingle slope) {
  for (KInt32 i = 0; i < count; i++) {  // a choice of factors would become a jump for each value
    const KSingle positive = pInput[i] < 0 ? 0 : pInput[i], negative = pInput[i] < 0 ? pInput[i] : 0;
    pOutput[i] = positive + negative * slope;
  }
}

struct KLayerReLU final : Activation {
  KSingle slope = 0;  // of negative values

  KLayerReLU() : Activation(KLayerType::ReLU) {}
  KResult Transfer(KLayerFields& fields) override { return fields(slope); }
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data negative_slope=\"{AS}\"/>\n", KLayerNumberText(slope));
  }
  KResult Forward(const KLayerRun& run) const override {
    Rectify(run.bottoms[0]->data, run.tops[0]->data, run.tops[0]->shape.Count(), slope);
    return 0;
  }
  KRectification Rectification() const override { return {.isWanted = slope == 0}; }
  KResult CheckFingerNet() const override { return 0; }
};

struct KLayerPReLU final : Activation {  // with a slope for each channel
  KInt32 isShared = 0;                   // the first slope is for all

  KLayerPReLU() : Activation(KLayerType::PReLU) {}
  KResult Transfer(KLayerFields& fields) override { return fields(isShared); }
  KResult SetUp(KLayerRun& run) const override {
    K_TRY(Activation::SetUp(run));
    const KBlobShape& shape = run.bottoms[0]->shape;
    K_VALID_AS(shape.dimensionCount >= 2, u"hLayer");
    return isShared && blobs.count > 0 ? KResult(0) : KLayerCheckBlob(*this, 0, {shape[1]});
  }
  KResult Forward(const KLayerRun& run) const override {
    const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
    const KInt32 size = bottom.shape.Count(2), channelCount = bottom.shape[1];
    for (KInt32 i = 0; i < bottom.shape[0] * channelCount; i++)
      Rectify(bottom.data + KSSizeType(i) * size, top.data + KSSizeType(i) * size, size,
              blobs[0]->data[isShared ? 0 : i % channelCount]);
    return 0;
  }
};

KResult DescribeType(const KWChar* szType, HKString* phValue) {
  return KStringFormatW(phValue, u"<data type=\"{S}\"/>\n", szType);
}

struct KLayerSigmoid final : Activation {
  KLayerSigmoid() : Activation(KLayerType::Sigmoid) {}
  KResult ToString(HKString, HKString* phValue) override { return DescribeType(u"sigmoid", phValue); }
  KResult Forward(const KLayerRun& run) const override {
    return Apply(run, [](KSingle x) { return 1 / (KSingle(std::exp(-KDouble(x))) + 1); });
  }
};

struct KLayerTanH final : Activation {
  KLayerTanH() : Activation(KLayerType::TanH) {}
  KResult ToString(HKString, HKString* phValue) override { return DescribeType(u"tanh", phValue); }
  KResult Forward(const KLayerRun& run) const override {
    return Apply(run, [](KSingle x) { return 2 / (KSingle(std::exp(-2 * KDouble(x))) + 1) - 1; });
  }
};

struct KLayerClip final : Activation {
  KSingle minimum = std::numeric_limits<KSingle>::lowest(), maximum = std::numeric_limits<KSingle>::max();

  KLayerClip() : Activation(KLayerType::Clip) {}
  KResult Transfer(KLayerFields& fields) override { return fields(minimum, maximum); }
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data min=\"{AS}\" max=\"{AS}\"/>\n", KLayerNumberText(minimum),
                          KLayerNumberText(maximum));
  }
  KRectification Rectification() const override {
    return {.isWanted = minimum == 0 && maximum > 0 && std::isfinite(maximum), .greatest = maximum};
  }
  KResult Forward(const KLayerRun& run) const override {
    return Apply(run, [this](KSingle x) {
      const KSingle low = maximum < x ? maximum : x;
      return minimum < low ? low : minimum;  // of NaN, the minimum
    });
  }
};

}  // namespace

K_OBJECT_TYPE(KLayerReLU, KLayer)
K_OBJECT_TYPE(KLayerPReLU, KLayer)
K_OBJECT_TYPE(KLayerSigmoid, KLayer)
K_OBJECT_TYPE(KLayerTanH, KLayer)
K_OBJECT_TYPE(KLayerClip, KLayer)
