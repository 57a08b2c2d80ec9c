// Reading and writing of JPEG files beside plain libjpeg with the same settings.

#include <benchmark/benchmark.h>

#include <cstdio>  // jpeglib.h needs it

#include <jpeglib.h>

#include <vector>

#include "benchmarks/media/Scene.h"
#include "media/formats/jpeg/JpegInfo.h"

namespace {

// Measures JPEG reading and writing through the image library and through libjpeg alone, all in
// memory. The reading benchmarks share a file that Save makes before the loop; the writing ones
// encode the same scene in every round. PlainLoad and PlainSave go through libjpeg's fixed order
// of create, source or target, header or settings, start, rows, finish and destroy.
std::vector<KUInt8> PlainLoad(HKBuffer hFile) {
  jpeg_decompress_struct jpeg;
  jpeg_error_mgr errors;
  // Comes before the create call, which already reports its errors through it.
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&jpeg);
  // libjpeg reads straight from the buffer, so that has to stay until decoding ends.
  jpeg_mem_src(&jpeg, KBufferBytes(hFile).data(), hFile->size);
  jpeg_read_header(&jpeg, true);
  jpeg_start_decompress(&jpeg);
  // The output sizes are settled by jpeg_start_decompress. An RGB row takes 2048 * 3 = 6144 bytes.
  const KSizeType rowSize = KSizeType(jpeg.output_width) * jpeg.output_components;
  std::vector<KUInt8> pixels(rowSize * jpeg.output_height);
  // jpeg_read_scanlines moves output_scanline on, which is what ends the loop.
  while (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW row = &pixels[jpeg.output_scanline * rowSize];
    jpeg_read_scanlines(&jpeg, &row, 1);
  }
  // Allowed only once all the rows have been read.
  jpeg_finish_decompress(&jpeg);
  jpeg_destroy_decompress(&jpeg);
  return pixels;
}

// Returns the size of the file and drops its bytes.
unsigned long PlainSave(const KImage& image) {
  jpeg_compress_struct jpeg;
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* pBytes = nullptr;
  unsigned long size = 0;
  // Starting from a null pointer, libjpeg allocates the memory and enlarges it as needed; the
  // caller has to free it.
  jpeg_mem_dest(&jpeg, &pBytes, &size);
  const bool isColor = image.pixelFormat == kpfRgb8U;
  jpeg.image_width = image.width;
  jpeg.image_height = image.height;
  jpeg.input_components = isColor ? 3 : 1;
  jpeg.in_color_space = isColor ? JCS_RGB : JCS_GRAYSCALE;
  // The defaults depend on in_color_space, so that is set first. They include a quality of 75.
  jpeg_set_defaults(&jpeg);
  jpeg_start_compress(&jpeg, true);
  while (jpeg.next_scanline < jpeg.image_height) {
    JSAMPROW row = image.Row(jpeg.next_scanline);
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  // Flushes the last bytes and sets pBytes and size to their final values.
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  // Destroying the compressor doesn't free the output.
  std::free(pBytes);
  return size;
}

}  // namespace

static void ReadJpegWithLibjpeg(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetJpeg);
  for (auto _ : state) benchmark::DoNotOptimize(PlainLoad(file).data());
}

static void ReadJpeg(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetJpeg);
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

static void WriteJpegWithLibjpeg(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(PlainSave(*image));
}

static void WriteJpeg(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(Save(image, KImageFormatGetJpeg)->size);
}

BENCHMARK(ReadJpegWithLibjpeg)->K_FORMATS;
BENCHMARK(ReadJpeg)->K_FORMATS;
BENCHMARK(WriteJpegWithLibjpeg)->K_FORMATS;
BENCHMARK(WriteJpeg)->K_FORMATS;
