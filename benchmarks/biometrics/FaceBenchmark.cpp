// One face sought among many stored ones.

#include <benchmark/benchmark.h>

#include "biometrics/fingers/identification/KLMatching.h"
#include "biometrics/model/KLRecordStorage.h"
#include "core/base/KRandom.h"

namespace {

constexpr KInt32 recordCount = 10'000;

KRef<KLRecord> RandomFace(KUInt64* pState) {
  KSingle values[512];
  for (KSingle& value : values) value = (KRandomNextLcg64Single(pState) - 0.5f) * 0.15f;
  KRef<KLRecord> record;
  (void)KLRecordCreateEx(0, record.Out());
  (void)record->AddFeatures(0x200, 6, values);
  return record;
}

void IdentifyFace(benchmark::State& state) {
  const bool isCompact = state.range(0);
  KUInt64 random = 1;
  std::vector<KUInt8> gallery;
  KSizeType size = 0;
  for (KInt32 i = 0; i < recordCount; i++) {
    KRef<KLRecord> record = RandomFace(&random), compact;
    if (isCompact) {
      (void)KLRecordConvertSize(record, KTemplateSize::Compact, 0, true, compact.Out());
      record = compact;
    }
    (void)KLRecordGetSize(record, 0, &size);
    gallery.resize(gallery.size() + size);
    (void)KLRecordSaveToMemory(record, &*gallery.end() - size, size, 0, &size);
  }
  KLProbe probe;
  (void)KleMatchContextLoadProbe(&probe, gallery.data(), size);
  for (auto _ : state) {
    KInt32 count = 0;
    for (KSizeType at = 0; at < gallery.size(); at += size) {
      KLScore score;
      if (KleMatchGalleryBuffer(probe, &gallery[at], size, {}, &score) < 0) state.SkipWithError("no score");
      count += score.rounded > 48;
    }
    if (count != 1) state.SkipWithError("not found");
  }
  state.SetItemsProcessed(state.iterations() * recordCount);
}
BENCHMARK(IdentifyFace)->ArgName("compact")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

}  // namespace
