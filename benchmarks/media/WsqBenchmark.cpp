// WSQ files of an image as large as most fingerprints.

#include <benchmark/benchmark.h>

#include "benchmarks/media/Scene.h"
#include "media/image/KImageCopy.h"

// Times reading and writing WSQ on a grey crop of the scene; the crop and, for reading, the
// finished file are made before the loop, so the passes time nothing but Load or Save.
static KRef<KImage> Print() {
  KRef<KImage> print;
  (void)KImageCrop(Scene(kpfGrayscale8U), 0, 0, 500, 500, print.Out());
  return print;
}

static void ReadWsq(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Print(), KImageFormatGetWsq);
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

static void WriteWsq(benchmark::State& state) {
  const KRef<KImage> image = Print();
  for (auto _ : state) benchmark::DoNotOptimize(Save(image, KImageFormatGetWsq)->size);
}

BENCHMARK(ReadWsq)->Unit(benchmark::kMillisecond);
BENCHMARK(WriteWsq)->Unit(benchmark::kMillisecond);
