// Reading of TIFF files, and writing of facsimile pixels, beside libtiff with the same data.

#include <benchmark/benchmark.h>
#include <tiffio.h>

#include <cstring>
#include <vector>

#include "core/services/streams/KMemoryStream.h"
#include "media/formats/ccitt/CcittEncoder.h"
#include "media/image/KImageReader.h"

namespace {

// Times the reading of TIFF files in four compressions and the writing of Group 4 data, each
// beside libtiff. Scene makes the raw pixels, Save has libtiff turn them into a file held by a
// Memory, and both readers then decode such a file. The compression decides the pixel depth too:
// one bit for Group 4 and eight bits for the others.
constexpr KUInt32 size = 2048;

struct Memory {  // a file of libtiff
  std::vector<KUInt8> bytes;
  // Shared by reading, writing and seeking, as in an ordinary file.
  KSizeType position = 0;

  // Gives libtiff callbacks that work on this object. Its address goes along as the handle, so it
  // has to stay in place until TIFFClose.
  TIFF* Open(const char* mode) {
    const auto read = [](thandle_t handle, void* pData, tmsize_t count) -> tmsize_t {
      auto& file = *static_cast<Memory*>(handle);
      // A request beyond the end is cut short, down to 0 bytes at the end itself.
      count = std::min<tmsize_t>(count, tmsize_t(file.bytes.size() - file.position));
      std::memcpy(pData, &file.bytes[file.position], KSizeType(count));
      file.position += KSizeType(count);
      return count;
    };
    const auto write = [](thandle_t handle, void* pData, tmsize_t count) -> tmsize_t {
      auto& file = *static_cast<Memory*>(handle);
      // libtiff goes back to fill in offsets, so a write may land inside the file. Then the size
      // stays: 4 bytes at position 4 of 1000 leave it at 1000.
      file.bytes.resize(std::max(file.bytes.size(), file.position + KSizeType(count)));
      std::memcpy(&file.bytes[file.position], pData, KSizeType(count));
      file.position += KSizeType(count);
      return count;
    };
    const auto seek = [](thandle_t handle, toff_t offset, int origin) -> toff_t {
      auto& file = *static_cast<Memory*>(handle);
      // The offset counts from the current position, from the end or, for any other origin, from
      // the start.
      return file.position = offset + (origin == SEEK_CUR   ? file.position
                                       : origin == SEEK_END ? file.bytes.size()
                                                            : 0);
    };
    const auto getSize = [](thandle_t handle) -> toff_t {
      return static_cast<Memory*>(handle)->bytes.size();
    };
    // Lets libtiff read directly from the vector. The vector keeps its memory, which is why the
    // matching unmap does nothing.
    const auto map = [](thandle_t handle, void** ppData, toff_t* pSize) -> int {
      auto& file = *static_cast<Memory*>(handle);
      *ppData = file.bytes.data();
      *pSize = file.bytes.size();
      return 1;
    };
    // Lets the same Memory be opened again after it was written or read.
    position = 0;
    // The close callback only reports success, as the bytes have to outlive the TIFF handle.
    return TIFFClientOpen(
        "memory", mode, this, read, write, seek, [](thandle_t) { return 0; }, getSize, map,
        [](thandle_t, void*, toff_t) {});
  }
};

// 256 bytes for a row of single bits, 2048 for a row of whole bytes.
KSizeType RowSize(int compression) { return compression == COMPRESSION_CCITTFAX4 ? size / 8 : size; }

std::vector<KUInt8> Scene(int compression) {  // waves, which compress about as well as a fingerprint
  const auto value = [](KUInt32 x, KUInt32 y) {
    return (x * x / 64 + y * y / 64) / 16 + (x * 7 + y * 13) % 5;
  };
  std::vector<KUInt8> pixels(RowSize(compression) * size);
  // For Group 4, eight pixels share a byte, the leftmost in the highest bit: x = 10 goes to byte
  // 1, bit 5. Dividing the coordinates by 8 makes the waves eight times as wide. The vector starts
  // out as zeros, so the bits can be or-ed in.
  for (KUInt32 y = 0; y < size; y++)
    for (KUInt32 x = 0; x < size; x++)
      if (compression == COMPRESSION_CCITTFAX4)
        pixels[(y * size + x) / 8] |= KUInt8((value(x / 8, y / 8) % 16 < 8) << (7 - x % 8));
      else
        pixels[y * size + x] = KUInt8(value(x, y));
  return pixels;
}

// Takes a copy of the pixels, because libtiff wants a pointer that isn't const.
Memory Save(std::vector<KUInt8> pixels, int compression) {
  Memory file;
  TIFF* tiff = file.Open("w");
  const KSizeType rowSize = RowSize(compression);
  // Divides 2048 evenly into 32 strips, so there is no shorter one at the end.
  const KUInt32 rowsPerStrip = 64;
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, size);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, size);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, rowSize * 8 / size);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, compression);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, rowsPerStrip);
  for (KUInt32 strip = 0; strip < size / rowsPerStrip; strip++)
    TIFFWriteEncodedStrip(tiff, strip, &pixels[strip * rowsPerStrip * rowSize],
                          tmsize_t(rowsPerStrip * rowSize));
  // Writes the directory, without which the file can't be read.
  TIFFClose(tiff);
  return file;
}

std::vector<KUInt8> PlainLoad(Memory& file) {
  TIFF* tiff = file.Open("r");
  // The size after decoding: 64 rows make 16,384 bytes for Group 4 and 131,072 otherwise.
  const tmsize_t stripSize = TIFFStripSize(tiff);
  std::vector<KUInt8> pixels(TIFFNumberOfStrips(tiff) * KSizeType(stripSize));
  for (KUInt32 strip = 0; strip < TIFFNumberOfStrips(tiff); strip++)
    TIFFReadEncodedStrip(tiff, strip, &pixels[strip * KSizeType(stripSize)], stripSize);
  TIFFClose(tiff);
  return pixels;
}

}  // namespace

static void ReadTiffWithLibtiff(benchmark::State& state) {
  const int compression = int(state.range(0));
  // Not const, since opening and reading move its position.
  Memory file = Save(Scene(compression), compression);
  for (auto _ : state) benchmark::DoNotOptimize(PlainLoad(file).data());
}

static void ReadTiff(benchmark::State& state) {
  const int compression = int(state.range(0));
  const Memory file = Save(Scene(compression), compression);
  for (auto _ : state) {
    KRef<KImage> image;
    if (KImageCreateFromMemory(file.bytes.data(), file.bytes.size(), nullptr, 0, nullptr, image.Out()) < 0)
      state.SkipWithError("failed");
  }
}

static void WriteGroup4WithLibtiff(benchmark::State& state) {
  const std::vector<KUInt8> pixels = Scene(COMPRESSION_CCITTFAX4);
  for (auto _ : state) benchmark::DoNotOptimize(Save(pixels, COMPRESSION_CCITTFAX4).bytes.data());
}

static void WriteGroup4(benchmark::State& state) {
  // Declared before the buffer made from it, and so destroyed after it.
  std::vector<KUInt8> pixels = Scene(COMPRESSION_CCITTFAX4);
  KRef<KBuffer> buffer;
  (void)KBufferCreateFromPtr(pixels.data(), pixels.size(), KMemoryType::None, buffer.Out());
  for (auto _ : state) {
    // A new stream for each round, or the output would pile up.
    KRef<KMemoryStream> stream;
    (void)KMemoryStreamCreate(stream.Out());
    if (CcittGroup4Encode(buffer, size, size / 8, 0, stream) < 0) state.SkipWithError("failed");
  }
}

// The argument is libtiff's own constant, which goes unchanged into Scene, RowSize and the
// compression tag.
#define K_COMPRESSIONS             \
  ArgName("compression")           \
      ->Arg(COMPRESSION_NONE)      \
      ->Arg(COMPRESSION_CCITTFAX4) \
      ->Arg(COMPRESSION_LZW)       \
      ->Arg(COMPRESSION_PACKBITS)  \
      ->Unit(benchmark::kMillisecond)
BENCHMARK(ReadTiffWithLibtiff)->K_COMPRESSIONS;
BENCHMARK(ReadTiff)->K_COMPRESSIONS;
// No argument here, as the two writers always use Group 4.
BENCHMARK(WriteGroup4WithLibtiff)->Unit(benchmark::kMillisecond);
BENCHMARK(WriteGroup4)->Unit(benchmark::kMillisecond);
