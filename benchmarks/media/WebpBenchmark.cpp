// WebP files beside plain libwebp with the same settings. The argument says whether they are lossless.

#include <benchmark/benchmark.h>
#include <webp/decode.h>
#include <webp/encode.h>

#include "benchmarks/media/Scene.h"
#include "core/object/KType.h"
#include "media/formats/webp/WebPInfo.h"

// Times reading and writing one RGB scene as WebP, through this library's Load and Save and
// through bare libwebp calls. SaveWebp makes the file for both readers, so they decode the same
// bytes, and it is also what WriteWebp times. Scenes and the files to read are made before the
// loops and don't count.
static KRef<KBuffer> SaveWebp(HKImage hImage, bool isLossless) {
  KRef<WebPInfo> info;
  (void)KCreate(info.Out());
  info->isLossless = isLossless;
  return Save(hImage, KImageFormatGetWebP, info);
}

static void ReadWebpWithLibwebp(benchmark::State& state) {
  const KRef<KBuffer> file = SaveWebp(Scene(kpfRgb8U), state.range(0));
  for (auto _ : state) {
    int width, height;
    KUInt8* pPixels = WebPDecodeRGB(KBufferBytes(file).data(), file->size, &width, &height);
    benchmark::DoNotOptimize(pPixels);
    WebPFree(pPixels);
  }
}

static void ReadWebp(benchmark::State& state) {
  const KRef<KBuffer> file = SaveWebp(Scene(kpfRgb8U), state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

static void WriteWebpWithLibwebp(benchmark::State& state) {
  const KRef<KImage> image = Scene(kpfRgb8U);
  for (auto _ : state) {
    WebPConfig config;
    WebPPicture picture;
    WebPMemoryWriter memory;
    (void)WebPConfigPreset(&config, WEBP_PRESET_DEFAULT, 75);
    (void)WebPPictureInit(&picture);
    WebPMemoryWriterInit(&memory);
    // With argument 1 all three become 1: lossless coding, colours kept under transparent pixels,
    // and ARGB input instead of YUV. This has to follow the preset and the init, which fill in
    // defaults, and precede the import, which looks at use_argb.
    config.lossless = config.exact = picture.use_argb = int(state.range(0));
    picture.width = picture.height = sceneSize;
    picture.writer = WebPMemoryWrite;
    picture.custom_ptr = &memory;
    (void)WebPPictureImportRGB(&picture, image->Row(0), int(image->stride));
    (void)WebPEncode(&config, &picture);
    benchmark::DoNotOptimize(memory.mem);
    WebPPictureFree(&picture);
    // The picture doesn't own the written bytes, so they are freed apart from it.
    WebPMemoryWriterClear(&memory);
  }
}

static void WriteWebp(benchmark::State& state) {
  const KRef<KImage> image = Scene(kpfRgb8U);
  for (auto _ : state) benchmark::DoNotOptimize(SaveWebp(image, state.range(0))->size);
}

#define K_MODES Arg(false)->Arg(true)->Unit(benchmark::kMillisecond)
BENCHMARK(ReadWebpWithLibwebp)->K_MODES;
BENCHMARK(ReadWebp)->K_MODES;
BENCHMARK(WriteWebpWithLibwebp)->K_MODES;
BENCHMARK(WriteWebp)->K_MODES;
