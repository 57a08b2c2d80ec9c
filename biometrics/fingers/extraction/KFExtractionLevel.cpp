#include "biometrics/fingers/extraction/KFExtractionLevel.h"

#include "biometrics/fingers/extraction/KFForeground.h"
#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFOrientation.h"
#include "biometrics/fingers/extraction/KFRidgeSmoothing.h"
#include "biometrics/fingers/extraction/KFSingularPoints.h"
#include "biometrics/fingers/pixels/KFContrast.h"
#include "biometrics/fingers/pixels/KRowImageMasks.h"

namespace {

constexpr KFLevelParams fullLevel{.padsRowEdges = 0,
                                  .meanRadius = 4,
                                  .contrastRadius = 128,
                                  .orientationRadius = 12,
                                  .energyThreshold = 70,
                                  .maskRadius = 16,
                                  .coherenceThreshold = 60,
                                  .singularPointMargin = 16,
                                  .binarizationRadius1 = 3,
                                  .binarizationRadius2 = 7,
                                  .edgeRadius = 16,
                                  .densityRadius = 16,
                                  .windows = {130, 115, 3, 5, 7},
                                  .resmoothingRadius = 12,
                                  .resmoothingPasses = 2,
                                  .skeleton = kfFullSkeletonRules};

constexpr KFLevelParams halfLevel{.padsRowEdges = 0,
                                  .meanRadius = 2,
                                  .contrastRadius = 64,
                                  .orientationRadius = 6,
                                  .energyThreshold = 70,
                                  .maskRadius = 8,
                                  .coherenceThreshold = 70,
                                  .singularPointMargin = 8,
                                  .binarizationRadius1 = 1,
                                  .binarizationRadius2 = 3,
                                  .edgeRadius = 16,
                                  .densityRadius = 8,
                                  .windows = {160, 140, 1, 2, 3},
                                  .resmoothingRadius = 6,
                                  .resmoothingPasses = 3,
                                  .skeleton = kfHalfSkeletonRules};

struct Exception {  // of a scanner's model
  KUInt32 mode;
  KInt32 KFLevelParams::*param;
  KInt32 value;
};

constexpr Exception fullExceptions[] = {
    {100, &KFLevelParams::padsRowEdges, 1},        {200, &KFLevelParams::energyThreshold, 50},
    {300, &KFLevelParams::energyThreshold, 50},    {600, &KFLevelParams::energyThreshold, 60},
    {1000, &KFLevelParams::energyThreshold, 60},   {800, &KFLevelParams::energyThreshold, 40},
    {810, &KFLevelParams::energyThreshold, 40},    {1100, &KFLevelParams::energyThreshold, 40},
    {201, &KFLevelParams::coherenceThreshold, 70}, {500, &KFLevelParams::coherenceThreshold, 70},
    {600, &KFLevelParams::coherenceThreshold, 70}, {300, &KFLevelParams::coherenceThreshold, 80},
    {400, &KFLevelParams::coherenceThreshold, 30}, {800, &KFLevelParams::coherenceThreshold, 40},
    {810, &KFLevelParams::coherenceThreshold, 40}, {1100, &KFLevelParams::coherenceThreshold, 50},
};

constexpr Exception halfExceptions[] = {
    {100, &KFLevelParams::padsRowEdges, 1},         {100, &KFLevelParams::orientationRadius, 8},
    {100, &KFLevelParams::resmoothingRadius, 8},    {100, &KFLevelParams::energyThreshold, 80},
    {201, &KFLevelParams::energyThreshold, 60},     {1100, &KFLevelParams::energyThreshold, 60},
    {810, &KFLevelParams::energyThreshold, 40},     {1000, &KFLevelParams::energyThreshold, 50},
    {810, &KFLevelParams::coherenceThreshold, 40},  {1000, &KFLevelParams::coherenceThreshold, 60},
    {1100, &KFLevelParams::coherenceThreshold, 80},
};

struct DensityException {
  KUInt32 mode;
  KInt32 high, low;
};

constexpr DensityException densityExceptions[] = {{300, 102, 92}, {400, 145, 115}, {700, 147, 126}};

KFLevelParams ParamsOf(KFLevelParams params, std::span<const Exception> exceptions, KUInt32 mode) {
  for (const Exception& exception : exceptions)
    if (exception.mode == mode) params.*exception.param = exception.value;
  return params;
}

KResult Like(const KFWorkImage& image, KFWorkImage* pResult) {
  return KFWorkImageCreate(image.Width(), image.Height(), pResult);
}

template <class T>
KResult Keep(const KListOf<T>& points, KInt32 maxCount, KListOf<T>& kept) {
  K_TRY(kept.Clear());
  return kept.AddRange(points.Span().first(KSizeType(std::clamp(maxCount, 0, points.count))));
}

struct Flow {  // of the ridges
  KFWorkImage orientation, coherence;
  KFSingularPoints points;
};

KResult FindSingularBlocks(const KFWorkImage& even, const KFLevelParams& params,
                           KListOf<KFSingularBlock>* pBlocks) {
  KFWorkImage orientation, coherence;
  for (KFWorkImage* blocks : {&orientation, &coherence})
    K_TRY(KFWorkImageCreate(even.Width() / kfBlockSize, even.Height() / kfBlockSize, blocks));
  K_TRY(KFBlockOrientation(even, params.energyThreshold, orientation, coherence));
  KFMarkWeakBlocks(orientation, coherence, params.coherenceThreshold);
  return KFFindSingularBlocks(orientation, pBlocks);
}

KResult FindFlow(const KFWorkImage& image, const KFLevelParams& params, const KFFeatureLimits& limits,
                 Flow* pFlow) {
  KFWorkImage even;
  K_TRY(KFWorkImageCopyOf(image, &even));
  K_TRY(KFBoxMean(even, params.meanRadius));
  K_TRY(KFNormalizeContrast(image, even, params.contrastRadius));
  K_TRY(KFMean3x3(even));
  KListOf<KFSingularBlock> singularBlocks;
  K_TRY(FindSingularBlocks(even, params, &singularBlocks));

  K_TRY(Like(image, &pFlow->orientation));
  K_TRY(KFPixelOrientation(even, params.orientationRadius, params.energyThreshold, pFlow->orientation));
  pFlow->coherence = std::move(even);
  K_TRY(KFLocateSingularPoints(pFlow->orientation, singularBlocks, limits.maxX, limits.maxY, &pFlow->points));
  return KFForegroundMask(pFlow->coherence, pFlow->points, params.maskRadius, params.coherenceThreshold,
                          params.singularPointMargin, pFlow->orientation);
}

// How dense the ridges are around each pixel, by the edges of a first, rough binary image.
KResult FindDensity(const KFWorkImage& image, const KFWorkImage& orientation, const KFLevelParams& params,
                    KFWorkImage* pDensity) {
  K_TRY(Like(image, pDensity));
  K_TRY(KFBinarizeTwoMeans(image, params.binarizationRadius1, params.binarizationRadius2, *pDensity));
  K_TRY(KFEdgeDensity(*pDensity, orientation, params.edgeRadius));
  return KFBoxMean(*pDensity, params.densityRadius);
}

// Smooths a binary image along its own ridges, the more the less clear they are, and makes it binary again.
KResult Refine(KFWorkImage& image, const KFWorkImage& density, const KFLevelParams& params, Flow& flow) {
  K_TRY(KFResmoothBinary(image, params.resmoothingRadius, params.resmoothingPasses, KFLongLineWeights()));
  KFWorkImage codes;
  K_TRY(KFWorkImageCopyOf(density, &codes));
  K_TRY(KFRefineOrientation(image, flow.points, {}, flow.orientation, codes));
  K_TRY(KFSmoothByCode(image, flow.orientation, codes));
  return KFBinarizeAdaptive(image, codes, params.windows);
}

// Fills the sub-record with that index from the ridges and the next one from the valleys, as far as the
// record has them. The skeleton is that of the ridges afterwards.
KResult ExtractMinutiae(const KFWorkImage& binary, KFMinutiaSources sources, const KFLevelParams& params,
                        KInt32 index, KFSkeleton& skeleton, KFRecord& record) {
  for (const bool showsValleys : {true, false}) {
    sources.showsValleys = showsValleys;
    if (record.Has(index + showsValleys))
      K_TRY(KFExtractSubRecordMinutiae(binary, sources, params.skeleton, skeleton,
                                       record.subRecords[index + showsValleys]));
  }
  return 0;
}

}  // namespace

KFLevelParams KFFullLevelParams(KUInt32 mode) {
  KFLevelParams params = ParamsOf(fullLevel, fullExceptions, mode);
  for (const DensityException& exception : densityExceptions)
    if (exception.mode == mode) {
      params.windows.highDensity = exception.high;
      params.windows.lowDensity = exception.low;
    }
  return params;
}

KFLevelParams KFHalfLevelParams(KUInt32 mode) { return ParamsOf(halfLevel, halfExceptions, mode); }

KResult KFExtractFullLevel(KFWorkImage& image, bool returnsSkeleton, const KFLevelParams& params,
                           const KFFeatureLimits& limits, HKFRecord hRecord) {
  if (params.padsRowEdges) K_TRY(KFPadRowEdges(image, {}));
  K_TRY(KFMean3x3(image));
  Flow flow;
  K_TRY(FindFlow(image, params, limits, &flow));
  K_TRY(Keep(flow.points.cores, limits.maxCoreCount, hRecord->cores));
  K_TRY(Keep(flow.points.deltas, limits.maxDeltaCount, hRecord->deltas));
  K_TRY(Keep(flow.points.doubleCores, limits.maxDoubleCoreCount, hRecord->doubleCores));

  K_TRY(KFSmoothAlongRidges(image, flow.orientation, KFLongLineWeights()));
  KFWorkImage density;
  K_TRY(FindDensity(image, flow.orientation, params, &density));
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));
  const KFMinutiaSources sources{flow.orientation, flow.coherence, density, limits};
  KFSkeleton skeleton;
  {
    constexpr KInt32 notFiltered = 2;
    KFWorkImage binary;
    K_TRY(KFWorkImageCopyOf(image, &binary));
    K_TRY(KFMajority3x3(binary));
    K_TRY(ExtractMinutiae(binary, sources, params, notFiltered, skeleton, *hRecord));
  }
  K_TRY(Refine(image, density, params, flow));
  K_TRY(KFMajority3x3(image));
  hRecord->g = KFRidgeEdgeShare(image, flow.orientation);
  K_TRY(ExtractMinutiae(image, sources, params, 0, skeleton, *hRecord));
  if (returnsSkeleton) skeleton.Store(image);
  KFMaskImageBackground(image, flow.orientation);
  return 0;
}

KResult KFExtractHalfLevel(KFWorkImage& image, const KFLevelParams& params, const KFFeatureLimits& limits,
                           HKFRecord hRecord) {
  if (params.padsRowEdges) K_TRY(KFPadRowEdges(image, {}));
  KFWorkImage orientation, coherence, density;
  K_TRY(KFWorkImageCopyOf(image, &orientation));
  K_TRY(Like(image, &coherence));
  K_TRY(KFBoxMean(orientation, params.meanRadius));
  K_TRY(KFNormalizeContrast(image, orientation, params.contrastRadius));
  KFWeightedSmooth3x3(orientation, coherence);
  K_TRY(KFPixelOrientation(coherence, params.orientationRadius, params.energyThreshold, orientation));
  K_TRY(KFForegroundMask(coherence, KFSingularPoints(), params.maskRadius, params.coherenceThreshold,
                         params.singularPointMargin, orientation));

  K_TRY(KFSmoothAlongRidges(image, orientation, KFShortLineWeights()));
  K_TRY(FindDensity(image, orientation, params, &density));
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));
  K_TRY(KFResmoothBinary(image, params.resmoothingRadius, params.resmoothingPasses, KFShortLineWeights()));
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));
  KFWorkImage binary;
  K_TRY(Like(image, &binary));
  KFWeightedMajority3x3(image, binary);
  KFSkeleton skeleton;
  return ExtractMinutiae(binary, {orientation, coherence, density, limits}, params, 0, skeleton, *hRecord);
}
