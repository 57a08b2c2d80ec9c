// One finger among 100,000: comparisons a second, by threads, and the memory that a finger takes. Drawn
// prints are more alike than real ones, and so cost more; benchmarks/accuracy --identify FOLDER compares real
// ones. IdentifyStored does without a gallery: records come as they are stored, and are compared but once.

#include <benchmark/benchmark.h>

#include <thread>

#include "biometrics/fingers/extraction/KFExtractor.h"
#include "biometrics/fingers/identification/KfmGallerySearch.h"
#include "biometrics/identification/KMCore.h"
#include "core/services/streams/KObjectSaving.h"
#include "examples/verify/KPrintImage.h"

namespace {

constexpr KInt32 fingerCount = 64, recordCount = 100000, minutiaCount = 40;  // as many as real prints have

KResult Extract(KInt32 finger, KInt32 impression, HKFRecord* phRecord) {
  KRef<KImage> image;
  K_TRY(KPrintImageDraw(KDrawFinger(KUInt64(finger)), KUInt64(impression), image.Out()));
  KRef<KFExtractor> extractor;
  K_TRY(KfeCreate(extractor.Out()));
  extractor->maxMinutiaCount = minutiaCount;
  KInt32 status;
  return KfeExtract(extractor, image, KFPosition::Unknown, KFImpressionType::LiveScanPlain, &status,
                    phRecord);
}

struct Gallery {
  KFMatchingParams params;
  KfmGalleryStore store;
  std::unique_ptr<KfmTurboData> probe;  // another impression of the first finger

  KResult Fill() {
    KRef<KFRecord> record;
    K_TRY(Extract(0, 1, record.Out()));
    K_TRY(KfmTurboDataPrepare(params, record, {}, &probe));
    for (KInt32 finger = 0; finger < fingerCount; finger++) {
      K_TRY(Extract(finger, 0, record.Out()));
      KfmTurboRecord turbo;
      K_TRY(KfmTurboRecordFromRecord(params, record, {}, &turbo));
      for (KInt32 id = finger; id < recordCount; id += fingerCount) {
        KfmGalleryRecord prepared;
        K_TRY(KfmGalleryRecordCreate(params, turbo, &prepared));
        K_TRY(KfmGalleryStoreAdd(&store, &prepared, 1, id));
      }
    }
    return 0;
  }
};

Gallery* GetGallery() {
  static const std::unique_ptr<Gallery> gallery = [] {
    auto filled = std::make_unique<Gallery>();
    return filled->Fill() < 0 ? nullptr : std::move(filled);
  }();
  return gallery.get();
}

void Identify(benchmark::State& state) {
  const Gallery* gallery = GetGallery();
  if (!gallery) return state.SkipWithError("failed");
  for (auto _ : state) {
    KfmGallerySearch search(gallery->store, gallery->params, *gallery->probe, 48, 10);
    std::vector<std::thread> threads;
    for (KInt64 i = 0; i < state.range(0); i++)
      threads.emplace_back([&] { (void)search.Run(*std::make_unique<KfmMatchingData>()); });
    for (std::thread& thread : threads) thread.join();
    KListOf<KfmSearchResult> results;
    if (search.GetResults(&results) < 0 || results.count != 10 || results[0].recordId != 0)
      return state.SkipWithError("not found");
  }
  KfmGalleryStatistics statistics;
  (void)KfmGalleryStoreGetStatistics(&gallery->store, &statistics);
  state.counters["comparisons"] =
      benchmark::Counter(double(state.iterations()) * recordCount, benchmark::Counter::kIsRate);
  state.counters["bytes a finger"] = double(statistics.byteCount) / double(statistics.recordCount);
}
BENCHMARK(Identify)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

KResult StoreFingers(std::vector<KRef<KBuffer>>* pStored) {
  for (KInt32 finger = 0; finger < fingerCount; finger++) {
    KRef<KFRecord> record;
    K_TRY(Extract(finger, 0, record.Out()));
    K_TRY(KObjectSaveToMemoryN(record, 0, pStored->emplace_back().Out()));
  }
  return 0;
}

void IdentifyStored(benchmark::State& state) {
  const KMatchingParams params;
  std::vector<KRef<KBuffer>> stored;
  KMCore core;
  if (StoreFingers(&stored) < 0 ||
      KMCoreIdentifyStart(&core, params, stored[0]->ptr, stored[0]->size, nullptr, nullptr) < 0)
    return state.SkipWithError("failed");
  for (auto _ : state)
    for (const KRef<KBuffer>& record : stored) {
      KInt32 score;
      if (KMCoreIdentifyNext(&core, params, 0, record->ptr, record->size, nullptr, &score) < 0)
        return state.SkipWithError("failed");
      benchmark::DoNotOptimize(score);
    }
  state.counters["comparisons"] =
      benchmark::Counter(double(state.iterations()) * fingerCount, benchmark::Counter::kIsRate);
}
BENCHMARK(IdentifyStored)->Unit(benchmark::kMillisecond);

}  // namespace
