// Turning a 4-megapixel image beside copying its bytes.

#include <benchmark/benchmark.h>

#include <cstring>

#include "media/image/KImageRotateFlip.h"

// Times a quarter turn of an image against a plain copy of the same bytes, the least that any such
// move of pixels would cost. NewImage makes the source for both and fills it, so that its memory
// is really in place before the clock starts.
static KRef<KImage> NewImage(const benchmark::State& state) {
  KRef<KImage> image;
  (void)KImageCreate(KPixelFormat(KUInt32(state.range(0))), 2048, 2048, 0, 0, image.Out());
  std::memset(image->Row(0), 1, image->stride * image->height);
  return image;
}

static void CopyBytes(benchmark::State& state) {
  const KRef<KImage> image = NewImage(state);
  for (auto _ : state) {
    KRef<KBuffer> copy;
    (void)KBufferCreate(image->stride * image->height, copy.Out());
    // Takes the rows in one go, along with any padding between them.
    std::memcpy(copy->ptr, image->Row(0), copy->size);
    benchmark::DoNotOptimize(copy->ptr);
  }
}

static void Rotate90(benchmark::State& state) {
  const KRef<KImage> image = NewImage(state);
  for (auto _ : state) {
    // Released in each round, like the buffer in CopyBytes, so both timings include the memory for
    // the result.
    KRef<KImage> result;
    (void)KImageRotateFlip(image, KImageRotateFlipType::Rotate90, result.Out());
  }
}

#define K_FORMATS Arg(kpfGrayscale8U)->Arg(kpfRgb8U)->Arg(kpfRgbA8U)->Unit(benchmark::kMillisecond)
BENCHMARK(CopyBytes)->K_FORMATS;
BENCHMARK(Rotate90)->K_FORMATS;
