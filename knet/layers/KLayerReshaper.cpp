// The layers that give the same values another shape.

#include "core/base/KFormat.h"
#include "knet/KLayer.h"

namespace {

struct ShapeLayer : KLayer {
  using KLayer::KLayer;
  bool WorksInPlace() const override { return true; }
  KResult Forward(const KLayerRun& run) const override {
    if (run.tops[0]->data != run.bottoms[0]->data)
      std::ranges::copy(run.bottoms[0]->Values(), run.tops[0]->data);
    return 0;
  }
};

struct KLayerFlatten final : ShapeLayer {
  KInt32 axis = 1, endAxis = -1;  // these and all between them become one

  KLayerFlatten() : ShapeLayer(KLayerType::Flatten) {}
  KResult Transfer(KLayerFields& fields) override { return fields(axis, endAxis); }
  KResult ToString(HKString, HKString* phValue) override {
    return KStringFormatW(phValue, u"<data axis=\"{I}\"/>\n", axis);
  }
  KResult SetUp(KLayerRun& run) const override;
};

KResult KLayerFlatten::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  KBlobShape& top = run.tops[0]->shape;
  KInt32 first, last;
  K_TRY(KLayerGetAxis(bottom, axis, &first));
  K_TRY(KLayerGetAxis(bottom, endAxis, &last));
  K_VALID_AS(first <= last, u"hLayer");
  top = bottom;
  top[first] = bottom.Count(first, last + 1);
  top.dimensionCount =
      KInt32(std::copy(bottom.begin() + last + 1, bottom.end(), top.begin() + first + 1) - top.begin());
  return 0;
}

struct KLayerReshaper final : ShapeLayer {
  enum : KInt64 { copied = 0, inferred = -1 };  // in place of a dimension

  KListOf<KInt64> dimensions;
  KInt32 axis = 0, axisCount = -1;  // which dimensions they replace; -1: all from the axis on

  KLayerReshaper() : ShapeLayer(kltReshaper) {}
  KResult Transfer(KLayerFields& fields) override { return fields(dimensions, axis, axisCount); }
  KResult ToString(HKString hFormat, HKString* phValue) override;
  KResult SetUp(KLayerRun& run) const override;
};

KResult KLayerReshaper::ToString(HKString, HKString* phValue) {
  std::string list;
  for (const KInt64 dimension : dimensions)
    list += (list.empty() ? "" : ",") + std::to_string(KInt32(dimension));
  return KStringFormatW(phValue, u"<data axis=\"{I}\" dim=\"{AS}\" num_axes=\"{I}\"/>\n", axis, list,
                        axisCount);
}

KResult KLayerReshaper::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  const KInt64 first = axis < 0 ? axis + bottom.dimensionCount + 1 : axis,
               last = axisCount == -1 ? bottom.dimensionCount : first + axisCount,
               dimensionCount = bottom.dimensionCount - (last - first) + dimensions.count;
  if (first < 0 || last < first || last > bottom.dimensionCount || dimensionCount > KBlobShape::maxDimensions)
    return KErrorReportW(keFailed);

  KBlobShape top = bottom;
  top.dimensionCount = KInt32(dimensionCount);
  std::copy(bottom.begin() + last, bottom.end(), top.begin() + first + dimensions.count);
  KInt32* pInferred = nullptr;
  for (KInt32 i = 0; i < dimensions.count; i++) {
    KInt32& dimension = top[KInt32(first) + i];
    dimension = KInt32(dimensions[i]);
    if (dimension == copied && first + i < bottom.dimensionCount) dimension = bottom[KInt32(first) + i];
    if (dimension != inferred) continue;
    if (pInferred) return KErrorReportW(keFailed);
    pInferred = &dimension;
    dimension = 1;
  }
  K_TRY(KBlobShapeCheck(top));
  if (pInferred) *pInferred = bottom.Count() / top.Count();
  if (top.Count() != bottom.Count()) return KErrorReportW(keFailed);
  run.tops[0]->shape = top;
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerFlatten, KLayer)
K_OBJECT_TYPE(KLayerReshaper, KLayer)
