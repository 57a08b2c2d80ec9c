// From a portrait to a template, and one face sought among many stored ones.

#include <benchmark/benchmark.h>

#include "biometrics/faces/enrolment/KLPhoto.h"
#include "biometrics/identification/KMCore.h"
#include "biometrics/model/KLRecordStorage.h"
#include "core/base/KRandom.h"
#include "examples/heads/KDrawnHead.h"

namespace {

void Enrol(benchmark::State& state, HKImage hPhoto, KBiometricStatus expected) {
  const KLParams params;
  for (auto _ : state) {
    KRef<KFace> photo;
    KBiometricStatus status{};
    (void)KFaceCreate(photo.Out());
    (void)KFaceSetImage(photo, hPhoto);
    if (KLCreateTemplateFromPhoto(photo, &params, &status) < 0 || status != expected)
      state.SkipWithError("not as expected");
  }
}

void EnrolPortrait(benchmark::State& state) {
  KDrawnHead head;
  (void)KDrawHead({}, &head);
  Enrol(state, head.image, KBiometricStatus::Ok);
}
BENCHMARK(EnrolPortrait)->Unit(benchmark::kMillisecond);

void FindNobody(benchmark::State& state) {  // in 12 megapixels, which are looked at again and again
  KRef<KImage> wall;
  (void)KImageCreate(kpfRgb8U, 4000, 3000, 0, 0, wall.Out());
  Enrol(state, wall, KBiometricStatus::ObjectNotFound);
}
BENCHMARK(FindNobody)->Unit(benchmark::kMillisecond);

constexpr KInt32 recordCount = 10'000;

KRef<KLRecord> RandomFace(KUInt64* pState) {
  KSingle values[512];
  for (KSingle& value : values) value = (KRandomNextLcg64Single(pState) - 0.5f) * 0.15f;
  KRef<KLRecord> record;
  (void)KLRecordCreateEx(0, record.Out());
  (void)record->AddFeatures(0x200, 6, values);
  return record;
}

struct Gallery {  // of as many bytes for each record
  std::vector<KUInt8> bytes;
  KSizeType size = 0;

  explicit Gallery(bool isCompact) {
    KUInt64 random = 1;
    for (KInt32 i = 0; i < recordCount; i++) {
      KRef<KLRecord> record = RandomFace(&random), compact;
      if (isCompact) {
        (void)KLRecordConvertSize(record, KTemplateSize::Compact, 0, true, compact.Out());
        record = compact;
      }
      (void)KLRecordGetSize(record, 0, &size);
      bytes.resize(bytes.size() + size);
      (void)KLRecordSaveToMemory(record, &*bytes.end() - size, size, 0, &size);
    }
  }

  template <class Match>  // gives a record's score
  void Search(benchmark::State& state, Match match) const {
    for (auto _ : state) {
      KInt32 count = 0;
      for (KSizeType at = 0; at < bytes.size(); at += size) count += match(&bytes[at]) > 48;
      if (count != 1) state.SkipWithError("not found");
    }
    state.SetItemsProcessed(state.iterations() * recordCount);
  }
};

void MatchRecords(benchmark::State& state) {
  const Gallery gallery(state.range(0));
  KLProbe probe;
  (void)KleMatchContextLoadProbe(&probe, gallery.bytes.data(), gallery.size);
  gallery.Search(state, [&](const KUInt8* pRecord) {
    KLScore score;
    (void)KleMatchGalleryBuffer(probe, pRecord, gallery.size, {}, &score);
    return score.rounded;
  });
}
BENCHMARK(MatchRecords)->ArgName("compact")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond);

void IdentifyFace(benchmark::State& state) {  // among templates that could hold anything
  const Gallery gallery(true);
  const KMatchingParams params;
  KMCore core;
  (void)KMCoreIdentifyStart(&core, params, gallery.bytes.data(), gallery.size, nullptr, nullptr);
  gallery.Search(state, [&](const KUInt8* pRecord) {
    KInt32 score = 0;
    (void)KMCoreIdentifyNext(&core, params, 0, pRecord, gallery.size, nullptr, &score);
    return score;
  });
}
BENCHMARK(IdentifyFace)->Unit(benchmark::kMillisecond);

}  // namespace
