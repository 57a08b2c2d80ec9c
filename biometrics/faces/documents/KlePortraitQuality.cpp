/*
 * Rates a portrait by a few statistics of its face. A crop of fixed size is cut from the grey
 * image and an evenly lit copy is made of it. Levels, entropy, flatness and blur are measured on
 * the crop, gradients and local variance on the copy. Each measure then becomes 0 to 100 by a
 * curve or formula, and the worst one decides. The background is rated separately, on the whole
 * image.
 */
#include "biometrics/faces/documents/KlePortraitQuality.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "biometrics/faces/documents/KleBackground.h"
#include "biometrics/faces/points/KLImagePart.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageLighting.h"
#include "media/image/KImageResample.h"
#include "media/image/KImageRotateScale.h"

namespace {

// MeasureEntropy takes its number of pixels from this size, and KleGetFaceQualityDetails refuses a
// crop of any other.
constexpr KInt32 cropWidth = 151, cropHeight = 226, levelCount = 256;

// ---- From measures to qualities ----

struct Segment {  // of a curve, from `start` on
  KDouble start, slope, offset;
};
// The starts must rise in this and the other curves, as ByCurve takes the piece before the first
// start that is greater than the value.
constexpr Segment grayLevelCurve[] = {
    {54, 0.000143, -0.008982},  {97, 0.000417, -0.034375},  {112, 0.000781, -0.076563},
    {128, 0.001563, -0.178125}, {144, 0.002778, -0.352778}, {162, 0.004762, -0.67381},
    {183, 0.007143, -1.107143}, {197, 0.009524, -1.580952}, {218, 0.0125, -2.2375},
    {242, 0.0125, -2.225},      {250, 0.0125, -2.225},      {254, 0.025, -5.4125},
    {255, 0.0125, -2.21875}};
constexpr Segment entropyCurve[] = {
    {4.723619, 0.005757, -0.029417}, {5.791874, 0.044714, -0.253158}, {5.931652, 0.075608, -0.436722},
    {6.096978, 0.133356, -0.789856}, {6.284446, 0.248493, -1.514596}, {6.485659, 0.419903, -2.629351},
    {6.723809, 0.644263, -4.135052}, {6.879025, 0.831041, -5.423071}, {7.119687, 0.984688, -6.511006},
    {7.424352, 0.807774, -5.192911}, {7.548149, 0.587779, -3.534528}, {7.633215, 0.388187, -2.011421},
    {7.697617, 0.235436, -0.836733}, {7.75071, 0.062162, 0.50936}};
constexpr Segment gradientCurve[] = {
    {9.648493, 0.000557, -0.006576}, {20.697429, 0.001457, -0.02466},  {24.985798, 0.003253, -0.070119},
    {28.828695, 0.005863, -0.14553}, {33.092743, 0.009882, -0.280152}, {38.152455, 0.016597, -0.538989},
    {44.177775, 0.020929, -0.7259},  {48.955842, 0.022217, -0.788483}, {57.958078, 0.017356, -0.484164},
    {75.243453, 0.00797, 0.208812},  {87.790025, 0.004342, 0.522723},  {99.305086, 0.002247, 0.728947},
    {110.430411, 0.001078, 0.85704}, {122.029645, 0.000192, 0.968247}};
constexpr Segment blurCurve[] = {
    {0.453994, 0.038967, -0.018959}, {0.611821, 0.123932, -0.069619}, {0.662252, 0.174613, -0.103478},
    {0.733839, 0.246218, -0.156042}, {0.835375, 0.298253, -0.199926}, {1.003018, 0.429743, -0.337091},
    {1.235715, 0.563136, -0.497427}, {1.413292, 0.571674, -0.504985}, {1.763142, 0.376611, -0.134001},
    {2.55972, 0.166225, 0.383283},   {3.161314, 0.080161, 0.650397},  {3.785061, 0.040783, 0.797597},
    {4.398054, 0.018813, 0.893265},  {5.062474, 0.001086, 0.987538}};
constexpr Segment varianceCurve[] = {
    {1.898034, 0.005162, -0.011649}, {3.089317, 0.026349, -0.075418}, {3.326515, 0.037234, -0.112053},
    {3.662231, 0.059735, -0.195144}, {4.080747, 0.092694, -0.330142}, {4.620158, 0.127049, -0.490172},
    {5.407254, 0.152324, -0.625798}, {6.063748, 0.169856, -0.731501}, {7.241218, 0.142264, -0.510756},
    {9.349976, 0.074474, 0.111413},  {10.692728, 0.039711, 0.478835}, {11.95182, 0.021382, 0.696036},
    {13.121019, 0.011233, 0.82835},  {14.233825, 0.001568, 0.969717}};

KUInt8 ToQuality(KDouble value) { return KUInt8(std::clamp(value, 0., 100.)); }

KUInt8 ByCurve(std::span<const Segment> curve, KDouble value, KDouble middle) {  // which becomes 50
  // The search begins at the second piece, so there is always one before it to use, and values
  // below the first start use the first piece. From the last start on the result is 100 percent.
  const auto next = std::find_if(curve.begin() + 1, curve.end(),
                                 [=](const Segment& segment) { return value < segment.start; });
  const KDouble percent = next == curve.end() ? 100 : 100 * (next[-1].slope * value + next[-1].offset);
  return ToQuality(KleRemapConfidence(percent, middle));
}

// ---- The measures ----

struct Spread {
  KDouble sum = 0, squares = 0, count = 0;

  void Add(KDouble value) {
    sum += value;
    squares += value * value;
    count++;
  }
  KDouble Variance() const {
    const KDouble mean = sum / count;
    // Mean of the squares less the square of the mean: 2 and 4 give 10 - 9 = 1. Rounding could
    // push the variance of equal values just below zero, so it is held at 0, which is also what an
    // empty spread gives.
    return count > 0 ? std::max(squares / count - mean * mean, 0.) : 0;
  }
};

using Histogram = std::array<KInt32, levelCount>;

KDouble MeasureEntropy(const Histogram& histogram) {
  // max_element returns the first of equal maxima, so black also wins a tie.
  const bool isMostlyBlack = std::ranges::max_element(histogram) == histogram.begin();
  const std::span<const KInt32> levels = std::span(histogram).subspan(isMostlyBlack ? 1 : 0);
  KDouble pixelCount = cropWidth * cropHeight, entropy = 0;
  // Black pixels leave the total along with the histogram, so the shares still add up to 1. If all
  // pixels are black nothing is divided and the entropy is 0.
  if (isMostlyBlack) pixelCount -= histogram[0];
  // Levels that don't occur are skipped, as their logarithm is infinite. Four equally frequent
  // levels give 2, all 256 give 8.
  for (const KInt32 count : levels)
    if (count > 0) entropy -= count / pixelCount * std::log2(count / pixelCount);
  return entropy;
}

// Pixels around which half the others, and more, are all alike.
KInt32 KleCountFlatNeighbourhoods(const KImage& image) {
  const KInt32 width = KInt32(image.width), height = KInt32(image.height);
  KInt32 flatCount = 0;
  KLEachPixel(KLWholeOf(image), [&](KInt32 centerX, KInt32 centerY) {
    KUInt8 pixels[9];
    KInt32 count = 0, mostAlike = 0;
    // At the border the window shrinks to 6 pixels, and in a corner to 4, instead of reaching
    // outside.
    for (KInt32 y = std::max(centerY - 1, 0); y <= std::min(centerY + 1, height - 1); y++)
      for (KInt32 x = std::max(centerX - 1, 0); x <= std::min(centerX + 1, width - 1); x++)
        pixels[count++] = image.Row(KUInt32(y))[x];
    const std::span window(pixels, KSizeType(count));
    for (const KUInt8 pixel : window)
      mostAlike = std::max(mostAlike, KInt32(std::ranges::count(window, pixel)));
    // Needs 5 alike of 9, 4 of 6 or 3 of 4. The alike pixels needn't include the one in the
    // middle.
    if (100 * mostAlike >= 50 * count + 50) flatCount++;
  });
  return flatCount;
}

KDouble KleMeasureGradientVariance(const KImage& image) {
  const KInt32 right = KInt32(image.width) - 1, bottom = KInt32(image.height) - 1;
  Spread gradients;
  KLEachPixel(KLWholeOf(image), [&](KInt32 x, KInt32 y) {
    // Rows and columns beyond the edge repeat the outermost ones, so border pixels have gradients
    // too.
    const KUInt8* const rows[] = {image.Row(KUInt32(std::max(y - 1, 0))), image.Row(KUInt32(y)),
                                  image.Row(KUInt32(std::min(y + 1, bottom)))};
    const KInt32 columns[] = {std::max(x - 1, 0), x, std::min(x + 1, right)};
    constexpr KInt32 weights[] = {1, 2, 1};
    KInt32 gradientX = 0, gradientY = 0;
    for (KInt32 i = 0; i < 3; i++) {
      gradientX += weights[i] * (rows[i][columns[2]] - rows[i][columns[0]]);
      gradientY += weights[i] * (rows[2][columns[i]] - rows[0][columns[i]]);
    }
    // The squared length of the gradient, which saves a root. An upright edge from 0 to 100 gives
    // a gradientX of 4 * 100 and adds 160000. Even the greatest sum fits the integer.
    gradients.Add(gradientX * gradientX + gradientY * gradientY);
  });
  return gradients.Variance();
}

// How much a slight blur would take away.
KDouble KleMeasureBlurResidual(const KImage& image) {
  KInt64 sum = 0;
  // Written as y + 1 < height because the sizes are unsigned: height - 1 would wrap round for an
  // empty image.
  for (KUInt32 y = 1; y + 1 < image.height; y++)
    for (KUInt32 x = 1; x + 1 < image.width; x++) {
      const KUInt8 *pAbove = image.Row(y - 1) + x, *p = image.Row(y) + x, *pBelow = image.Row(y + 1) + x;
      const KInt32 corners = pAbove[-1] + pAbove[1] + pBelow[-1] + pBelow[1],
                   sides = pAbove[0] + p[-1] + p[1] + pBelow[0];
      // The weights add up to 1, so the blur keeps the brightness. A pixel of 200 among pixels of
      // 100 is blurred to 113 and adds 87.
      sum += std::abs(*p - KInt32(0.1019 * corners + 0.1154 * sides + 0.1308 * *p));
    }
  // The border pixels add nothing to the sum but are in the area divided by.
  return KDouble(sum) / image.width / image.height;
}

// How unevenly detail is spread: the variance of the variances of small windows. An image that is
// equally rough everywhere gives a low value, however rough it is.
KDouble KleMeasureLocalVarianceSpread(const KImage& image) {
  constexpr KInt32 reach = 7, greatestCount = 1024;
  Spread variances;
  // Windows are 14 pixels wide and 7 apart, so neighbours overlap by half. An image of 151 by 226
  // has 20 by 30 of them, 600 in all, which is below the limit.
  for (KInt32 centerY = reach + 1; centerY < KInt32(image.height) - reach - 1; centerY += reach)
    for (KInt32 centerX = reach + 1; centerX < KInt32(image.width) - reach - 1; centerX += reach) {
      // Leaves only the inner loop, but the count stays at the limit, so the later rows add
      // nothing either.
      if (variances.count >= greatestCount) break;
      Spread window;
      for (KInt32 y = centerY - reach; y < centerY + reach; y++)
        for (KInt32 x = centerX - reach; x < centerX + reach; x++) window.Add(image.Row(KUInt32(y))[x]);
      variances.Add(window.Variance());
    }
  return variances.Variance();
}

}  // namespace

KUInt8 KleQualityFromMeasure(KDouble value, KleMeasure measure) {
  switch (measure) {
    case KleMeasure::GrayLevelCount:
      return ByCurve(grayLevelCurve, value, 1);
    case KleMeasure::Entropy:
      return ByCurve(entropyCurve, value, 3);
    case KleMeasure::FlatNeighborhoodCount:
      // 40 flat neighbourhoods or fewer give 100, 100 give 25, and from 200 on the result is 0.
      // None at all would divide by zero and has its own answer.
      return value == 0 ? KUInt8(100) : ToQuality(5000 / value - 25);
    case KleMeasure::GradientVariance:
      // The variance of squared gradients is huge. The division brings it to the scale on which
      // the curve is written, as the one for LocalVarianceSpread does below.
      return ByCurve(gradientCurve, value / 1e8, 3);
    case KleMeasure::BlurResidual:
      return ByCurve(blurCurve, value, 3);
    case KleMeasure::LocalVarianceSpread:
      return ByCurve(varianceCurve, value / 1e5, 3);
  }
  return 100;
}

// The background counts here, unlike in `overall`. With 42 as the lowest value a threshold of 40
// gives 42 and one of 50 gives 0. The list needs one type throughout, hence the cast of 100.
KUInt8 KlePortraitQuality::ScoreBy(KUInt8 threshold) const {
  const KUInt8 least =
      std::min({KUInt8(100), sharpness, backgroundUniformity, grayscaleDensity, saturation, contrast, noise});
  return least >= threshold ? least : KUInt8(0);
}

KResult KleTestFaceQuality(HKImage hImage, KlePortraitQuality* pQuality) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pQuality);
  const KDouble width = hImage->width, half = 0.25 * width - 1;
  // The place of the face follows from the width alone, so the image must have the proportions and
  // eye positions of a token image. For a width of 240, half is 59 and the centre is at 90 + 30 =
  // 120 and 144 + 22 = 166.
  const KDouble centerX = std::round(0.375 * width) + std::round(half / 2),
                centerY = std::round(0.6 * width) + std::round(half * 28 / 75);
  KRef<KImage> gray, crop, evenlyLit;
  // The qualities are gathered here and handed over at the end, so an error leaves the caller's as
  // they were.
  KlePortraitQuality quality;
  K_TRY(KImageCreateFromImage(kpfGrayscale8U, 0, hImage, 0, gray.Out()));
  K_TRY(KImageRotateScale(gray, centerX, centerY, 0, std::round(half), std::round(1.5 * half), 0, cropWidth,
                          cropHeight, 0, crop.Out()));
  K_TRY(KImageCreate(kpfGrayscale8U, cropWidth, cropHeight, 0, 0, evenlyLit.Out()));
  K_TRY(KleNormalizeFaceIllumination(crop, evenlyLit, {}));
  K_TRY(KleGetFaceQualityDetails(crop, evenlyLit, &quality));
  K_TRY(KleMeasureBackgroundUniformity(hImage, &quality.backgroundUniformity));
  *pQuality = quality;
  return 0;
}

KResult KleGetFaceQualityDetails(HKImage hImageGn, HKImage hImagePhn,
                                 KleFaceQualityDetails* pFaceQualityDetails) {
  K_PIXEL_FORMAT(hImageGn, kpfGrayscale8U);
  K_PIXEL_FORMAT(hImagePhn, kpfGrayscale8U);
  K_NOT_NULL(pFaceQualityDetails);
  if (hImageGn->width != cropWidth || hImageGn->height != cropHeight) return KErrorReportW(keArgument);
  using enum KleMeasure;
  KRef<KImage> reduced;
  // A fifth of the size, 30 by 45 pixels. Nearest neighbour takes pixels as they are, while an
  // average would invent levels and hide equal neighbours from the count of flat places.
  K_TRY(KImageResample(hImageGn, 0, 0, cropWidth, cropHeight, cropWidth / 5, cropHeight / 5,
                       KInterpolationMode::NearestNeighbor, reduced.Out()));
  Histogram histogram = {};
  KLEachPixel(KLWholeOf(*hImageGn), [&](KInt32 x, KInt32 y) { histogram[hImageGn->Row(KUInt32(y))[x]]++; });
  const auto usedLevels = std::ranges::count_if(histogram, [](KInt32 count) { return count > 0; });

  KleFaceQualityDetails d;
  d.grayscaleDensity = KleQualityFromMeasure(KDouble(usedLevels), GrayLevelCount);
  d.contrast = KleQualityFromMeasure(MeasureEntropy(histogram), Entropy);
  d.saturation = KleQualityFromMeasure(KleCountFlatNeighbourhoods(*reduced), FlatNeighborhoodCount);
  // Two views of sharpness, and the lower one counts: strong edges in the evenly lit copy don't
  // make up for a blurred crop.
  d.sharpness = std::min(KleQualityFromMeasure(KleMeasureGradientVariance(*hImagePhn), GradientVariance),
                         KleQualityFromMeasure(KleMeasureBlurResidual(*hImageGn), BlurResidual));
  d.noise = KleQualityFromMeasure(KleMeasureLocalVarianceSpread(*hImagePhn), LocalVarianceSpread);
  d.overall = std::min({d.grayscaleDensity, d.contrast, d.saturation, d.sharpness, d.noise});
  *pFaceQualityDetails = d;
  return 0;
}

KResult KleNormalizeFaceIllumination(HKImage hSrcImage, HKImage hDstImage,
                                     const KleIlluminationFilters& filters) {
  K_NOT_NULL(hSrcImage);
  K_NOT_NULL(hDstImage);
  if (hSrcImage->width != hDstImage->width || hSrcImage->height != hDstImage->height)
    return KErrorReportW(keArgument, u"Source and destination images must have the same width and height");
  // Gives the third filter the same form as the other two, so that all fit in one table. The
  // result is built in an image of its own and then copied.
  const auto normalize = [](HKImage hSource, HKImage hDestination, KInt32 window) {
    KRef<KImage> normalized;
    K_TRY(KImageLocalNormalize(hSource, window, 128, 32, normalized.Out()));
    return KImageCopy(normalized, hDestination, 0, 0);
  };
  const struct {
    KInt32 window;
    // The order of the table is the order of work. It matters when the filters are chained, as
    // each then gets what the one before has left.
    KResult (*filter)(HKImage hSource, HKImage hDestination, KInt32 window);
  } steps[] = {{filters.selfQuotientWindow, KImageSelfQuotient},
               {filters.localEqualizationWindow, KImageLocalEqualize},
               {filters.localNormalizationWindow, normalize}};
  constexpr KInt32 contrastPercent = 1;
  // Goes straight to the destination, from which all filters read. The source is never changed.
  K_TRY(KImageStretchContrast(hSrcImage, hDstImage, contrastPercent));
  const KInt32 width = KInt32(hDstImage->width);
  KRef<KImage> filtered;
  KListOf<KInt32> sums;
  KInt32 count = 0;
  K_TRY(KImageCreate(kpfGrayscale8U, hDstImage->width, hDstImage->height, 0, 0, filtered.Out()));
  if (filters.average) K_TRY(sums.SetCount(width * KInt32(hDstImage->height)));
  for (const auto& [window, filter] : steps) {
    // A window of 0 switches a filter off, and `count` holds how many are left.
    if (window == 0) continue;
    count++;
    // Without averaging each filter reads and writes the destination, so they build on each other.
    // With averaging the destination stays as it was after the stretch, so each filter starts from
    // the same image, and only the sums gather their results.
    K_TRY(filter(hDstImage, filters.average ? HKImage(filtered) : hDstImage, window));
    if (filters.average)
      KLEachPixel(KLWholeOf(*filtered),
                  [&](KInt32 x, KInt32 y) { sums[y * width + x] += filtered->Row(KUInt32(y))[x]; });
  }
  if (!filters.average) return 0;
  // An average of no filters would divide by zero. The destination already has the stretched image
  // by then.
  if (count == 0) return KErrorReportW(keNotImplemented);
  // Adding half the count rounds to the nearest: levels of 100, 101 and 104 sum to 305, and 306 /
  // 3 gives 102. An average of levels can't exceed 255, so it fits the byte.
  for (KInt32 y = 0; y < KInt32(hDstImage->height); y++)
    std::transform(&sums[y * width], &sums[y * width] + width, hDstImage->Row(KUInt32(y)),
                   [=](KInt32 sum) { return KUInt8((sum + count / 2) / count); });
  return 0;
}
