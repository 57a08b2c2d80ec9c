/*
 * Takes a grey fingerprint image through to minutiae, at full or at half resolution. Both ways
 * smooth it, even out its contrast, find orientation and foreground, binarize by the local ridge
 * density and extract minutiae from ridges and valleys. The full level also locates singular
 * points and refines the orientation for a second pass, whose result and that of the first pass
 * can fill up to four sub-records. Work images are reused and overwritten between steps, so the
 * order of the calls matters. The parameters come from a table of defaults with exceptions by
 * mode.
 */
#include "biometrics/fingers/KFExtractionLevel.h"

#include "biometrics/fingers/KFContrast.h"
#include "biometrics/fingers/KFForeground.h"
#include "biometrics/fingers/KFMinutiaDetection.h"
#include "biometrics/fingers/KFOrientation.h"
#include "biometrics/fingers/KFRidgeSmoothing.h"
#include "biometrics/fingers/KFSingularPoints.h"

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

// Most radii are half those of the full level, but edgeRadius stays at 16 and the coherence
// threshold is higher.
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

// Changes one field for one mode. The member pointer reaches only KInt32 fields directly in
// KFLevelParams, so the limits inside windows need DensityException.
struct Exception {  // of a scanner's model
  KUInt32 mode;
  KInt32 KFLevelParams::*param;
  KInt32 value;
};

// A mode may have several entries for different fields: 600 gets both an energy threshold of 60
// and a coherence threshold of 70. No field occurs twice for a mode, so the order is free.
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

// Replaces both density limits of the full level together; high must stay above low for the medium
// window to be used.
struct DensityException {
  KUInt32 mode;
  KInt32 high, low;
};

constexpr DensityException densityExceptions[] = {{300, 102, 92}, {400, 145, 115}, {700, 147, 126}};

// Works on its own copy of the defaults and applies every matching entry, a later one winning. A
// mode without entries gets the defaults.
KFLevelParams ParamsOf(KFLevelParams params, std::span<const Exception> exceptions, KUInt32 mode) {
  for (const Exception& exception : exceptions)
    if (exception.mode == mode) params.*exception.param = exception.value;
  return params;
}

KResult Like(const KFWorkImage& image, KFWorkImage* pResult) {
  return KFWorkImageCreate(image.Width(), image.Height(), pResult);
}

KResult CopyOf(const KFWorkImage& image, KFWorkImage* pResult) {
  K_TRY(Like(image, pResult));
  KFWorkImageCopy(*pResult, image);
  return 0;
}

template <class T>
KResult Keep(const KListOf<T>& points, KInt32 maxCount, KListOf<T>& kept) {
  K_TRY(kept.Clear());
  // Takes the first points in list order. The clamp keeps the count valid: of 5 points a limit of
  // -1 keeps none and a limit of 9 keeps all.
  return kept.AddRange(points.Span().first(KSizeType(std::clamp(maxCount, 0, points.count))));
}

KResult FindSingularPoints(const KFWorkImage& contrast, const KFLevelParams& params,
                           KListOf<KFSingularBlock>* pBlocks) {
  KFWorkImage orientation, coherence;
  // One pixel stands for one block. The division rounds down, so a partial block at the right or
  // lower rim is left out.
  for (KFWorkImage* blocks : {&orientation, &coherence})
    K_TRY(KFWorkImageCreate(contrast.Width() / kfBlockSize, contrast.Height() / kfBlockSize, blocks));
  K_TRY(KFBlockOrientation(contrast, params.energyThreshold, orientation, coherence));
  // Weak blocks have to be marked before the search, which gets only the orientation and so learns
  // of them through its background flag.
  KFMarkWeakBlocks(orientation, coherence, params.coherenceThreshold);
  return KFFindSingularBlocks(orientation, pBlocks);
}

// How dense the ridges are around each pixel, by the edges of a first, rough binary image.
KResult FindDensity(const KFWorkImage& image, const KFWorkImage& orientation, const KFLevelParams& params,
                    KFWorkImage& density) {
  // One image serves all three steps: it holds the rough binary image, then the share of edges,
  // then the mean of that share.
  K_TRY(KFBinarizeTwoMeans(image, params.binarizationRadius1, params.binarizationRadius2, density));
  K_TRY(KFEdgeDensity(density, orientation, params.edgeRadius));
  return KFBoxMean(density, params.densityRadius);
}

}  // namespace

// For mode 300 the energy threshold becomes 50, the coherence threshold 80 and the density limits
// 102 and 92; the other fields keep their defaults.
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

// The image is the input and the work space, and ends as the binary image or the skeleton, with
// its background masked. The work images all take its size.
KResult KFExtractFullLevel(KFWorkImage& image, bool returnsSkeleton, const KFLevelParams& params,
                           const KFLevelLimits& limits, HKFRecord hRecord) {
  if (params.padsRowEdges) K_TRY(KFPadRowEdges(image, {}));
  K_TRY(KFMean3x3(image));
  KFWorkImage even, orientation, density, smoothing;
  K_TRY(CopyOf(image, &even));
  K_TRY(KFBoxMean(even, params.meanRadius));
  K_TRY(KFNormalizeContrast(image, even, params.contrastRadius));
  K_TRY(KFMean3x3(even));

  KListOf<KFSingularBlock> singularBlocks;
  // This must come before KFPixelOrientation, which overwrites the evened image with coherence
  // values.
  K_TRY(FindSingularPoints(even, params, &singularBlocks));
  K_TRY(Like(image, &orientation));
  K_TRY(KFPixelOrientation(even, params.orientationRadius, params.energyThreshold, orientation));
  // From here on the buffer holds coherence, so it gets a fitting name and can no longer be
  // changed.
  const KFWorkImage coherence = std::move(even);
  KFSingularPoints points;
  // The points are located before the mask sets background flags in the orientation, and the mask
  // in turn needs them to keep their surroundings as foreground.
  K_TRY(KFLocateSingularPoints(orientation, singularBlocks, limits.maxX, limits.maxY, &points));
  K_TRY(KFForegroundMask(coherence, points, params.maskRadius, params.coherenceThreshold,
                         params.singularPointMargin, orientation));

  K_TRY(KFSmoothAlongRidges(image, orientation, KFLongLineWeights()));
  K_TRY(Like(image, &density));
  // The density needs the smoothed grey image, which the next step replaces with a binary one.
  K_TRY(FindDensity(image, orientation, params, density));
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));
  KFWorkImage firstBinary, firstOrientation;
  // The second pass overwrites image and orientation, but sub-records 2 and 3 are made from the
  // first results.
  K_TRY(CopyOf(image, &firstBinary));
  K_TRY(CopyOf(orientation, &firstOrientation));

  K_TRY(KFResmoothBinary(image, params.resmoothingRadius, params.resmoothingPasses, KFLongLineWeights()));
  // KFRefineOrientation writes smoothing counts into some bits of each density value and keeps the
  // others. The copy can therefore still choose windows below, while the plain density stays
  // intact for the minutiae.
  K_TRY(CopyOf(density, &smoothing));
  K_TRY(KFRefineOrientation(image, points, {}, orientation, smoothing));
  // Needs the refined orientation and the counts from the step before.
  K_TRY(KFSmoothByCode(image, orientation, smoothing));
  K_TRY(KFBinarizeAdaptive(image, smoothing, params.windows));
  K_TRY(KFMajority3x3(firstBinary));
  K_TRY(KFMajority3x3(image));
  // Measured on the final binary image, before a skeleton may take its place.
  hRecord->g = KFRidgeEdgeShare(image, orientation);
  K_TRY(Keep(points.cores, limits.maxCoreCount, hRecord->cores));
  K_TRY(Keep(points.deltas, limits.maxDeltaCount, hRecord->deltas));
  K_TRY(Keep(points.doubleCores, limits.maxDoubleCoreCount, hRecord->doubleCores));

  // One way to fill a sub-record. The references point to the work images of this call.
  struct Source {
    const KFWorkImage &binary, &orientation;
    bool showsValleys;
  };
  // The index is that of the sub-record: 0 and 1 are ridges and valleys of the second pass, 2 and
  // 3 those of the first.
  const Source sources[] = {{image, orientation, false},
                            {image, orientation, true},
                            {firstBinary, firstOrientation, false},
                            {firstBinary, firstOrientation, true}};
  KFSkeleton skeleton;
  for (KInt32 i = 3; i >= 0; i--) {  // the main one last: its skeleton may be returned
    // Each round reuses the skeleton, so the lowest sub-record that is present leaves its own:
    // with 0 and 2 present, 2 runs first and 0 remains.
    if (!hRecord->Has(i)) continue;
    const Source& source = sources[i];
    const KFMinutiaSources minutiaSources{.orientation = source.orientation,
                                          .pCoherence = &coherence,
                                          .pDensity = &density,
                                          .maxCount = limits.maxMinutiaCount,
                                          .maxX = limits.maxX,
                                          .maxY = limits.maxY,
                                          .showsValleys = source.showsValleys};
    K_TRY(KFExtractSubRecordMinutiae(source.binary, minutiaSources, params.skeleton, skeleton,
                                     hRecord->subRecords[i]));
  }
  // Only now may the image be overwritten, as sub-records 0 and 1 were read from it.
  if (returnsSkeleton) skeleton.Store(image);
  KFMaskImageBackground(image, orientation);
  return 0;
}

// Makes a single orientation and density map serve both binarizations and looks for no singular
// points. It fills sub-records 0 and 1 without asking whether they are wanted, so the record must
// have both.
KResult KFExtractHalfLevel(KFWorkImage& image, const KFLevelParams& params, const KFLevelLimits& limits,
                           HKFRecord hRecord) {
  if (params.padsRowEdges) K_TRY(KFPadRowEdges(image, {}));
  KFWorkImage orientation, coherence, density;
  // The buffer first holds a smoothed copy of the image; directions replace it in
  // KFPixelOrientation.
  K_TRY(CopyOf(image, &orientation));
  K_TRY(Like(image, &coherence));
  K_TRY(Like(image, &density));
  K_TRY(KFBoxMean(orientation, params.meanRadius));
  K_TRY(KFNormalizeContrast(image, orientation, params.contrastRadius));
  KFWeightedSmooth3x3(orientation, coherence);
  // Here coherence goes in as the smoothed image and comes out as coherence values, which the mask
  // then reads.
  K_TRY(KFPixelOrientation(coherence, params.orientationRadius, params.energyThreshold, orientation));
  K_TRY(KFForegroundMask(coherence, KFSingularPoints(), params.maskRadius, params.coherenceThreshold,
                         params.singularPointMargin, orientation));

  K_TRY(KFSmoothAlongRidges(image, orientation, KFShortLineWeights()));
  K_TRY(FindDensity(image, orientation, params, density));
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));
  K_TRY(KFResmoothBinary(image, params.resmoothingRadius, params.resmoothingPasses, KFShortLineWeights()));
  // The density from before the resmoothing is still valid here, as nothing has written to it
  // since.
  K_TRY(KFBinarizeAdaptive(image, density, params.windows));

  KFWorkImage binary;
  KFSkeleton skeleton;
  K_TRY(Like(image, &binary));
  // The filter needs a separate target, so the caller's image keeps the binary values from before
  // it.
  KFWeightedMajority3x3(image, binary);
  KFMinutiaSources sources{.orientation = orientation,
                           .pCoherence = &coherence,
                           .pDensity = &density,
                           .maxCount = limits.maxMinutiaCount,
                           .maxX = limits.maxX,
                           .maxY = limits.maxY};
  K_TRY(KFExtractSubRecordMinutiae(binary, sources, params.skeleton, skeleton, hRecord->subRecords[0]));
  // The same sources serve again; only the flag changes, and the ridges must be done before it is
  // set.
  sources.showsValleys = true;
  return KFExtractSubRecordMinutiae(binary, sources, params.skeleton, skeleton, hRecord->subRecords[1]);
}
