// The stages that turn a drawn print into its ridges, each on what it receives in an extraction.

#include <benchmark/benchmark.h>

#include "biometrics/fingers/KFBinarization.h"
#include "biometrics/fingers/KFContrast.h"
#include "biometrics/fingers/KFForeground.h"
#include "biometrics/fingers/KFOrientation.h"
#include "biometrics/fingers/KFRidgeSmoothing.h"
#include "examples/prints/KDrawnPrint.h"

namespace {

// Times each step of a chain in which every step works on the images that the steps before it left
// behind. The table holds the steps in their order, and Prepare replays the table up to a given
// entry to bring the images into the state which that entry expects. RunStage then times the one
// entry, putting the images back before each call, while RunAll times the whole chain from the
// drawn pixels on. The benchmarks are registered by a loop over the table, so a new entry is
// measured without further code.
constexpr KFAdaptiveWindows windows{130, 115, 3, 5, 7};

// The stages share these buffers and reuse them: work holds the local mean at first and is later
// the output of BinarizeTwoMeans, so its meaning depends on how far the chain has run.
struct Images {
  KFWorkImage image, work, orientation;
  KFSingularPoints points;
};

struct Stage {
  const char* name;
  KResult (*run)(Images& i);
};
// The order matters: an entry is measured on the effects of all entries above it, so moving or
// inserting one changes the input of every later one.
const Stage stages[] = {
    {"Smooth", [](Images& i) { return KFMean3x3(i.image); }},
    {"LocalMean",
     [](Images& i) {
       // KFBoxMean is given only the image it changes, so it gets a copy; NormalizeContrast needs
       // the unaveraged image beside it.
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
};

// Runs the stages before end, which is itself left out: with stages as the end nothing runs and
// image is the bare print, with std::end(stages) everything runs.
KResult Prepare(Images& images, const Stage* end) {
  // Drawn at the first call only and copied by each later one.
  static const KDrawnPrint print = KDrawPrint(KDrawFinger(1), 1);
  for (KFWorkImage* image : {&images.image, &images.work, &images.orientation})
    K_TRY(KFWorkImageCreate(KDrawnPrint::width, KDrawnPrint::height, image));
  std::copy(print.pixels.begin(), print.pixels.end(), images.image.begin());
  for (const Stage* stage = stages; stage < end; stage++) K_TRY(stage->run(images));
  return 0;
}

void RunStage(benchmark::State& state, const Stage* stage) {
  Images before, images;
  // The second call runs no stage, as it is there to create the buffers that the loop fills.
  if (Prepare(before, stage) < 0 || Prepare(images, stages) < 0) return state.SkipWithError("failed");
  for (auto _ : state) {
    // A stage may overwrite its own input, so each call needs it restored; the pause keeps the
    // copying out of the time.
    state.PauseTiming();
    KFWorkImageCopy(images.image, before.image);
    KFWorkImageCopy(images.work, before.work);
    KFWorkImageCopy(images.orientation, before.orientation);
    state.ResumeTiming();
    if (stage->run(images) < 0) return state.SkipWithError("failed");
  }
}

void RunAll(benchmark::State& state) {
  for (auto _ : state) {
    // Made anew in each turn, so creating the buffers counts in the time of the whole chain.
    Images images;
    if (Prepare(images, std::end(stages)) < 0) return state.SkipWithError("failed");
  }
}

// The initializer runs before main and so registers in time. It may hand out addresses of entries
// because the table lives as long as the program.
const bool isRegistered = [] {
  for (const Stage& stage : stages)
    benchmark::RegisterBenchmark(stage.name, RunStage, &stage)->Unit(benchmark::kMicrosecond);
  benchmark::RegisterBenchmark("AllStages", RunAll)->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
