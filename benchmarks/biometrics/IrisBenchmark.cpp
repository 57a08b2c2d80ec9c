// From an eye whose edges are known to a code, and the comparison of two codes.

#include <benchmark/benchmark.h>

#include "biometrics/identification/KMCore.h"
#include "biometrics/irises/extraction/KEIrisExtraction.h"
#include "biometrics/irises/matching/KemMatching.h"
#include "biometrics/irises/segmentation/KEIrisActiveContours.h"
#include "core/services/streams/KObjectSaving.h"
#include "examples/eyes/KEyeImage.h"

namespace {

// Times the steps of iris recognition on drawn eyes: encoding, full extraction, refinement of the
// boundary curves, comparison of records and identification from stored bytes. Draw and Encode
// supply the input, and what is not to be measured is done ahead of the timed loops. The
// comparisons use one of these 40 eyes as the probe and the other 39 as its opponents.
constexpr KInt32 eyeCount = 40;

// Eyes differ by their number alone, as the second argument of the drawing stays the same.
KEyeImage Draw(KInt32 eye) {
  KEyeImage image;
  (void)KEyeImageCreate(KDrawEye(KUInt64(eye), 1), &image);
  return image;
}

// The status is dropped; EncodeIris takes an empty record as the sign of failure.
KRef<KERecord> Encode(const KEyeImage& eye, KTemplateSize size) {
  KRef<KERecord> record;
  (void)KEyeImageEncode(eye, size, record.Out());
  return record;
}

void EncodeIris(benchmark::State& state) {
  const KEyeImage eye = Draw(0);
  for (auto _ : state)
    if (!Encode(eye, KTemplateSize::Medium)) state.SkipWithError("no code");
}
BENCHMARK(EncodeIris)->Unit(benchmark::kMillisecond);

// With all measures of quality, as an engine does it with an eye whose edges are known.
void ExtractIris(benchmark::State& state) {
  const KEyeImage eye = Draw(0);
  // The boundaries come from the drawing itself, copied in below, which is why external ones are
  // switched on.
  KEIrisExtractParams params{.templateSize = KTemplateSize::Compact, .useExternalBoundaries = true};
  params.innerBoundary.assign(std::begin(eye.eye.inner), std::end(eye.eye.inner));
  params.outerBoundary.assign(std::begin(eye.eye.outer), std::end(eye.eye.outer));
  const KEIrisSegmentParams segmentParams;
  for (auto _ : state) {
    // Each extraction gets attributes of its own, so none starts from the results of the one
    // before; creating them is part of the time.
    KRef<KEAttributes> attributes;
    KBiometricStatus status;
    (void)KEAttributesCreate(KEPosition::Unknown, attributes.Out());
    if (KEIrisCreateTemplate(&params, &segmentParams, eye.image, KEImageType::Uncropped, attributes,
                             &status) < 0)
      state.SkipWithError("no template");
  }
}
BENCHMARK(ExtractIris)->Unit(benchmark::kMillisecond);

void RefineCurves(benchmark::State& state) {
  // Not const, because the fit below stores its curves in the eye.
  KEyeImage eye = Draw(0);
  if (KEIrisFitBoundaryCurves(&eye.eye) < 0) state.SkipWithError("no curves");
  for (auto _ : state) {
    // Refinement changes the curves in place. Without this copy, every turn after the first would
    // start from curves already refined.
    KEIrisBoundaryCurves curves = eye.eye.curves;
    if (KEIrisRefineBoundaryCurves(eye.image, &curves) < 0) state.SkipWithError("no curves");
  }
}
BENCHMARK(RefineCurves)->Unit(benchmark::kMillisecond);

// With strangers, as nearly all are among many.
void CompareIrises(benchmark::State& state, KMatchingSpeed speed, KTemplateSize size) {
  std::vector<KRef<KERecord>> records;
  // Drawing and encoding happen here, outside the time. Record 0 becomes the probe.
  for (KInt32 i = 0; i < eyeCount; i++) records.push_back(Encode(Draw(i), size));
  KEMatchingParams params{.matchingSpeed = speed};
  // The speed has to be in params before this call, which has nothing else to go by, and the probe
  // is prepared with the result.
  KEMatchingParamsApplySpeed(&params);
  KemMatcherData probe;
  // Prepared once for all comparisons, so the loop times the matching alone.
  if (KemPrepareProbe(&probe, *records[0], params) < 0) state.SkipWithError("no probe");
  KSizeType next = 0;
  for (auto _ : state) {
    KemScore score;
    // The index runs from 1 to 39 and starts again: next = 0 gives 1, 38 gives 39 and 39 gives 1.
    // The probe never meets itself.
    if (KemMatchRecords(probe, *records[1 + next++ % (eyeCount - 1)], params, &score) < 0)
      state.SkipWithError("no score");
    benchmark::DoNotOptimize(score);
  }
}
BENCHMARK_CAPTURE(CompareIrises, High, KMatchingSpeed::High, KTemplateSize::Medium);
BENCHMARK_CAPTURE(CompareIrises, Medium, KMatchingSpeed::Medium, KTemplateSize::Medium);
BENCHMARK_CAPTURE(CompareIrises, Low, KMatchingSpeed::Low, KTemplateSize::Medium);
BENCHMARK_CAPTURE(CompareIrises, HighCompact, KMatchingSpeed::High, KTemplateSize::Compact);
BENCHMARK_CAPTURE(CompareIrises, LowCompact, KMatchingSpeed::Low, KTemplateSize::Compact);

// One stored eye against another, as an identification does it.
void SeekIris(benchmark::State& state) {
  // Both sides are saved to bytes, because the identification calls take records in that form;
  // what the core does to read the gallery record is thus in the time.
  KRef<KBuffer> probe, gallery;
  (void)KObjectSaveToMemoryN(Encode(Draw(0), KTemplateSize::Medium), 0, probe.Out());
  (void)KObjectSaveToMemoryN(Encode(Draw(1), KTemplateSize::Medium), 0, gallery.Out());
  KMatchingParams params;
  params.irises.matchingSpeed = KMatchingSpeed::High;
  KEMatchingParamsApplySpeed(&params.irises);
  // Start and End enclose the loop and stay out of the time, as one identification makes many Next
  // calls.
  KMCore core;
  (void)KMCoreIdentifyStart(&core, params, probe->ptr, probe->size, nullptr, nullptr);
  for (auto _ : state) {
    KInt32 score;
    if (KMCoreIdentifyNext(&core, params, 48, gallery->ptr, gallery->size, nullptr, &score) < 0)
      state.SkipWithError("no score");
  }
  (void)KMCoreIdentifyEnd(&core);
}
BENCHMARK(SeekIris);

}  // namespace
