// Checksums, beside the compression library's: CRC-32C is to be at least 4 times as fast.

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <vector>

#include "core/services/streams/KCrc32C.h"

// Times three checksums over a buffer of equal bytes, whose length is the benchmark's argument.
// Run takes the function as a parameter and starts each sum from 0, so all three share one loop
// and report bytes per second.
template <class Sum>
static void Run(benchmark::State& state, Sum sum) {
  const std::vector<KUInt8> bytes(KSizeType(state.range()), 0x5A);
  for (auto _ : state) benchmark::DoNotOptimize(sum(0, bytes.data(), bytes.size()));
  state.SetBytesProcessed(state.iterations() * state.range());
}

static void Crc32OfZlib(benchmark::State& state) { Run(state, crc32_z); }
static void Crc32C(benchmark::State& state) { Run(state, KCrc32C); }
static void Crc32CByTable(benchmark::State& state) { Run(state, KCrc32CByTable); }
BENCHMARK(Crc32OfZlib)->Arg(256)->Arg(4096)->Arg(1 << 20);
BENCHMARK(Crc32C)->Arg(256)->Arg(4096)->Arg(1 << 20);
// Measured at 1 MiB only, to compare with the same length above.
BENCHMARK(Crc32CByTable)->Arg(1 << 20);
