// A large finger image, at 1000 pixels per inch, in and out of a record that holds it without a file format.

#include <benchmark/benchmark.h>

#include <vector>

#include "standards/iso/common/BdifRawPixels.h"

constexpr KUInt32 width = 1500, height = 1500;

static void Convert(benchmark::State& state, auto convert) {
  const BdifRawFormat format{KInt32(state.range(0)), state.range(1) != 0};
  const KInt32 bitsPerPixel = format.depth <= 8 ? 8 : 16;
  const KSizeType stride = width * KSizeType(bitsPerPixel) / 8;
  std::vector<KUInt8> pixels(stride * height, 123), raw(format.Stride(width) * height, 45);
  for (auto _ : state) {
    convert(format, raw.data(), bitsPerPixel, pixels.data(), stride, width, height);
    benchmark::ClobberMemory();
  }
}
static void WriteRawPixels(benchmark::State& state) { Convert(state, BdifRawPixelsWrite); }
static void ReadRawPixels(benchmark::State& state) { Convert(state, BdifRawPixelsRead); }

#define K_FORMATS \
  ArgNames({"depth", "packed"})->ArgsProduct({{5, 7, 8, 12, 16}, {0, 1}})->Unit(benchmark::kMillisecond)
BENCHMARK(WriteRawPixels)->K_FORMATS;
BENCHMARK(ReadRawPixels)->K_FORMATS;
