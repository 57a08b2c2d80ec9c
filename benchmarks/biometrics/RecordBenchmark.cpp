// Loading and saving fingerprint records, beside copying their bytes. Many records take turns: with one, the
// processor would learn its minutiae by heart.

#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>

#include "biometrics/model/KFRecordStorage.h"
#include "core/services/streams/KObjectSaving.h"

namespace {

using Type = KFRidgeCountsType;
using Bytes = std::vector<KUInt8>;

// Together 12,000 minutiae pass before the first record comes round again.
constexpr int recordCount = 200, minutiaCount = 60;

// Aborts instead of skipping the benchmark, since MakeRecords and MakeStored have no benchmark
// state to report to.
void Check(KResult result) {
  if (result < 0) std::abort();
}

// The seed is fixed, so every run of the program measures the same records. Coordinates lie from 0
// to 399, inside the 500 by 500 image.
std::vector<KRef<KFRecord>> MakeRecords(Type type) {
  std::mt19937 random(1);
  std::vector<KRef<KFRecord>> records(recordCount);
  for (KRef<KFRecord>& record : records) {
    Check(KFRecordCreateEx(false, 500, 500, 500, 500, 0, record.Out()));
    record->minutiaFormat = KFMinutiaFormat(7);
    for (int i = 0; i < minutiaCount; i++)
      Check(record->subRecords[0]->Add({.x = KUInt16(random() % 400),
                                        .y = KUInt16(random() % 400),
                                        .type = KFMinutiaType(1 + random() % 2),
                                        .angle = KUInt8(random()),
                                        .quality = KUInt8(random() % 101),
                                        .curvature = KUInt8(random()),
                                        .g = KUInt8(random())}));
    // Comes after the minutiae are in and before the ridge counts are written, since the loop
    // below goes through the neighbor slots of this type. An index of -1 marks a slot without a
    // neighbor, and its count is left alone; the others get 0 to 15.
    Check(KFRecordSetRidgeCountsType(record, type));
    for (KFNeighbors& entry : record->subRecords[0]->neighbors)
      for (KFMinutiaNeighbor& slot : entry.slots)
        if (slot.index != -1) slot.ridgeCount = KUInt8(random() % 16);
  }
  return records;
}

// Asks each record for its size first, so that its buffer is exactly as long as the saved record.
std::vector<Bytes> MakeStored(Type type) {
  std::vector<Bytes> stored;
  for (const KRef<KFRecord>& record : MakeRecords(type)) {
    KSizeType size;
    Check(KObjectGetSize(record, 0, &size));
    stored.emplace_back(size);
    Check(KObjectSaveToMemoryDst(record, stored.back().data(), size, 0, &size));
  }
  return stored;
}

void CopyBytes(benchmark::State& state, Type type) {
  const std::vector<Bytes> stored = MakeStored(type);
  // Every copy moves as many bytes as the first record has, so no stored record may be shorter.
  // They are built with the same type, format and number of minutiae; keep that so when changing
  // MakeRecords.
  Bytes copy(stored[0].size());
  for (int i = 0; auto _ : state) {
    std::memcpy(copy.data(), stored[KSizeType(i++ % recordCount)].data(), copy.size());
    benchmark::ClobberMemory();
  }
  // Reports the record size beside the time, which tells the two types apart by their bytes.
  state.counters["bytes"] = double(copy.size());
}

void LoadRecord(benchmark::State& state, Type type) {
  const std::vector<Bytes> stored = MakeStored(type);
  for (int i = 0; auto _ : state) {
    const Bytes& bytes = stored[KSizeType(i++ % recordCount)];
    // A new record in each turn, so creating and destroying it belongs to the time, unlike in
    // LoadForMatching.
    KRef<KFRecord> record;
    Check(KFRecordCreateFromMemory(bytes.data(), bytes.size(), 0, nullptr, record.Out()));
  }
}

void LoadForMatching(benchmark::State& state, Type type) {  // into one record, with its tables packed
  const std::vector<Bytes> stored = MakeStored(type);
  KRef<KFRecord> record;
  // The size of 1 by 1 is only a start: each read below puts a stored record of 500 by 500 into
  // this one.
  Check(KFRecordCreateEx(false, 1, 1, 1, 1, KFR_PACKED_NEIGHBORS, record.Out()));
  for (int i = 0; auto _ : state) {
    const Bytes& bytes = stored[KSizeType(i++ % recordCount)];
    Check(KFRecordReadFromMemory(record, bytes.data(), bytes.size(), 0, nullptr));
    // Has to follow every read, as it works on what the read has just put into the record.
    Check(KFRecordUpdate(record));
  }
}

void SaveRecord(benchmark::State& state, Type type) {
  const std::vector<KRef<KFRecord>> records = MakeRecords(type);
  // One roomy buffer for all records, so that the loop neither allocates a target nor asks for a
  // size first.
  Bytes bytes(65536);
  KSizeType size;
  for (int i = 0; auto _ : state)
    Check(
        KObjectSaveToMemoryDst(records[KSizeType(i++ % recordCount)], bytes.data(), bytes.size(), 0, &size));
}

// Registers a function twice, once for each type. The second line has no semicolon of its own,
// because the one after each use supplies it.
#define MEASURE(Function)                                                    \
  BENCHMARK_CAPTURE(Function, WithIndexes, Type::EightNeighborsWithIndexes); \
  BENCHMARK_CAPTURE(Function, WithoutIndexes, Type::EightNeighbors)
MEASURE(CopyBytes);
MEASURE(LoadRecord);
MEASURE(LoadForMatching);
MEASURE(SaveRecord);

}  // namespace
