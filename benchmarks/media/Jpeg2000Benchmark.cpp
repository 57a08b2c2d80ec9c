// JPEG 2000 files beside plain OpenJPEG with the same settings, which reads and writes no pixels but its own.

#include <benchmark/benchmark.h>
#include <openjpeg.h>

#include <cstring>

#include "benchmarks/media/Scene.h"

namespace {

// Measures JPEG 2000 through the image library and through OpenJPEG alone, with Memory as the
// stream that OpenJPEG reads from and writes to. For reading, a saved scene is copied into a
// Memory and decoded by PlainLoad in each round. For writing, PlainImage spreads the pixels over
// OpenJPEG's planes and PlainSave encodes them. The position has to be set back before a Memory is
// read again.
struct Memory {
  std::vector<KUInt8> bytes;
  // Used by Read alone; Write goes to the end of bytes whatever it is.
  KSizeType position = 0;

  static OPJ_SIZE_T Read(void* pBytes, OPJ_SIZE_T size, void* pMemory) {
    auto& memory = *static_cast<Memory*>(pMemory);
    // With 100 bytes left and 4096 asked for, it gives 100, and the next call finds 0.
    size = std::min(size, memory.bytes.size() - memory.position);
    std::memcpy(pBytes, memory.bytes.data() + memory.position, size);
    memory.position += size;
    // OpenJPEG takes -1, not 0, as the end of the stream.
    return size > 0 ? size : OPJ_SIZE_T(-1);
  }
  static OPJ_SIZE_T Write(void* pBytes, OPJ_SIZE_T size, void* pMemory) {
    auto& memory = *static_cast<Memory*>(pMemory);
    const auto* pFirst = static_cast<KUInt8*>(pBytes);
    memory.bytes.insert(memory.bytes.end(), pFirst, pFirst + size);
    return size;
  }

  // The stream keeps the address of this object, so the object must neither move nor go before the
  // stream is destroyed. The null stands for the function that would free it, as the stream
  // doesn't own it.
  opj_stream_t* Open(bool isInput) {
    opj_stream_t* pStream = opj_stream_default_create(isInput);
    opj_stream_set_user_data(pStream, this, nullptr);
    // The decoder needs the total length. When writing starts the vector is empty, and this is 0.
    opj_stream_set_user_data_length(pStream, bytes.size());
    opj_stream_set_read_function(pStream, Read);
    opj_stream_set_write_function(pStream, Write);
    return pStream;
  }
};

// Expects a JP2 file and a position of 0. The stages have to run in this order: set-up, header,
// then pixels.
void PlainLoad(Memory& file) {
  opj_dparameters_t parameters;
  opj_image_t* pImage;
  opj_set_default_decoder_parameters(&parameters);
  opj_codec_t* pCodec = opj_create_decompress(OPJ_CODEC_JP2);
  opj_stream_t* pStream = file.Open(true);
  (void)opj_setup_decoder(pCodec, &parameters);
  (void)opj_read_header(pStream, pCodec, &pImage);
  (void)opj_decode(pCodec, pStream, pImage);
  // The samples stay as OpenJPEG leaves them, one plane of 32-bit integers for each component;
  // they aren't woven into pixels.
  benchmark::DoNotOptimize(pImage->comps[0].data);
  opj_image_destroy(pImage);
  opj_stream_destroy(pStream);
  opj_destroy_codec(pCodec);
}

void PlainSave(opj_image_t* pImage) {
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  // One quality layer, with its size governed by the rate below.
  parameters.cp_disto_alloc = parameters.tcp_numlayers = 1;
  // A ratio of 10 to 1: the 12,582,912 bytes of an RGB scene shrink to about 1.26 million.
  parameters.tcp_rates[0] = 10;
  // Turns on the colour transform, which needs three components; gray goes without.
  parameters.tcp_mct = pImage->numcomps == 3;
  // A bare codestream can be written straight through. The JP2 wrapper has to go back and fill in
  // a length, and Memory has no seek function.
  opj_codec_t* pCodec = opj_create_compress(OPJ_CODEC_J2K);
  Memory file;
  opj_stream_t* pStream = file.Open(false);
  (void)opj_setup_encoder(pCodec, &parameters, pImage);
  (void)opj_start_compress(pCodec, pImage, pStream);
  (void)opj_encode(pCodec, pStream);
  (void)opj_end_compress(pCodec, pStream);
  benchmark::DoNotOptimize(file.bytes.data());
  opj_stream_destroy(pStream);
  opj_destroy_codec(pCodec);
}

// Turns interleaved bytes into one plane for each component. The caller owns the result and has to
// destroy it.
opj_image_t* PlainImage(const KImage& image) {
  opj_image_cmptparm_t component = {};
  // A distance of 1 means that no component is subsampled.
  component.dx = component.dy = 1;
  component.w = component.h = sceneSize;
  component.prec = 8;
  // There are always three descriptions, but count decides how many are used: 1 for gray, 3 for
  // RGB.
  opj_image_cmptparm_t components[] = {component, component, component};
  const KUInt32 count = KPixelFormatGetBytesPerPlanePixel(image.pixelFormat);
  opj_image_t* pImage = opj_image_create(count, components, count == 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY);
  // The extent of the image is separate from the size of its components and has to be set as well.
  pImage->x1 = pImage->y1 = sceneSize;
  // For RGB, component 2 of pixel 5 comes from byte 5 * 3 + 2 = 17 of the row.
  for (KUInt32 i = 0; i < count; i++)
    for (KUInt32 y = 0; y < sceneSize; y++)
      for (KUInt32 x = 0; x < sceneSize; x++)
        pImage->comps[i].data[y * sceneSize + x] = image.Row(y)[x * count + i];
  return pImage;
}

}  // namespace

static void ReadJpeg2000WithOpenJpeg(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetJpeg2K);
  const auto bytes = KBufferBytes(file);
  Memory memory{{bytes.begin(), bytes.end()}};
  for (auto _ : state) {
    // Without this, the second round would start at the end of the file and read nothing.
    memory.position = 0;
    PlainLoad(memory);
  }
}

static void ReadJpeg2000(benchmark::State& state) {
  const KRef<KBuffer> file = Save(Scene(KPixelFormat(KUInt32(state.range(0)))), KImageFormatGetJpeg2K);
  for (auto _ : state) benchmark::DoNotOptimize(Load(file)->width);
}

static void WriteJpeg2000WithOpenJpeg(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) {
    // Made within the loop, so spreading the pixels over planes is part of the time.
    opj_image_t* pImage = PlainImage(*image);  // the encoder works in it
    PlainSave(pImage);
    opj_image_destroy(pImage);
  }
}

static void WriteJpeg2000(benchmark::State& state) {
  const KRef<KImage> image = Scene(KPixelFormat(KUInt32(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(Save(image, KImageFormatGetJpeg2K)->size);
}

BENCHMARK(ReadJpeg2000WithOpenJpeg)->K_FORMATS;
BENCHMARK(ReadJpeg2000)->K_FORMATS;
BENCHMARK(WriteJpeg2000WithOpenJpeg)->K_FORMATS;
BENCHMARK(WriteJpeg2000)->K_FORMATS;
