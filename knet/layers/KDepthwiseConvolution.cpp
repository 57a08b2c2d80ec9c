#include "core/base/KVectorised.h"
#include "knet/layers/KConvolution.h"

namespace {

constexpr KInt32 size = 3;  // of the kernel, both ways

struct Window {  // three rows of the input, around that of the output
  const KSingle* rows[size];
  KSingle weights[size][size];
  KSingle bias;
};

[[gnu::always_inline]] inline KSingle Sum(const Window& window, KInt64 first, KInt32 begin, KInt32 end) {
  KSingle sum = window.bias;
  for (KInt32 i = 0; i < size; i++)
    for (KInt32 j = begin; j < end; j++) sum += window.weights[i][j] * window.rows[i][first + j];
  return sum;
}

template <KInt32 stride>  // 0: any
[[gnu::always_inline]] inline void FillRow(const Window& w, const KConvolutionAxis& x, bool rectifies,
                                           KSingle* __restrict pOutput) {
  const Window window = w;  // whose weights stay in registers
  const KInt64 step = stride ? stride : x.stride;
  const auto rectify = [=](KSingle value) { return rectifies && value < 0 ? 0 : value; };
  const auto fillEdge = [&](KInt32 column) {
    const KInt64 first = column * step - 1;
    pOutput[column] = rectify(Sum(window, first, first < 0, KInt32(std::min<KInt64>(size, x.input - first))));
  };
  fillEdge(0);
  for (KInt32 i = 1; i < x.output - 1; i++) pOutput[i] = rectify(Sum(window, i * step - 1, 0, size));
  fillEdge(x.output - 1);
}

K_VECTORISED void Convolve(const KConvolution& c, const KConvolutionData& data) {
  for (KInt32 y = 0; y < c.y.output; y++) {
    Window window{.bias = data.bias ? data.bias[0] : 0};
    const KInt64 middle = KInt64(y) * c.y.stride;
    for (KInt32 i = 0; i < size; i++) {
      const KInt64 row = middle - 1 + i;
      const bool isInside = row >= 0 && row < c.y.input;
      window.rows[i] = data.input + (isInside ? row : middle) * c.x.input;
      for (KInt32 j = 0; j < size; j++) window.weights[i][j] = isInside ? data.weights[i * size + j] : 0;
    }
    KSingle* pOutput = data.output + KSSizeType(y) * c.x.output;
    if (c.x.stride == 1)
      FillRow<1>(window, c.x, data.rectifies, pOutput);
    else if (c.x.stride == 2)
      FillRow<2>(window, c.x, data.rectifies, pOutput);
    else
      FillRow<0>(window, c.x, data.rectifies, pOutput);
  }
}

}  // namespace

bool KConvolutionIsDepthwise(const KConvolution& c) {
  const auto fits = [](const KConvolutionAxis& axis) {
    return axis.kernel == size && axis.pad == 1 && axis.dilation == 1;
  };
  return c.channels == 1 && c.outputs == 1 && fits(c.y) && fits(c.x);
}

void KConvolveDepthwise(const KConvolution& c, const KConvolutionData& data) { Convolve(c, data); }
