// Conversion and resampling of images of 4 megapixels, beside libswscale.

#include <benchmark/benchmark.h>

extern "C" {
#include <libswscale/swscale.h>
}

#include "media/image/KImageResample.h"
#include "media/image/KPixelFormatConversion.h"

namespace {

// Times changes of pixel format and of size on square noise images, in this library and in
// libswscale. A Pair names one conversion in the terms of both, and COMPARE registers it for each
// side under the same label. Both libswscale benchmarks go through Scale, which makes its context
// before the loop, whereas Convert creates its conversion in every round.
constexpr KUInt32 size = 2048;

// Also used for targets, so that their memory has been written to once before the clock starts.
KRef<KImage> CreateNoise(KPixelFormat pixelFormat) {
  KRef<KImage> image;
  if (KImageCreate(pixelFormat, size, size, 0, 0, image.Out()) < 0) std::abort();
  // A fixed start gives the same noise in each run. The first state is 214013 + 2531011 = 2745024,
  // and shifting it by 16 bits gives the byte 41.
  KUInt32 state = 1;
  for (KUInt8& byte : KBufferBytes(image->planes[0])) byte = KUInt8((state = state * 214013 + 2531011) >> 16);
  return image;
}

struct Pair {  // the same formats for both libraries
  KPixelFormat dst, src;
  AVPixelFormat libraryDst, librarySrc;
  // Reads the source with its colours in reverse order, which libswscale expresses as a format of
  // its own, BGR24.
  bool reverse = false;
};
const Pair rgbToGray{kpfGrayscale8U, kpfRgb8U, AV_PIX_FMT_GRAY8, AV_PIX_FMT_RGB24},
    swapColors{kpfRgb8U, kpfRgb8U, AV_PIX_FMT_RGB24, AV_PIX_FMT_BGR24, true},
    bitsToBytes{kpfGrayscale8U, kpfGrayscale1U, AV_PIX_FMT_GRAY8, AV_PIX_FMT_MONOBLACK},
    grayToRgb{kpfRgb8U, kpfGrayscale8U, AV_PIX_FMT_RGB24, AV_PIX_FMT_GRAY8},
    wideToGray{kpfGrayscale8U, kpfGrayscale16U, AV_PIX_FMT_GRAY8, AV_PIX_FMT_GRAY16};

void Convert(benchmark::State& state, const Pair& pair) {
  const KRef<KImage> src = CreateNoise(pair.src), dst = CreateNoise(pair.dst);
  for (auto _ : state) {
    // Set afresh for each image, together with the conversion that gets their addresses.
    void *pSrc = src->Row(0), *pDst = dst->Row(0);
    KRef<KPixelFormatConversion> conversion;
    KResult result = KPixelFormatConversionCreate(
        {.pixelFormat = pair.dst, .arpPlanes = &pDst, .stride = KSSizeType(dst->stride)},
        {.pixelFormat = pair.src,
         .arpPlanes = &pSrc,
         .stride = KSSizeType(src->stride),
         .reverse = pair.reverse},
        size, conversion.Out());
    // No row number is passed, so the conversion keeps track of the row itself. The first failure,
    // even that of the creation, ends the loop.
    for (KUInt32 y = 0; y < size && result >= 0; y++) result = KPixelFormatConversionConvert(conversion);
    if (result < 0) state.SkipWithError("failed");
  }
}

// Equal sizes make this a plain conversion, different ones a resize, where the bilinear filter
// comes into play.
void Scale(benchmark::State& state, const KImage& src, const KImage& dst, AVPixelFormat srcFormat,
           AVPixelFormat dstFormat) {
  SwsContext* context = sws_getContext(int(src.width), int(src.height), srcFormat, int(dst.width),
                                       int(dst.height), dstFormat, SWS_BILINEAR, nullptr, nullptr, nullptr);
  // These formats are packed, so only the first of the four planes is used and the rest stay null.
  const KUInt8* srcPlanes[4] = {src.Row(0)};
  KUInt8* dstPlanes[4] = {dst.Row(0)};
  const int srcStrides[4] = {int(src.stride)}, dstStrides[4] = {int(dst.stride)};
  for (auto _ : state) sws_scale(context, srcPlanes, srcStrides, 0, int(src.height), dstPlanes, dstStrides);
  sws_freeContext(context);
}

void ConvertWithLibrary(benchmark::State& state, const Pair& pair) {
  // The two temporary images live until the end of this statement, and so throughout the loop in
  // Scale.
  Scale(state, *CreateNoise(pair.src), *CreateNoise(pair.dst), pair.librarySrc, pair.libraryDst);
}

void Resize(benchmark::State& state, KPixelFormat pixelFormat) {
  const KRef<KImage> src = CreateNoise(pixelFormat);
  // Neither lambda captures anything, so both turn into the same type of function pointer. The
  // choice is made once, outside the timing.
  const auto resample = pixelFormat == kpfRgb8U
                            ? [](HKImage hImage, KInt32 dstSize, HKImage* phResult) {
                                return KImageResizeRgb(hImage, 0, 0, size, size, dstSize, dstSize,
                                                       KInterpolationMode::Bilinear, phResult);
                              }
                            : [](HKImage hImage, KInt32 dstSize, HKImage* phResult) {
                                return KImageResample(hImage, 0, 0, size, size, dstSize, dstSize,
                                                      KInterpolationMode::Bilinear, phResult);
                              };
  for (auto _ : state) {
    // The result is released in each round, so its memory counts here; ResizeWithLibrary writes
    // into one image over and over.
    KRef<KImage> result;
    if (resample(src, KInt32(state.range(0)), result.Out()) < 0) state.SkipWithError("failed");
  }
}

void ResizeWithLibrary(benchmark::State& state, KPixelFormat pixelFormat) {
  const KRef<KImage> src = CreateNoise(pixelFormat);
  const KUInt32 dstSize = KUInt32(state.range(0));
  KRef<KImage> dst;
  if (KImageCreate(pixelFormat, dstSize, dstSize, 0, 0, dst.Out()) < 0) std::abort();
  // Tells only RGB from gray, so another format would need a case of its own.
  const AVPixelFormat format = pixelFormat == kpfRgb8U ? AV_PIX_FMT_RGB24 : AV_PIX_FMT_GRAY8;
  Scale(state, *src, *dst, format, format);
}

}  // namespace

// The name serves both as the label and as the Pair variable. The last line has no semicolon, as
// the use supplies it.
#define COMPARE(name)                                \
  BENCHMARK_CAPTURE(ConvertWithLibrary, name, name); \
  BENCHMARK_CAPTURE(Convert, name, name)
COMPARE(rgbToGray);
COMPARE(swapColors);
COMPARE(bitsToBytes);
COMPARE(grayToRgb);
COMPARE(wideToGray);

// From 2048 pixels, 1500 makes the image smaller and 3000 makes it larger.
BENCHMARK_CAPTURE(ResizeWithLibrary, gray, kpfGrayscale8U)->Arg(1500)->Arg(3000);
BENCHMARK_CAPTURE(Resize, gray, kpfGrayscale8U)->Arg(1500)->Arg(3000);
BENCHMARK_CAPTURE(ResizeWithLibrary, rgb, kpfRgb8U)->Arg(1500)->Arg(3000);
BENCHMARK_CAPTURE(Resize, rgb, kpfRgb8U)->Arg(1500)->Arg(3000);
