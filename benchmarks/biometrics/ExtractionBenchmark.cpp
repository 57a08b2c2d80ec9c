// The stages that turn a drawn print into its minutiae, each on what it receives in an extraction, and whole
// extractions: these also look at the image at half the resolution and rate the record.

#include <benchmark/benchmark.h>

#include "biometrics/fingers/extraction/KFExtractor.h"
#include "biometrics/fingers/extraction/KFForeground.h"
#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFOrientation.h"
#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"
#include "biometrics/fingers/pixels/KFBinarization.h"
#include "biometrics/fingers/pixels/KFContrast.h"
#include "examples/verify/KPrintImage.h"

namespace {

constexpr KFAdaptiveWindows windows{130, 115, 3, 5, 7};

struct Images {
  KFWorkImage image, work, orientation;
  KFSingularPoints points;
};

KResult FindMinutiae(Images& i) {
  KRef<KFRecord> record;
  K_TRY(KFRecordCreateEx(false, KDrawnPrint::width, KDrawnPrint::height, 500, 500, 0, record.Out()));
  K_TRY(KFRecordSetRidgeCountsType(record, KFRidgeCountsType::EightNeighbors));
  KFSkeleton skeleton;
  return KFExtractSubRecordMinutiae(i.image, {i.orientation, i.work, i.work}, kfFullSkeletonRules, skeleton,
                                    record->subRecords[0]);
}

struct Stage {
  const char* name;
  KResult (*run)(Images& i);
};
const Stage stages[] = {
    {"Smooth", [](Images& i) { return KFMean3x3(i.image); }},
    {"LocalMean",
     [](Images& i) {
       KFWorkImageCopy(i.work, i.image);
       return KFBoxMean(i.work, 4);
     }},
    {"NormalizeContrast", [](Images& i) { return KFNormalizeContrast(i.image, i.work, 128); }},
    {"FindOrientation", [](Images& i) { return KFPixelOrientation(i.work, 12, 70, i.orientation); }},
    {"FindForeground",
     [](Images& i) { return KFForegroundMask(i.work, i.points, 16, 60, 16, i.orientation); }},
    {"SmoothAlongRidges",
     [](Images& i) { return KFSmoothAlongRidges(i.image, i.orientation, KFLongLineWeights()); }},
    {"BinarizeTwoMeans", [](Images& i) { return KFBinarizeTwoMeans(i.image, 3, 7, i.work); }},
    {"MeasureEdgeDensity", [](Images& i) { return KFEdgeDensity(i.work, i.orientation, 16); }},
    {"SmoothDensity", [](Images& i) { return KFBoxMean(i.work, 16); }},
    {"BinarizeAdaptive", [](Images& i) { return KFBinarizeAdaptive(i.image, i.work, windows); }},
    {"ResmoothBinary", [](Images& i) { return KFResmoothBinary(i.image, 12, 2, KFLongLineWeights()); }},
    {"RefineOrientation",
     [](Images& i) { return KFRefineOrientation(i.image, i.points, {}, i.orientation, i.work); }},
    {"SmoothByCode", [](Images& i) { return KFSmoothByCode(i.image, i.orientation, i.work); }},
    {"BinarizeAgain", [](Images& i) { return KFBinarizeAdaptive(i.image, i.work, windows); }},
    {"TakeMajority", [](Images& i) { return KFMajority3x3(i.image); }},
    {"FindMinutiae", FindMinutiae},
};

KResult Prepare(Images& images, const Stage* end) {
  static const KDrawnPrint print = KDrawPrint(KDrawFinger(1), 1);
  for (KFWorkImage* image : {&images.image, &images.work, &images.orientation})
    K_TRY(KFWorkImageCreate(KDrawnPrint::width, KDrawnPrint::height, image));
  std::copy(print.pixels.begin(), print.pixels.end(), images.image.begin());
  for (const Stage* stage = stages; stage < end; stage++) K_TRY(stage->run(images));
  return 0;
}

void RunStage(benchmark::State& state, const Stage* stage) {
  Images before, images;
  if (Prepare(before, stage) < 0 || Prepare(images, stages) < 0) return state.SkipWithError("failed");
  for (auto _ : state) {
    state.PauseTiming();
    KFWorkImageCopy(images.image, before.image);
    KFWorkImageCopy(images.work, before.work);
    KFWorkImageCopy(images.orientation, before.orientation);
    state.ResumeTiming();
    if (stage->run(images) < 0) return state.SkipWithError("failed");
  }
}

void Extract(benchmark::State& state) {
  KRef<KImage> image;
  KRef<KFExtractor> extractor;
  const KUInt32 keepImage = kfeReturnNone;
  if (KPrintImageDraw(KDrawFinger(1), 1, image.Out()) < 0 || KfeCreate(extractor.Out()) < 0 ||
      KfeSetParameter(extractor, kfeReturnedImage, &keepImage) < 0)
    return state.SkipWithError("failed");
  for (auto _ : state) {
    KInt32 status;
    KRef<KFRecord> record;
    if (KfeExtract(extractor, image, KFPosition::Unknown, KFImpressionType::LiveScanPlain, &status,
                   record.Out()) < 0)
      return state.SkipWithError("failed");
  }
}

const bool isRegistered = [] {
  for (const Stage& stage : stages)
    benchmark::RegisterBenchmark(stage.name, RunStage, &stage)->Unit(benchmark::kMicrosecond);
  benchmark::RegisterBenchmark("WholeExtraction", Extract)->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
