// Concat puts tensors together along an axis, Slice takes one apart.

#include "core/base/KFormat.h"
#include "knet/KLayer.h"

namespace {

KResult DescribeAxis(KInt32 axis, HKString* phValue) {
  return KStringFormatW(phValue, u"<data axis=\"{I}\"/>\n", axis);
}

// All parts in turn, for each combination of the dimensions before the axis.
template <class CopyPart>
void ForEachPart(const KLayerLinks<KTensor*>& parts, KSingle* pWhole, KInt32 axis, CopyPart copy) {
  for (KInt32 outer = 0; outer < parts[0]->shape.Count(0, axis); outer++)
    for (const KTensor* pPart : parts) {
      const KSSizeType size = pPart->shape.Count(axis);
      copy(pPart->data + outer * size, pWhole, size);
      pWhole += size;
    }
}

struct KLayerConcat final : KLayer {
  KInt32 axis = 1;

  KLayerConcat() : KLayer(KLayerType::Concat) {}
  KResult Transfer(KLayerFields& fields) override { return fields(axis); }
  KResult ToString(HKString, HKString* phValue) override { return DescribeAxis(axis, phValue); }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
};

KResult KLayerConcat::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 2, run.bottoms.maxCount, 1, 1));
  KBlobShape& top = run.tops[0]->shape;
  top = run.bottoms[0]->shape;
  KInt32 first;
  K_TRY(KLayerGetAxis(top, axis, &first));
  KInt64 size = 0;
  for (const KTensor* pBottom : run.bottoms) {
    KBlobShape shape = pBottom->shape;
    size += shape[first];
    shape[first] = top[first];
    K_VALID_AS(shape == top, u"arhBottom");
  }
  if (size > K_INT_MAX) return KErrorReportW(keOverflow);
  top[first] = KInt32(size);
  return 0;
}

KResult KLayerConcat::Forward(const KLayerRun& run) const {
  KInt32 first;
  K_TRY(KLayerGetAxis(run.tops[0]->shape, axis, &first));
  ForEachPart(run.bottoms, run.tops[0]->data, first,
              [](KSingle* pPart, KSingle* pWhole, KSSizeType size) { std::copy_n(pPart, size, pWhole); });
  return 0;
}

struct KLayerSlice final : KLayer {
  KInt32 axis = 1;
  KListOf<KInt32> points;  // where the second top begins, the third ...; none: all are as large

  KLayerSlice() : KLayer(KLayerType::Slice) {}
  KResult Transfer(KLayerFields& fields) override { return fields(axis, points); }
  KResult ToString(HKString, HKString* phValue) override { return DescribeAxis(axis, phValue); }
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;

 private:
  KResult CheckPoints(KInt32 topCount, KInt32 size) const;
};

KResult KLayerSlice::CheckPoints(KInt32 topCount, KInt32 size) const {
  if (points.count == 0)
    return size % topCount == 0
               ? KResult(0)
               : KErrorReportW(keArgument, u"Number of top blobs should evenly divide input slice axis");
  if (points.count != topCount - 1)
    return KErrorReportW(keArgument, u"pLayer->slicePointCount != topCount - 1");
  if (size < topCount) return KErrorReportW(keArgument, u"topCount > bottomSliceAxis");
  KInt32 previous = 0;
  for (const KInt32 point : points) {
    if (point <= previous) return KErrorReportW(keArgument, u"pLayer->arSlicePoints[i] <= prev");
    previous = point;
  }
  return previous < size ? KResult(0) : KErrorReportW(keArgument, u"count != bottomSize");
}

KResult KLayerSlice::SetUp(KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 2, run.tops.maxCount));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  const KInt32 topCount = run.tops.count;
  KInt32 first;
  K_TRY(KLayerGetAxis(bottom, axis, &first));
  K_TRY(CheckPoints(topCount, bottom[first]));
  const auto begin = [&](KInt32 top) {
    return points.count == 0 ? bottom[first] / topCount * top
           : top == 0        ? 0
           : top == topCount ? bottom[first]
                             : points[top - 1];
  };
  for (KInt32 i = 0; i < topCount; i++) {
    run.tops[i]->shape = bottom;
    run.tops[i]->shape[first] = begin(i + 1) - begin(i);
  }
  return 0;
}

KResult KLayerSlice::Forward(const KLayerRun& run) const {
  KInt32 first;
  K_TRY(KLayerGetAxis(run.bottoms[0]->shape, axis, &first));
  ForEachPart(run.tops, run.bottoms[0]->data, first,
              [](KSingle* pPart, KSingle* pWhole, KSSizeType size) { std::copy_n(pWhole, size, pPart); });
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerConcat, KLayer)
K_OBJECT_TYPE(KLayerSlice, KLayer)
