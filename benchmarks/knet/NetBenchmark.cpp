// Whole runs on one thread. pytorch.py times the same networks in PyTorch.

#include <benchmark/benchmark.h>

#include "tests/knet/NetWriter.h"

namespace {

// Builds networks in memory with NetWriter and times their forward runs on random input. The
// builders chain layers by the blob index that each call returns, and Run then appends an average,
// loads the net and asks for its activations again and again. CopyFeatures copies a blob of the
// shape that the depthwise and rectifier nets take, as a floor for their times.
NetWriter Convolutions() {  // the first three halve the image
  NetWriter net({1, 1, 500, 500});
  // x is the blob that the next layer reads, and 0 is the input of the net.
  KInt32 x = 0, stride = 2;
  for (const KInt32 outputs : {16, 32, 64, 64, 64, 64}) {
    x = net.Convolution(x, {.outputs = outputs, .kernel = 3, .stride = stride, .pad = 1});
    // Changed only after the layer is added, so the first layer with 64 outputs still has stride
    // 2. The side goes from 500 to 250, 125 and 63, and then stays.
    if (outputs == 64) stride = 1;
  }
  return net;
}

NetWriter Separable() {  // kernels of 3 x 3 over single channels, and of 1 x 1 over all
  NetWriter net({1, 3, 224, 224});
  // inputs follows the number of channels in x, here 32, and the stride of 2 takes the side from
  // 224 to 112.
  KInt32 x = net.ReLU(net.Convolution(0, {.outputs = 32, .kernel = 3, .stride = 2, .pad = 1})), inputs = 32;
  // Each pair holds the outputs of the 1 x 1 convolution and the stride of the 3 x 3 one before
  // it. Four of the strides are 2, which takes the side from 112 down to 7.
  for (const auto& [outputs, stride] : std::initializer_list<std::pair<KInt32, KInt32>>{{64, 1},
                                                                                        {128, 2},
                                                                                        {128, 1},
                                                                                        {256, 2},
                                                                                        {256, 1},
                                                                                        {512, 2},
                                                                                        {512, 1},
                                                                                        {512, 1},
                                                                                        {512, 1},
                                                                                        {512, 1},
                                                                                        {512, 1},
                                                                                        {1024, 2},
                                                                                        {1024, 1}}) {
    // With as many groups as channels, each kernel sees one channel, so outputs has to equal
    // inputs.
    x = net.ReLU(
        net.Convolution(x, {.outputs = inputs, .kernel = 3, .stride = stride, .pad = 1, .group = inputs}));
    // This one mixes the channels, and it alone changes their number.
    x = net.ReLU(net.Convolution(x, {.outputs = outputs}));
    // The next pair's group count depends on this.
    inputs = outputs;
  }
  return net;
}

constexpr KBlobShape features{1, 64, 250, 250};

NetWriter Depthwise(KInt32 stride) {
  NetWriter net(features);
  // A stride of 1 keeps the side at 250, and 2 makes it 125.
  net.ReLU(net.Convolution(0, {.outputs = 64, .kernel = 3, .stride = stride, .pad = 1, .group = 64}));
  return net;
}

NetWriter Rectifier() {
  NetWriter net(features);
  net.ReLU(0);
  return net;
}

void Run(benchmark::State& state, NetWriter writer) {
  // Has to come before Load. The builders append in order, so the last layer's top is the end of
  // the network.
  writer.GlobalAverage(writer.layers.back().tops[0]);  // so that no large output is copied
  // Loaded once, outside the loop, so that only the runs are timed.
  const KRef<KNet> net = writer.Load();
  const KRef<KBlob> input = writer.random.Blob(writer.blobs[0]);
  for (auto _ : state) {
    KRef<KBlob> output;
    if (KNetGetActivations(net, input, -1, output.Out()) < 0) state.SkipWithError("failed");
  }
}

void CopyFeatures(benchmark::State& state) {  // what the memory alone takes
  const KRef<KBlob> input = RandomValues().Blob(features), output = RandomValues().Blob(features);
  for (auto _ : state) {
    std::ranges::copy(KBlobValues(input), output->data);
    // Makes the compiler treat the copied values as read, or it could drop the copy.
    benchmark::ClobberMemory();
  }
}

}  // namespace

BENCHMARK_CAPTURE(Run, convolutions, Convolutions())->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Run, separable, Separable())->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Run, depthwise, Depthwise(1))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Run, depthwise_halving, Depthwise(2))->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Run, rectifier, Rectifier())->Unit(benchmark::kMillisecond);
BENCHMARK(CopyFeatures)->Unit(benchmark::kMillisecond);
