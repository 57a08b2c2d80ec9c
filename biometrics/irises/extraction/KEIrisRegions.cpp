#include "biometrics/irises/extraction/KEIrisRegions.h"

#include <cmath>
#include <cstdlib>
#include <numeric>

#include "core/object/KError.h"

namespace {

constexpr KUInt8 brightest = 220;  // of what reflects no light

KResult CheckMask(HKImage hImage, HKImage hMask) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  K_VALID_AS(hImage->width == hMask->width && hImage->height == hMask->height, u"mask");
  return 0;
}

struct Pixel {
  KInt32 x, y;
};

KSingle SquaredDistance(Pixel p, const KCircleF& circle) {
  const KSingle dx = KSingle(p.x) - circle.x, dy = KSingle(p.y) - circle.y;
  return dx * dx + dy * dy;
}

KSingle Squared(KSingle value) { return value * value; }

template <class Use>
void ForEachPixelRound(HKImage hImage, const KCircleF& circle, KSingle radius, Use use) {
  const auto first = [=](KSingle middle) { return std::max(KToPixel(middle - radius), 0); };
  const auto end = [=](KSingle middle, KUInt32 length) {
    return std::min(KToPixel(middle + radius + 1), KInt32(length));
  };
  for (KInt32 y = first(circle.y); y < end(circle.y, hImage->height); y++)
    for (KInt32 x = first(circle.x); x < end(circle.x, hImage->width); x++) use(Pixel{x, y});
}

KResult Count(HKImage hImage, HKImage hMask, const KEIrisEye& eye, KUInt8 brightestOfEye,
              KEIrisHistograms* pHistograms, KSingle* pUsable) {
  K_TRY(CheckMask(hImage, hMask));
  K_NOT_NULL(pHistograms);
  const KCircleF pupil = KEIrisInnerCircle(eye), iris = KEIrisOuterCircle(eye),
                 between{(pupil.x + iris.x) / 2, (pupil.y + iris.y) / 2, (pupil.radius + iris.radius) / 2};
  const auto regionAt = [&](Pixel p) -> KGreyHistogram* {
    if (SquaredDistance(p, between) < Squared(between.radius)) {
      const KSingle distance = SquaredDistance(p, pupil);
      return distance < Squared(0.8f * pupil.radius)   ? &pHistograms->pupil
             : distance > Squared(1.1f * pupil.radius) ? &pHistograms->innerIris
                                                       : nullptr;
    }
    const KSingle distance = SquaredDistance(p, iris);
    const bool isWhite = distance > Squared(1.1f * iris.radius) && distance < Squared(1.2f * iris.radius);
    return distance < Squared(0.9f * iris.radius) ? &pHistograms->outerIris
           : isWhite                              ? &pHistograms->sclera
                                                  : nullptr;
  };
  *pHistograms = {};
  KInt32 usableCount = 0, irisCount = 0;
  ForEachPixelRound(hImage, iris, 1.2f * iris.radius, [&](Pixel p) {
    const bool isSeen = hMask->Row(KUInt32(p.y))[p.x] == 0;
    if (SquaredDistance(p, pupil) > Squared(pupil.radius) &&
        SquaredDistance(p, iris) < Squared(iris.radius)) {
      irisCount++;
      usableCount += isSeen;
    }
    KGreyHistogram* const pRegion = isSeen ? regionAt(p) : nullptr;
    const KUInt8 grey = hImage->Row(KUInt32(p.y))[p.x];
    if (pRegion && (grey <= brightestOfEye || pRegion == &pHistograms->sclera)) (*pRegion)[grey]++;
  });
  if (pUsable) *pUsable = KSingle(usableCount) / KSingle(std::max(irisCount, 1));
  return 0;
}

}  // namespace

KResult KEIrisRegionHistograms(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                               KEIrisHistograms* pHistograms, KSingle* pUsable) {
  return Count(hImage, hMask, eye, 0xFF, pHistograms, pUsable);
}

KResult KEIrisMaskHistograms(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                             KEIrisHistograms* pHistograms) {
  return Count(hImage, hMask, eye, brightest, pHistograms, nullptr);
}

KResult KEIrisMarkSpecular(const KRectF& box, HKImage hImage, KUInt8 value, HKImage hMask) {
  K_TRY(CheckMask(hImage, hMask));
  KCircleF circle = KCircleFromRect(box);
  circle.radius *= 0.75f;
  ForEachPixelRound(hImage, circle, circle.radius, [&](Pixel p) {
    if (hImage->Row(KUInt32(p.y))[p.x] > brightest && SquaredDistance(p, circle) <= Squared(circle.radius))
      hMask->Row(KUInt32(p.y))[p.x] = value;
  });
  return 0;
}

KInt32 KHistogramMedian(const KGreyHistogram& histogram) {
  const KUInt64 total = std::accumulate(histogram.begin(), histogram.end(), KUInt64(0));
  KUInt64 count = 0;
  KInt32 level = 0;
  while (2 * (count += histogram[KSizeType(level)]) < total) level++;
  return level;
}

KSingle KHistogramEntropy(const KGreyHistogram& histogram) {
  const KDouble total = std::accumulate(histogram.begin(), histogram.end(), KDouble(0));
  KDouble entropy = 0;
  for (const KUInt32 count : histogram)
    if (count > 0) entropy -= count / total * std::log2(count / total);
  return KSingle(entropy);
}

KSingle KEIrisScleraContrast(const KEIrisHistograms& histograms) {
  const KInt32 sclera = KHistogramMedian(histograms.sclera), iris = KHistogramMedian(histograms.outerIris);
  return KSingle(std::abs(sclera - iris)) / KSingle(std::max(sclera + iris, 1));
}

KSingle KEIrisPupilContrast(const KEIrisHistograms& histograms) {
  const KInt32 iris = KHistogramMedian(histograms.innerIris), pupil = KHistogramMedian(histograms.pupil);
  const KSingle difference = KSingle(std::abs(iris - pupil)) / KSingle(pupil + 20);
  return difference / (difference + 0.75f);
}
