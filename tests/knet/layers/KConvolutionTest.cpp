/*
 * Compares each variant of the convolution with a plain loop over the definition, on random shapes
 * and values. A generator picks the shape, Values fills weights, bias and input, Expected computes
 * the results once, and KConvolve must come near them with each variant. All draws come from one
 * generator with a fixed seed, so a case depends on the draws before it: the number in a failure
 * message means the same case only while these stay as they are.
 */
#include "knet/layers/KConvolution.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

std::mt19937 random_(1);

// Both ends can come up, and low must not exceed high.
KInt32 Number(KInt32 low, KInt32 high) { return std::uniform_int_distribution(low, high)(random_); }
std::vector<KSingle> Values(KSizeType count) {
  std::vector<KSingle> values(count);
  for (KSingle& value : values) value = std::uniform_real_distribution(-1.f, 1.f)(random_);
  return values;
}

KConvolutionAxis Axis(KInt32 maxInput, KInt32 kernel, KInt32 maxDilation) {
  KConvolutionAxis axis{.kernel = kernel, .stride = Number(1, 4), .dilation = Number(1, maxDilation)};
  // A kernel of 3 gets a pad of 1 here without a draw; others get it at least half the time, and
  // otherwise 0 to 3.
  axis.pad = kernel == 3 || Number(0, 1) == 0 ? 1 : Number(0, 3);
  const KInt32 reach = (kernel - 1) * axis.dilation;
  // The least input still gives one output: a kernel of 5 with a dilation of 4 and no pad reaches
  // 16 further, so it needs 17. The greatest input must not be below that, which 24 satisfies.
  axis.input = Number(std::max(1, reach + 1 - 2 * axis.pad), maxInput);
  axis.output = (axis.input + 2 * axis.pad - reach - 1) / axis.stride + 1;
  // Stored weights that lie before the ones in use and must be passed over.
  axis.skipped = Number(0, 2);
  return axis;
}

KConvolution AnyConvolution(bool isLarge) {
  const KInt32 maxDilation = 4;
  return {.channels = isLarge ? 40 : Number(1, 5),
          .outputs = Number(1, 19),
          .y = Axis(isLarge ? 90 : 24, Number(1, 5), maxDilation),
          .x = Axis(isLarge ? 200 : 70, Number(1, 5), maxDilation)};
}

KConvolution DepthwiseConvolution() {  // that keeps the size of the image or halves it
  const KInt32 stride = Number(1, 2), pad = stride == 1 ? 1 : Number(0, 1), skipped = Number(0, 1);
  // The pad is that before the image; what is missing after it counts as 0, too. With a stride of
  // 2 and no pad, 5 outputs have 10 inputs, and the last kernel covers 8 to 10, one beyond the
  // end.
  const auto axis = [=](KInt32 output) {
    return KConvolutionAxis{stride * output, output, 3, stride, pad, 1, skipped};
  };
  return {.channels = 1, .outputs = 1, .y = axis(Number(1, 24)), .x = axis(Number(1, 70))};
}

KConvolution ManyChannels() {  // under a kernel of 3 x 3
  const auto axis = [](KInt32 maxInput) {
    KConvolutionAxis axis{.kernel = 3, .stride = 1, .pad = Number(0, 4), .dilation = Number(1, 4)};
    // A kernel of 3 takes 2 * dilation from the size and the pad gives 2 * pad back. A dilation of
    // 4 without a pad thus needs 9 inputs for one output.
    axis.input = Number(std::max(1, 2 * (axis.dilation - axis.pad) + 1), maxInput);
    axis.output = axis.input + 2 * (axis.pad - axis.dilation);
    axis.skipped = Number(0, 1);
    return axis;
  };
  return {.channels = Number(16, 20), .outputs = Number(16, 20), .y = axis(50), .x = axis(120)};
}

// As the definition has it.
std::vector<KSingle> Expected(const KConvolution& c, const KConvolutionData& data) {
  std::vector<KSingle> outputs;
  for (KInt32 output = 0; output < c.outputs; output++)
    for (KInt32 y = 0; y < c.y.output; y++)
      for (KInt32 x = 0; x < c.x.output; x++) {
        // Adds in double, so the rounding of long sums hardly uses up the tolerance of the
        // comparison.
        double sum = data.bias ? data.bias[output] : 0;
        for (KInt32 channel = 0; channel < c.channels; channel++)
          for (KInt32 i = 0; i < c.y.kernel; i++)
            for (KInt32 j = 0; j < c.x.kernel; j++) {
              // Weights lie by output, channel, stored row and stored column; the skipped ones
              // count in the strides of this layout though they are never used.
              const KInt32 storedRow = (output * c.channels + channel) * c.y.StoredCount() + c.y.skipped + i;
              const KInt32 row = y * c.y.stride + i * c.y.dilation - c.y.pad,
                           column = x * c.x.stride + j * c.x.dilation - c.x.pad;
              if (row >= 0 && row < c.y.input && column >= 0 && column < c.x.input)
                sum += data.weights[storedRow * c.x.StoredCount() + c.x.skipped + j] *
                       data.input[(channel * c.y.input + row) * c.x.input + column];
            }
        // The limits apply to the finished sum, bias included.
        outputs.push_back(data.rectification.isWanted
                              ? std::clamp(KSingle(sum), 0.f, data.rectification.greatest)
                              : KSingle(sum));
      }
  return outputs;
}

}  // namespace

// Shapes of all sorts, so that tiles end in every place; some are wide or deep enough for several packings.
TEST(KConvolutionTest, AllVariantsGiveWhatTheDefinitionSays) {
  for (KInt32 i = 0; i < 400; i++) {
    // Numbers that leave 1 when divided by 50 are odd, so the large cases always reach
    // AnyConvolution: 1, 51 and so on to 351.
    const KConvolution c = i % 4 == 0   ? DepthwiseConvolution()
                           : i % 4 == 2 ? ManyChannels()
                                        : AnyConvolution(i % 50 == 1);
    const auto weights = Values(KSizeType(c.outputs) * c.channels * c.y.StoredCount() * c.x.StoredCount()),
               bias = Values(c.outputs), input = Values(KSizeType(c.channels) * c.y.input * c.x.input);
    // NaN spreads through sums, so workspace that is read before it is written spoils the result
    // and shows. The output below starts as NaN to reveal places left out.
    std::vector<KSingle> workspace(KSizeType(KConvolutionGetWorkspaceSize(c)), NAN);
    KConvolutionData data{.weights = weights.data(),
                          .bias = i % 3 ? bias.data() : nullptr,
                          .rectification = {.isWanted = i % 2 == 0, .greatest = i % 8 ? 1.5f : INFINITY},
                          .input = input.data(),
                          .inputPlane = KSSizeType(c.y.input) * c.x.input,
                          .outputPlane = KSSizeType(c.y.output) * c.x.output,
                          .workspace = workspace.data()};
    const std::vector<KSingle> expected = Expected(c, data);
    for (const KConvolutionVariant& variant : KConvolutionVariants()) {
      std::vector<KSingle> output(expected.size(), NAN);
      data.output = output.data();
      // With 10 rows and a draw of 4, the passes are 0 to 4 and 4 to 10; then 10 to 10 is empty
      // and ends the loop. A draw of 10 leaves only one pass. Each variant draws its own cut.
      for (data.rows = {0, Number(1, c.y.output)}; data.rows.Count() > 0;  // in one go, or in two
           data.rows = {data.rows.last, c.y.output})
        KConvolve(c, data, variant);
      for (KSizeType k = 0; k < output.size(); k++)
        ASSERT_NEAR(output[k], expected[k], 1e-5 * c.channels) << "case " << i << ", " << variant.width;
    }
  }
}
