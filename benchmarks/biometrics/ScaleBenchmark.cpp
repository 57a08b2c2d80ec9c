// A drawn print at the three resolutions that the engine looks at before its network does, beside whole
// extractions of the same image: the engine's on one thread, and the classic one.

#include <benchmark/benchmark.h>

#include "biometrics/fingers/enrolment/KFExtractionTask.h"
#include "biometrics/fingers/enrolment/KFScale.h"
#include "biometrics/fingers/extraction/KFExtractor.h"
#include "biometrics/fingers/pixels/KRowImage.h"
#include "biometrics/samples/KFinger.h"
#include "core/services/tasks/KTaskProcessor.h"
#include "examples/verify/KPrintImage.h"

namespace {

// Times the work on one fingerprint image done three ways: scaling and processing at three
// resolutions, extraction through the task engine, and extraction through the classic extractor.
// Run draws the image once ahead of its loop and hands it to one of the three functions, each of
// which builds all objects it needs in every call, so their creation counts. The image is brought
// to 500 pixels a side at a resolution of 500, which makes it one unit of length wide. The caller
// receives it only when all steps have succeeded.
KResult DrawImage(HKImage* phImage) {
  constexpr KInt32 side = 500;
  KRef<KImage> print, image;
  K_TRY(KPrintImageDraw(KDrawFinger(1), 1, print.Out()));
  K_TRY(KImageResample(print, 0, 0, KInt32(print->width), KInt32(print->height), side, side,
                       KInterpolationMode::Bilinear, image.Out()));
  K_TRY(KImageSetHorzResolution(image, 500));
  K_TRY(KImageSetVertResolution(image, 500));
  *phImage = image.Detach();
  return 0;
}

// Since the image is one unit of length wide, the resolution is also the number of pixels a side:
// at 385 the work images are 385 by 385.
KResult ProcessScales(HKImage hImage) {
  for (const KInt32 resolution : {385, 500, 625}) {
    KFScale scale;
    scale.resolution = resolution;
    for (KFWorkImage* image : {&scale.source, &scale.image}) {
      KRef<KImage> target;
      K_TRY(KFWorkImageCreate(resolution, resolution, image));
      // The target stands for the work image's own pixels: the resampling writes into it, and
      // nothing is copied back afterwards.
      K_TRY(KRowImageAsImage(*image, target.Out()));
      K_TRY(KImageTwoImageOp(hImage, 0, 0, KInt32(hImage->width), KInt32(hImage->height), target, 0, 0,
                             resolution, resolution, KInterpolationMode::Bilinear));
    }
    K_TRY(KFProcessScale(50, &scale));
  }
  return 0;
}

// The task runs on the processor's thread while the caller waits, and the result of the wait is
// what Run checks.
KResult ExtractByEngine(HKImage hImage) {
  const KFExtractionParams params;
  KRef<KFinger> finger;
  KRef<KTaskProcessor> processor;
  KRef<KTask> task;
  KRef<KAsyncOperation> operation;
  K_TRY(KFingerCreate(finger.Out()));
  K_TRY(KFrictionRidgeSetImage(finger, hImage));
  K_TRY(KTaskProcessorCreate(1, processor.Out()));
  K_TRY(KFCreateExtractionTask(&params, finger, task.Out()));
  K_TRY(KTaskProcessorStartAsync(processor, task, operation.Out()));
  return KAsyncOperationWait(operation);
}

KResult Extract(HKImage hImage) {
  KRef<KFExtractor> extractor;
  KRef<KFRecord> record;
  KInt32 status;
  // Despite its name, this asks for no image to be returned.
  const KUInt32 keepImage = kfeReturnNone;
  K_TRY(KfeCreate(extractor.Out()));
  K_TRY(KfeSetParameter(extractor, kfeReturnedImage, &keepImage));
  return KfeExtract(extractor, hImage, KFPosition::Unknown, KFImpressionType::LiveScanPlain, &status,
                    record.Out());
}

void Run(benchmark::State& state, KResult (*run)(HKImage hImage)) {
  KRef<KImage> image;
  if (DrawImage(image.Out()) < 0) return state.SkipWithError("failed");
  for (auto _ : state)
    if (run(image) < 0) return state.SkipWithError("failed");
}

BENCHMARK_CAPTURE(Run, ThreeScales, ProcessScales)->Unit(benchmark::kMillisecond);
// The extraction runs on another thread than the benchmark's. Without the CPU time of the whole
// process, the report would show little more than the waiting.
BENCHMARK_CAPTURE(Run, EngineExtraction, ExtractByEngine)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();
BENCHMARK_CAPTURE(Run, ClassicExtraction, Extract)->Unit(benchmark::kMillisecond);

}  // namespace
