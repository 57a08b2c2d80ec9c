// Reading and writing of files beside plain libpng with the same settings, and beside copying the bytes.

#include <benchmark/benchmark.h>
#include <png.h>

#include <cstring>
#include <vector>

#include "benchmarks/media/Scene.h"
#include "core/services/streams/KMemoryStream.h"

namespace {

// ---- The same work in plain libpng ----

struct PlainReader {
  // The next byte to hand out. It points into the file's buffer, which has to outlive the reader.
  const KUInt8* p;
  // libpng expects exactly count bytes from each call and has no other source, so the pointer
  // moves on by the same amount.
  static void Read(png_structp png, png_bytep pData, std::size_t count) {
    auto& reader = *static_cast<PlainReader*>(png_get_io_ptr(png));
    std::memcpy(pData, reader.p, count);
    reader.p += count;
  }
};

// Appending is enough, as libpng writes a PNG from front to back.
void PlainWrite(png_structp png, png_bytep pData, std::size_t count) {
  auto& bytes = *static_cast<std::vector<KUInt8>*>(png_get_io_ptr(png));
  bytes.insert(bytes.end(), pData, pData + count);
}

// Decodes row by row into one block without gaps. The height is taken to be sceneSize, so it suits
// only files made from Scene.
std::vector<KUInt8> PlainLoad(HKBuffer hFile) {
  PlainReader reader{KBufferBytes(hFile).data()};
  png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  // Has to be set before png_read_info, which already reads through it.
  png_set_read_fn(png, &reader, PlainReader::Read);
  png_read_info(png, info);
  // Known only after the header is read: 2048 bytes for gray, 6144 for RGB.
  const KSizeType rowSize = png_get_rowbytes(png, info);
  std::vector<KUInt8> pixels(rowSize * sceneSize);
  for (KUInt32 y = 0; y < sceneSize; y++) png_read_row(png, &pixels[y * rowSize], nullptr);
  png_destroy_read_struct(&png, &info, nullptr);
  return pixels;
}

// Encodes in memory and returns the whole file. Any format but kpfRgb8U is written as 8-bit gray.
std::vector<KUInt8> PlainSave(const KImage& image) {
  std::vector<KUInt8> bytes;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  png_set_write_fn(png, &bytes, PlainWrite, nullptr);
  png_set_IHDR(png, info, sceneSize, sceneSize, 8,
               image.pixelFormat == kpfRgb8U ? PNG_COLOR_TYPE_RGB : PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
  // Has to be set before the first row is written, when the compressor starts up.
  png_set_compression_level(png, 6);
  png_write_info(png, info);
  // Row finds each row by itself, so padding between the rows of the image never gets into the
  // file.
  for (KUInt32 y = 0; y < sceneSize; y++) png_write_row(png, image.Row(y));
  // Writes out what the compressor still holds and the closing chunk; before this, bytes isn't a
  // complete file.
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);
  return bytes;
}

}  // namespace

static void ReadPngWithLibpng(benchmark::State& state) {
  // The file is made once, before the loop, so only decoding is timed. The argument of the
  // benchmark is the pixel format as a number.
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetPng);
  // The vector lives until the end of the statement, so freeing it counts as well.
  for (auto _ : state) benchmark::DoNotOptimize(PlainLoad(file).data());
}

static void ReadPng(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetPng);
  // Using a field of the result keeps the work from being dropped; the image is released in every
  // round.
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

static void WritePngWithLibpng(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(PlainSave(*image).data());
}

static void WritePng(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(Save(image, KImageFormatGetPng)->size);
}

// The floor for ReadBmp: the same bytes, with a fresh buffer but no parsing.
static void CopyBmp(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetBmp);
  for (auto _ : state) {
    // Allocated in each round, because a reader too has to find memory for its result.
    KRef<KBuffer> copy;
    (void)KBufferCreate(file->size, copy.Out());
    std::memcpy(copy->ptr, file->ptr, file->size);
    benchmark::DoNotOptimize(copy->ptr);
  }
}

static void ReadBmp(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetBmp);
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

// Each K_FORMATS adds one run with gray and one with RGB.
BENCHMARK(ReadPngWithLibpng)->K_FORMATS;
BENCHMARK(ReadPng)->K_FORMATS;
BENCHMARK(WritePngWithLibpng)->K_FORMATS;
BENCHMARK(WritePng)->K_FORMATS;
BENCHMARK(CopyBmp)->K_FORMATS;
BENCHMARK(ReadBmp)->K_FORMATS;
