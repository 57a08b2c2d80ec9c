// Fields of 32 bits in a file, beside the standard library's streams.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>

#include "core/services/streams/KBinaryReader.h"
#include "core/services/streams/KBinaryWriter.h"
#include "core/services/streams/KFileStream.h"

namespace {

// Times writing and reading a file of 32-bit numbers, one call for each, through the C library and
// through the binary writer and reader. All four benchmarks use the same path, and the two that
// read expect the file that a writing one has left there, so a writing one has to run first. The
// fields hold 0, 1, 2 and so on, which lets the readers check every value. Opening and closing are
// part of each turn.
constexpr KUInt32 fieldCount = 1 << 20;

std::string Path() {
  return (std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "/tmp") + std::string("/k-fields");
}

void WriteFieldsWithFwrite(benchmark::State& state) {
  for (auto _ : state) {
    // Empties the file each time, so that every turn writes the same 4 MiB.
    FILE* file = std::fopen(Path().c_str(), "wb");
    for (KUInt32 i = 0; i < fieldCount; i++)
      if (std::fwrite(&i, sizeof i, 1, file) != 1) return state.SkipWithError("fwrite");
    // Kept inside the time, because the last buffered fields reach the file only here.
    std::fclose(file);
  }
  state.SetItemsProcessed(state.iterations() * fieldCount);
}
BENCHMARK(WriteFieldsWithFwrite)->Unit(benchmark::kMillisecond);

void WriteFieldsWithBinaryWriter(benchmark::State& state) {
  for (auto _ : state) {
    // Declared before the writer and therefore released after it, at the end of each turn and
    // within the time.
    KRef<KFileStream> stream;
    KRef<KBinaryWriter> writer;
    // On a little-endian machine this gives the same bytes as fwrite above, so both readers can
    // read the file of either writer.
    if (KFileStreamCreate(Path(), KFileMode::Create, stream.Out()) < 0 ||
        KBinaryWriterCreate(stream, KByteOrder::LittleEndian, writer.Out()) < 0)
      return state.SkipWithError("no file");
    for (KUInt32 i = 0; i < fieldCount; i++)
      if (KBinaryWriterWriteUInt32(writer, i) < 0) return state.SkipWithError("not written");
  }
  state.SetItemsProcessed(state.iterations() * fieldCount);
}
BENCHMARK(WriteFieldsWithBinaryWriter)->Unit(benchmark::kMillisecond);

void ReadFieldsWithFread(benchmark::State& state) {
  for (auto _ : state) {
    FILE* file = std::fopen(Path().c_str(), "rb");
    // Comparing with i catches lost or shifted fields as well as failed reads.
    for (KUInt32 i = 0, value; i < fieldCount; i++)
      if (std::fread(&value, sizeof value, 1, file) != 1 || value != i) return state.SkipWithError("fread");
    std::fclose(file);
  }
  state.SetItemsProcessed(state.iterations() * fieldCount);
}
BENCHMARK(ReadFieldsWithFread)->Unit(benchmark::kMillisecond);

void ReadFieldsWithBinaryReader(benchmark::State& state) {
  for (auto _ : state) {
    KRef<KFileStream> stream;
    KRef<KBinaryReader> reader;
    // The byte order must be the one the file was written with: read the other way round, 1 would
    // come back as 16777216 and fail the check below.
    if (KFileStreamCreate(Path(), KFileMode::Open, stream.Out()) < 0 ||
        KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()) < 0)
      return state.SkipWithError("no file");
    for (KUInt32 i = 0, value; i < fieldCount; i++)
      if (KBinaryReaderReadUInt32(reader, &value) < 0 || value != i) return state.SkipWithError("not read");
  }
  state.SetItemsProcessed(state.iterations() * fieldCount);
}
BENCHMARK(ReadFieldsWithBinaryReader)->Unit(benchmark::kMillisecond);

}  // namespace
