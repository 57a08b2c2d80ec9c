// Convolution, and deconvolution, which is its reverse: there each input adds the kernel to the outputs.

#include "core/base/KFormat.h"
#include "core/base/KVectorised.h"
#include "knet/KBlas.h"
#include "knet/KLayer.h"
#include "knet/layers/KConvolution.h"

namespace {

struct KernelLayer : KLayer {
  KInt32 output = -1, hasBias = 1;
  KLayerPair pad, kernel, stride{1, 1}, dilation{1, 1};
  KInt32 group = 1, channelAxis = 1;
  KLayerPair skipped;  // first rows and columns of all kernels that are zeros

  using KLayer::KLayer;
  KResult Transfer(KLayerFields& fields) override;
  KResult ToString(HKString hFormat, HKString* phValue) override;

 protected:
  KResult CheckTensors(const KLayerRun& run) const;
  // Of one group. The kernel moves over the large side; each of its places is a value of the small one.
  KConvolution Between(const KBlobShape& large, const KBlobShape& small) const {
    return {.channels = large[1] / group,
            .outputs = small[1] / group,
            .y = Axis(&KLayerPair::y, large[2], small[2]),
            .x = Axis(&KLayerPair::x, large[3], small[3])};
  }
  KConvolutionAxis Axis(KInt32 KLayerPair::*side, KInt32 input, KInt32 output) const {
    const KInt32 before = skipped.*side;
    return {input,          output, kernel.*side - before, stride.*side, pad.*side - before * dilation.*side,
            dilation.*side, before};
  }
};

KResult KernelLayer::Transfer(KLayerFields& fields) {
  K_TRY(fields(output, hasBias, pad, kernel, group, stride, dilation, channelAxis));
  if (!kernel.IsAtLeast(1)) return KErrorReportW(keNotImplemented);
  return KLayerIsKernelSound(kernel, stride, pad, dilation) && output >= 1 && group >= 1 &&
                 output % group == 0
             ? KResult(0)
             : KErrorReportW(keFormat);
}

KResult KernelLayer::ToString(HKString, HKString* phValue) {
  return KStringFormatW(phValue,
                        u"<data dilation-x=\"{I}\" dilation-y=\"{I}\" group=\"{I}\" kernel-x=\"{I}\" "
                        u"kernel-y=\"{I}\" output=\"{I}\" pad-b=\"{I}\" pad-r=\"{I}\" pad-x=\"{I}\" "
                        u"pad-y=\"{I}\" stride=\"{I},{I},{I},{I}\" stride-x=\"{I}\" stride-y=\"{I}\"/>\n",
                        dilation.x, dilation.y, group, kernel.x, kernel.y, output, pad.x, pad.y, pad.x, pad.y,
                        1, 1, stride.y, stride.x, stride.x, stride.y);
}

KResult KernelLayer::CheckTensors(const KLayerRun& run) const {
  K_TRY(KLayerCheckCounts(run, 1, 1, 1, 1));
  K_VALID_AS(channelAxis == 1, u"hLayer");
  const KBlobShape &bottom = run.bottoms[0]->shape, &top = run.tops[0]->shape;
  if (bottom.dimensionCount != 4) return KErrorReportW(keNotImplemented);
  K_VALID_AS(bottom[1] % group == 0 && top.dimensionCount == 4 && top[1] == output, u"hLayer");
  K_TRY(KLayerCheckBlob(*this, 0, {output / group, bottom[1], kernel.y, kernel.x}));
  return hasBias ? KLayerCheckBlob(*this, 1, {output}) : KResult(0);
}

struct KLayerConvolution final : KernelLayer {
  KLayerConvolution() : KernelLayer(KLayerType::Convolution) {}
  void Prepare() override;
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
  bool CanRectify() const override { return true; }
  KRows RowsSeen(KRows rows) const override {
    return TransformsKernels() ? KRows() : Axis(&KLayerPair::y, 0, 0).Seen(rows);
  }
  KResult CheckFingerNet() const override;

 private:
  // Before each run, so that a run of few rows isn't worth it.
  bool TransformsKernels() const {
    constexpr KInt32 manyChannels = 32;
    const KBlobShape& weights = blobs[0]->shape;
    return weights[1] >= manyChannels && weights[2] == 3 && weights[3] == 3;
  }
};

// Images that have a border at their end alone are stored as ones with a border all around, and kernels whose
// first row and column are zeros.
void KLayerConvolution::Prepare() {
  bool skipsRow = pad.y >= dilation.y && kernel.y > 1, skipsColumn = pad.x >= dilation.x && kernel.x > 1;
  const std::span<const KSingle> weights = blobs.count > 0 ? KBlobValues(blobs[0]) : std::span<KSingle>();
  const KSizeType size = KSizeType(kernel.y) * KSizeType(kernel.x);
  for (KSizeType first = 0; first + size <= weights.size() && (skipsRow || skipsColumn); first += size) {
    const KSingle* pKernel = &weights[first];
    for (KInt32 j = 0; j < kernel.x; j++) skipsRow &= pKernel[j] == 0;
    for (KInt32 i = 0; i < kernel.y; i++) skipsColumn &= pKernel[i * kernel.x] == 0;
  }
  skipped = {skipsRow, skipsColumn};
}

KResult KLayerConvolution::SetUp(KLayerRun& run) const {
  K_TRY(CheckTensors(run));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  const auto size = [](KInt64 input, KInt64 kernel, KInt64 stride, KInt64 pad, KInt64 dilation) {
    const KInt64 places = input + 2 * pad - (kernel - 1) * dilation;
    return places < 1 ? 0 : (places - 1) / stride + 1;
  };
  K_TRY(KLayerShapeImages(run, output, size(bottom[2], kernel.y, stride.y, pad.y, dilation.y),
                          size(bottom[3], kernel.x, stride.x, pad.x, dilation.x)));
  run.workspaceSize = KConvolutionGetWorkspaceSize(Between(bottom, run.tops[0]->shape));
  return 0;
}

KResult KLayerConvolution::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KConvolution convolution = Between(bottom.shape, top.shape);
  const KSSizeType weightCount = blobs[0]->shape.Count() / group;
  for (KSSizeType i = 0; i < KSSizeType(bottom.shape[0]) * group; i++) {
    const KSSizeType g = i % group;
    KConvolve(convolution, {.weights = blobs[0]->data + g * weightCount,
                            .bias = hasBias ? blobs[1]->data + g * convolution.outputs : nullptr,
                            .rectification = run.rectification,
                            .rows = run.rows,
                            .input = bottom.data + i * convolution.channels * bottom.PlaneSize(),
                            .inputPlane = bottom.PlaneSize(),
                            .output = top.data + i * convolution.outputs * top.PlaneSize(),
                            .outputPlane = top.PlaneSize(),
                            .workspace = run.workspace});
  }
  return 0;
}

// Of those with groups, only kernels of 3 x 3 over single channels.
KResult KLayerConvolution::CheckFingerNet() const {
  const bool isDepthwise = group == output && blobs.count > 0 &&
                           blobs[0]->shape == KBlobShape{group, 1, 3, 3} && pad.y == 1 && pad.x == 1 &&
                           dilation.y == 1 && dilation.x == 1;
  return group == 1 || isDepthwise ? KResult(0) : KErrorReportW(keFailed, u"grouped 1x1: not implemented");
}

struct KLayerDeconvolution final : KernelLayer {
  KLayerDeconvolution() : KernelLayer(KLayerType::Deconvolution) {}
  KResult SetUp(KLayerRun& run) const override;
  KResult Forward(const KLayerRun& run) const override;
};

// So many rows of the input at a time that what they add stays in the processor's cache.
KInt32 RowsAtATime(const KConvolution& c) {
  constexpr KInt64 cacheSize = 1 << 17;
  const KInt64 rowSize = KInt64(c.channels) * c.y.kernel * c.x.kernel * c.x.output;
  return KInt32(std::clamp<KInt64>(cacheSize / rowSize, 1, c.y.output));
}

KResult KLayerDeconvolution::SetUp(KLayerRun& run) const {
  K_TRY(CheckTensors(run));
  const KBlobShape& bottom = run.bottoms[0]->shape;
  const auto size = [](KInt64 input, KInt64 kernel, KInt64 stride, KInt64 pad, KInt64 dilation) {
    return (kernel - 1) * dilation + (input - 1) * stride - 2 * pad + 1;
  };
  K_TRY(KLayerShapeImages(run, output, size(bottom[2], kernel.y, stride.y, pad.y, dilation.y),
                          size(bottom[3], kernel.x, stride.x, pad.x, dilation.x)));
  const KConvolution c = Between(run.tops[0]->shape, bottom);
  run.workspaceSize = KInt64(RowsAtATime(c)) * c.channels * c.y.kernel * c.x.kernel * c.x.output;
  return 0;
}

// `pTerms` has a row for each weight of a channel, with a value for each input.
K_VECTORISED void AddTerms(const KConvolution& c, const KSingle* __restrict pTerms, KInt32 firstRow,
                           KInt32 rowCount, KSingle* __restrict pOutput) {
  for (KInt32 channel = 0; channel < c.channels; channel++, pOutput += KSSizeType(c.y.input) * c.x.input)
    for (KInt32 i = 0; i < c.y.kernel; i++)
      for (KInt32 j = 0; j < c.x.kernel; j++) {
        const KInt64 column = KInt64(j) * c.x.dilation - c.x.pad, stride = c.x.stride;
        const KPlacesInside inside(column, stride, c.x.input, c.x.output);
        for (KInt32 y = firstRow; y < firstRow + rowCount; y++, pTerms += c.x.output) {
          const KInt64 row = KInt64(y) * c.y.stride + KInt64(i) * c.y.dilation - c.y.pad;
          if (row < 0 || row >= c.y.input) continue;
          KSingle* pRow = pOutput + row * c.x.input;
          if (stride == 1)
            for (KInt64 x = inside.first; x < inside.last; x++) pRow[column + x] += pTerms[x];
          else
            for (KInt64 x = inside.first; x < inside.last; x++) pRow[column + x * stride] += pTerms[x];
        }
      }
}

KResult KLayerDeconvolution::Forward(const KLayerRun& run) const {
  const KTensor &bottom = *run.bottoms[0], &top = *run.tops[0];
  const KConvolution c = Between(top.shape, bottom.shape);
  const KInt32 channelSize = bottom.shape.Count(2), termCount = c.channels * c.y.kernel * c.x.kernel;
  const KSSizeType outputSize = KSSizeType(c.channels) * top.shape.Count(2);
  for (KSSizeType i = 0; i < KSSizeType(bottom.shape[0]) * group; i++) {
    const KSSizeType g = i % group;
    const KSingle* pInput = bottom.data + i * c.outputs * channelSize;
    KSingle* pOutput = top.data + i * outputSize;
    for (KInt32 channel = 0; channel < c.channels; channel++)
      std::fill_n(pOutput + KSSizeType(channel) * top.shape.Count(2), top.shape.Count(2),
                  hasBias ? blobs[1]->data[g * c.channels + channel] : 0.f);
    for (KInt32 y = 0; y < c.y.output; y += RowsAtATime(c)) {
      const KInt32 rowCount = std::min(RowsAtATime(c), c.y.output - y), valueCount = rowCount * c.x.output;
      K_TRY(KBlasSgemm(kboRowMajor, kbtTransposed, kbtNone, termCount, valueCount, c.outputs, 1,
                       blobs[0]->data + g * c.outputs * termCount, termCount,
                       pInput + KSSizeType(y) * c.x.output, channelSize, 0, run.workspace, valueCount));
      AddTerms(c, run.workspace, y, rowCount, pOutput);
    }
  }
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KLayerConvolution, KLayer)
K_OBJECT_TYPE(KLayerDeconvolution, KLayer)
