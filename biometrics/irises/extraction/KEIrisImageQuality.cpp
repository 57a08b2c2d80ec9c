#include "biometrics/irises/extraction/KEIrisImageQuality.h"

#include <cmath>

#include "biometrics/irises/extraction/KEIrisRegions.h"
#include "biometrics/irises/segmentation/KEIrisQuality.h"
#include "biometrics/irises/segmentation/KEdgeRadii.h"
#include "media/image/KImageCopy.h"

namespace {

using Attributes = KEAttributes;

constexpr KUInt8 highestRadius = 253;  // the next values say why there is none
constexpr KUInt8 highestEntropy = 20;

struct Setter {
  KResult (*set)(HKEAttributes hAttributes, KUInt8 value);
  KUInt8 value;
};
KResult SetAll(HKEAttributes hAttributes, std::span<const Setter> setters) {
  for (const Setter& setter : setters) K_TRY(setter.set(hAttributes, setter.value));
  return 0;
}

KUInt8 ToPercent(KSingle part) { return KQualityByte(part * 100, 0, 100); }

// What each measure of a good eye is, in hundredths of its unit. An eye that has them all is worth 100 %. How
// much light and dark differ depends on the camera: weak contrasts count less.
struct GoodMeasure {
  Attributes::Measure measure;
  KSingle value;
  KDouble weight = 2.1;
};
constexpr KDouble ofCamera = 0.33;
constexpr GoodMeasure goodEye[] = {
    {Attributes::UsableIrisArea, 0.8f},
    {Attributes::IrisScleraContrast, 0.15f, ofCamera},
    {Attributes::IrisPupilContrast, 0.7f},
    {Attributes::PupilBoundaryCircularity, 0.9f},
    {Attributes::GrayScaleUtilisation, 0.06f, ofCamera},
    {Attributes::IrisRadius, 1.1f},
    {Attributes::PupilToIrisRatio, 0.4f},
    {Attributes::IrisPupilConcentricity, 0.95f},
    {Attributes::MarginAdequacy, 1},
    {Attributes::Sharpness, 0.35f, ofCamera},
};

KUInt8 OverallQuality(const Attributes& attributes) {
  constexpr KDouble offset = 3.50217;
  KDouble sum = offset;
  for (const GoodMeasure& good : goodEye) {
    const KUInt8 measured = attributes.measures[good.measure];
    if (measured >= kbqUnknown) return 0;
    const KDouble value = measured / 100.0, half = good.value / 2;
    sum += good.weight * std::log(value * value / (value * value + half * half));
  }
  return KUInt8(std::min(std::exp(sum) * 100 + 0.5, 100.0));
}

}  // namespace

KUInt8 KQualityByte(KSingle value, KUInt8 low, KUInt8 high) {
  return std::isnan(value) ? kbqFailed : KUInt8(std::clamp<KSingle>(std::round(value), low, high));
}

KUInt8 KQualityByteOrUnset(KSingle value, KUInt8 low, KUInt8 high) {
  return value == KEIrisQualityAttributes::notMeasured ? kbqUnknown : KQualityByte(value, low, high);
}

KSingle KEIrisMarginAdequacy(KSize imageSize, const KRectF& irisBox) {
  const KSingle radius = irisBox.width / 2;
  const KSingle beside = std::min(KSingle(imageSize.width) - irisBox.x - irisBox.width, irisBox.x),
                above = std::min(KSingle(imageSize.height) - irisBox.y - irisBox.height, irisBox.y);
  return std::clamp(std::min(above / radius / 0.2f, beside / radius / 0.6f), KSingle(0), KSingle(1));
}

KResult KEIrisSharpness(HKImage hImage, const KRectF& irisBox, KSingle* pSharpness) {
  // Finds spots and lines of about 3 pixels. Rows and columns go on as in a mirror.
  constexpr KInt32 reach = 4, step = 4;
  constexpr KInt32 weights[reach + 1][reach + 1] = {
      {0, 1, 1, 2, 2}, {1, 2, 4, 5, 5}, {1, 4, 5, 3, 0}, {2, 5, 3, -12, -24}, {2, 5, 0, -24, -40}};
  constexpr KDouble middle = 1800000;
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(pSharpness);
  const auto within = [](KSingle value, KUInt32 length) {
    return std::clamp(KToPixel(value), 0, KInt32(length));
  };
  const KInt32 left = within(irisBox.x, hImage->width), top = within(irisBox.y, hImage->height),
               right = within(irisBox.x + irisBox.width, hImage->width),
               bottom = within(irisBox.y + irisBox.height, hImage->height);
  const auto responseAt = [&](KInt32 column, KInt32 row) {
    KInt32 sum = 0;
    for (KInt32 y = -reach; y <= reach; y++)
      for (KInt32 x = -reach; x <= reach; x++)
        sum += weights[reach - std::abs(y)][reach - std::abs(x)] * hImage->Row(KUInt32(row + y))[column + x];
    return sum;
  };
  KDouble sum = 0;
  for (KInt32 y = top + reach; y < bottom - reach; y += step)
    for (KInt32 x = left + reach; x < right - reach; x += step) {
      const KDouble response = responseAt(x, y);
      sum += response * response;
    }
  const KInt32 count = std::max((right - left - 5) / step, 0) * std::max((bottom - top - 5) / step, 0);
  const KDouble density = count > 0 ? sum / count : 0;
  *pSharpness = KSingle(100 * density * density / (density * density + middle * middle));
  return 0;
}

KResult KEIrisQualityFromPoints(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                                HKEAttributes hAttributes) {
  constexpr KUInt8 specular = 192;
  K_NOT_NULL(hImage);
  K_NOT_NULL(hMask);
  K_NOT_NULL(hAttributes);
  const KCircleF pupil = KEIrisInnerCircle(eye), iris = KEIrisOuterCircle(eye);
  const KRectF box = KEIrisOuterBox(eye);
  KRef<KImage> mask;
  KEIrisHistograms histograms;
  KSingle usable, sharpness;
  K_TRY(KImageCrop(hMask, 0, 0, hMask->width, hMask->height, mask.Out()));
  K_TRY(KEIrisMarkSpecular(box, hImage, specular, mask));
  K_TRY(KEIrisRegionHistograms(hImage, mask, eye, &histograms, &usable));
  K_TRY(KEIrisSharpness(hImage, box, &sharpness));
  KGreyHistogram greys = histograms.innerIris;
  for (KSizeType i = 0; i < greys.size(); i++) greys[i] += histograms.outerIris[i];
  const KSingle circularity = 100 - KEdgeRadii(eye.inner).WaveEnergy(1) / kEIrisPointCount,
                offset = std::hypot(pupil.x - iris.x, pupil.y - iris.y);
  const Setter measures[] = {
      {KEAttributesSetUsableIrisArea, ToPercent(usable)},
      {KEAttributesSetIrisScleraContrast, ToPercent(KEIrisScleraContrast(histograms))},
      {KEAttributesSetIrisPupilContrast, ToPercent(KEIrisPupilContrast(histograms))},
      {KEAttributesSetPupilBoundaryCircularity, KQualityByte(circularity, 0, 100)},
      {KEAttributesSetGrayScaleUtilisation, KQualityByte(KHistogramEntropy(greys), 0, highestEntropy)},
      {KEAttributesSetIrisRadius, KQualityByte(iris.radius, 0, highestRadius)},
      {KEAttributesSetPupilToIrisRatio, ToPercent(pupil.radius / iris.radius)},
      {KEAttributesSetIrisPupilConcentricity, ToPercent(1 - offset / iris.radius)},
      {KEAttributesSetMarginAdequacy,
       ToPercent(KEIrisMarginAdequacy({KInt32(hImage->width), KInt32(hImage->height)}, box))},
      {KEAttributesSetSharpness, KQualityByte(sharpness, 0, 100)}};
  K_TRY(SetAll(hAttributes, measures));
  return KBiometricAttributesSetQuality(hAttributes, OverallQuality(*hAttributes));
}

KResult KEIrisQualityToAttributes(HKImage hImage, HKImage hMask, const KEIrisEye& eye,
                                  const KEIrisQualityAttributes& quality, HKEAttributes hAttributes) {
  K_NOT_NULL(hImage);
  K_ARGUMENT_AS(hMask, u"hMaskFromSegmentation", keArgumentNull, "is NULL");
  K_NOT_NULL(hAttributes);
  KEIrisHistograms histograms;
  K_TRY(KEIrisMaskHistograms(hImage, hMask, eye, &histograms));
  KGreyHistogram greys{};
  for (KUInt32 y = 0; y < hImage->height; y++)
    for (KUInt32 x = 0; x < hImage->width; x++) greys[hImage->Row(y)[x]]++;
  const auto measured = [&](KInt32 index, KUInt8 highest = 100) {
    return KQualityByteOrUnset(quality.values[index], 0, highest);
  };
  const KRectF box = KEIrisOuterBox(eye);
  const Setter measures[] = {
      {KEAttributesSetIrisScleraContrast, ToPercent(KEIrisScleraContrast(histograms))},
      {KEAttributesSetIrisPupilContrast, ToPercent(KEIrisPupilContrast(histograms))},
      {KEAttributesSetGrayScaleUtilisation, KQualityByte(KHistogramEntropy(greys), 0, highestEntropy)},
      {KEAttributesSetMarginAdequacy,
       ToPercent(KEIrisMarginAdequacy({KInt32(hImage->width), KInt32(hImage->height)}, box))},
      {KEAttributesSetUsableIrisArea, measured(keqValidScore)},
      {KEAttributesSetSharpness, measured(keqTextureScore)},
      {KEAttributesSetIrisRadius, measured(keqOuterRadiusScore, highestRadius)},
      {KEAttributesSetPupilToIrisRatio, measured(keqRatioScore)},
      {KEAttributesSetIrisPupilConcentricity, measured(keqConcentricityScore)},
      {KEAttributesSetPupilBoundaryCircularity, measured(keqInnerCircularityScore)}};
  K_TRY(SetAll(hAttributes, measures));
  return KBiometricAttributesSetQuality(hAttributes, quality.overall);
}
