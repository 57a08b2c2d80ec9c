// Ten impressions of a drawn finger, merged into one template.

#include <benchmark/benchmark.h>

#include "biometrics/fingers/enrolment/KFGeneralization.h"
#include "biometrics/fingers/extraction/KFExtractor.h"
#include "examples/verify/KPrintImage.h"

namespace {

KResult MakeImpressions(KRef<KFRecord>* records, KInt32 count) {
  KRef<KFExtractor> extractor;
  K_TRY(KfeCreate(extractor.Out()));
  for (KInt32 i = 0; i < count; i++) {
    KRef<KImage> image;
    KInt32 status;
    K_TRY(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), KUInt64(i), image.Out()));
    K_TRY(KfeExtract(extractor, image, KFPosition::Unknown, KFImpressionType::LiveScanPlain, &status,
                     records[i].Out()));
  }
  return 0;
}

void MergeTen(benchmark::State& state) {
  constexpr KInt32 count = 10;
  const KFExtractionParams params{.generalizationBestTemplateCount = 0};
  KRef<KFRecord> records[count];
  HKFRecord handles[count];
  if (MakeImpressions(records, count) < 0) return state.SkipWithError("no impressions");
  std::copy(records, records + count, handles);
  for (auto _ : state) {
    KBiometricStatus status;
    KInt32 base;
    KRef<KFRecord> merged;
    if (KFGeneralizeRecordsEx(&params, handles, count, &status, &base, merged.Out()) < 0 || !merged)
      return state.SkipWithError("no template");
  }
}
BENCHMARK(MergeTen)->Unit(benchmark::kMillisecond);

}  // namespace
