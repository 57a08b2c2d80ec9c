// A model of 64 MB from a data file, in one block and number by number, beside a plain read of the file.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "core/services/models/KDataFile.h"
#include "core/services/streams/KHash.h"

namespace {

// Times loading a large record from a data file, with either a single read or one call per number,
// and sets a plain fread beside them. Load and ReadWithFread each write the file anew before their
// loops, so neither depends on the other having run. The loops open the file in every turn. The
// payload is 67,108,864 bytes, which still fits in 32 bits.
constexpr KUInt32 numberCount = 1 << 24, payloadSize = numberCount * sizeof(KUInt32);

std::string Path() {
  return (std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "/tmp") + std::string("/k-model.kdf");
}

bool WriteModel() {
  std::vector<KUInt32> payload(numberCount);
  // The product wraps round at 32 bits. As the factor is odd, no two numbers are equal.
  for (KUInt32 i = 0; i < numberCount; i++) payload[i] = i * 2654435761u;
  KHashContext hash;
  KUInt32 crc = 0;
  if (KHashInit(&hash, khtCrc32C, nullptr, 0) < 0 || KHashUpdate(&hash, payload.data(), payloadSize) < 0 ||
      KHashFinish(&hash, &crc, sizeof crc) < 0)
    return false;
  // The file is these 8 bytes of header, 120 of name and 20 of fields, so the payload starts at
  // byte 148. The checksum has to be known by now, because it is stored ahead of the payload.
  const KUInt32 header[] = {0x56437278, 1}, fields[] = {crc, 1, payloadSize, 0, 0x100};
  const char id[120] = "model";
  FILE* file = std::fopen(Path().c_str(), "wb");
  const bool isWritten = file && std::fwrite(header, sizeof header, 1, file) == 1 &&
                         std::fwrite(id, sizeof id, 1, file) == 1 &&
                         std::fwrite(fields, sizeof fields, 1, file) == 1 &&
                         std::fwrite(payload.data(), payloadSize, 1, file) == 1;
  // Closes the file even after a failed write, and counts the closing too, since buffered bytes
  // may fail only then.
  return file && std::fclose(file) == 0 && isWritten;
}

// Hands the buffer over before reading, so that it stays with the caller even when the read fails.
KResult ReadBlock(HKBinaryReader hReader, KUInt32 size, void*, HKObject* phObject) {
  HKBuffer hBuffer;
  K_TRY(KBufferCreate(size, &hBuffer));
  *phObject = hBuffer;
  return KBinaryReaderReadBuffer(hReader, hBuffer, true, nullptr);
}

// Makes 16,777,216 calls and keeps no number, so the time is that of the reader and not of
// storing. It leaves phObject untouched.
KResult ReadNumbers(HKBinaryReader hReader, KUInt32 size, void*, HKObject*) {
  for (KUInt32 i = 0, value; i < size / sizeof value; i++) K_TRY(KBinaryReaderReadUInt32(hReader, &value));
  return 0;
}

void Load(benchmark::State& state, KDataLoadProc pLoadProc) {
  if (!WriteModel()) return state.SkipWithError("no file");
  for (auto _ : state) {
    KRef<KStream> stream;
    KRef<KDataFile> file;
    if (KDataFileCreateFromFile(Path(), stream.Out(), file.Out()) < 0 ||
        KDataRecordLoad(file->records[0], stream, pLoadProc, nullptr, nullptr, nullptr) < 0)
      return state.SkipWithError("not loaded");
  }
  state.SetBytesProcessed(state.iterations() * KInt64(payloadSize));
}
BENCHMARK_CAPTURE(Load, Block, ReadBlock)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Load, Numbers, ReadNumbers)->Unit(benchmark::kMillisecond);

void ReadWithFread(benchmark::State& state) {
  if (!WriteModel()) return state.SkipWithError("no file");
  for (auto _ : state) {
    FILE* file = std::fopen(Path().c_str(), "rb");
    // new char[] leaves the memory unset, so no time goes into clearing it first.
    const std::unique_ptr<char[]> payload(new char[payloadSize]);
    // Reads from the start of the file, header included: the same number of bytes as the payload,
    // though not the same ones.
    if (std::fread(payload.get(), payloadSize, 1, file) != 1) return state.SkipWithError("not read");
    std::fclose(file);
  }
  state.SetBytesProcessed(state.iterations() * KInt64(payloadSize));
  // Only this benchmark removes the file, after its last turn.
  std::remove(Path().c_str());
}
BENCHMARK(ReadWithFread)->Unit(benchmark::kMillisecond);

}  // namespace
