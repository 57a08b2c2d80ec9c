/*
 * Judges the face in a token image for an identity document, one confidence for each defect. A
 * mask of the skin is built from the feature points first, and the measures of skin count pixels
 * under it, while those of eyes and glasses go by the points themselves. Most measures reduce
 * pixels to a mean or a share, stretch it to 0 to 100 and pass it through ToConfidence. An average
 * over no pixels is no number, and ToConfidence is where that becomes kbqFailed.
 */
#include "biometrics/faces/documents/KleIcaoMeasures.h"

#include <array>
#include <cmath>

#include "biometrics/faces/documents/KleEyes.h"
#include "biometrics/faces/documents/KlePortraitQuality.h"
#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KleColors.h"
#include "biometrics/model/FpHead.h"

namespace {

constexpr KInt32 levelCount = 256;

KUInt8 ToConfidence(KDouble value) {  // what is no number has failed
  return value != value ? kbqFailed : KUInt8(std::clamp(value, 0., 100.));
}

// `total` is the sum of all counts and must change along with them, as the means and shares divide
// by it.
struct Histogram {
  std::array<KInt32, levelCount> counts = {};
  KInt32 total = 0;

  void Add(KUInt8 level) {
    counts[level]++;
    total++;
  }
  // For an empty histogram this is zero by zero in floating point, so no number rather than a
  // crash.
  KDouble Mean() const {
    KDouble sum = 0;
    for (KInt32 level = 0; level < levelCount; level++) sum += KDouble(level) * counts[KSizeType(level)];
    return sum / total;
  }
  // Down to which level one has to go to have that share of all pixels, and the mean of these.
  std::pair<KInt32, KDouble> Brightest(KDouble share) const {
    KDouble sum = 0, count = 0;
    KInt32 level = levelCount;
    // Whole levels are taken, so the share may be exceeded. Of 100 pixels with 4 at 255, 3 at 250
    // and 10 at 240, a share of 0.1 goes down to 240 and takes 17 pixels with a mean of 245.3. An
    // empty histogram stays at level 256 and has no mean.
    while (level > 0 && count < share * total) {
      level--;
      sum += KDouble(level) * counts[KSizeType(level)];
      count += counts[KSizeType(level)];
    }
    return {level, sum / count};
  }
};

Histogram KleRegionHistogram(const KImage& gray, const KRect& region) {
  Histogram histogram;
  // The regions come from feature points and may lie partly outside the image, so they are clipped
  // before rows are read.
  KLEachPixel(KLClipToImage(region, gray),
              [&](KInt32 x, KInt32 y) { histogram.Add(gray.Row(KUInt32(y))[x]); });
  return histogram;
}

// ---- The skin ----

using Points = std::span<const KLFeaturePoint>;

// Needs at least one point. The size is the difference of the outermost points, so points at 10
// and 30 give a width of 20, and points in one column give none.
KRect KleFeaturePointsBox(Points points) {
  const auto [left, right] = std::ranges::minmax(points, {}, &KLFeaturePoint::x);
  const auto [top, bottom] = std::ranges::minmax(points, {}, &KLFeaturePoint::y);
  return {left.x, top.y, right.x - left.x, bottom.y - top.y};
}

// Cheeks, chin, brows and forehead, without eyes, nose and mouth.
KResult KleBuildFaceSkinMask(const KLAttributes& token, HKImage* phMask, KRect* pRect) {
  const Points points = token.featurePoints.Span();
  if (points.size() != FpHead::pointCount)
    return KErrorReportW(keArgument, u"ICAO checks need the feature points of the face");
  KRef<KImage> mask;
  K_TRY(KImageCreate(kpfGrayscale8U, token.grayImage->width, token.grayImage->height, 0, 0, mask.Out()));
  // Fills the upright rectangle around four points, not the shape between them.
  const auto fillFour = [&](const KInt32(&indexes)[4], KUInt8 value) {
    KLFeaturePoint corners[4];
    std::ranges::transform(indexes, corners, [&](KInt32 i) { return points[KSizeType(i)]; });
    KLFillRect(*mask, KleFeaturePointsBox(corners), value);
  };
  // Most of these rows are bands between a pair of jaw points on one side and the matching pair on
  // the other. They run across the whole face, so eyes, nose and mouth are covered at first.
  constexpr KInt32 skin[][4] = {{17, 26, 0, 16}, {0, 1, 16, 15}, {1, 2, 15, 14}, {2, 3, 14, 13},
                                {3, 4, 13, 12},  {4, 5, 12, 11}, {5, 6, 11, 10}, {6, 7, 10, 9}},
                   mouth[][4] = {{50, 52, 56, 58}, {48, 49, 61, 59}, {54, 53, 55, 65}};
  constexpr struct {
    KSizeType first, count;
  } brows{17, 10}, chin{7, 3}, features[] = {{36, 6}, {42, 6}, {30, 6}};  // the eyes and the nose
  KLFillRect(*mask, KleFeaturePointsBox(points.subspan(brows.first, brows.count)), 255);
  for (const auto& corners : skin) fillFour(corners, 255);
  KLFillRect(*mask, KleFeaturePointsBox(points.subspan(chin.first, chin.count)), 255);
  // Clearing must follow the filling above, as the last fill of a pixel wins.
  for (const auto& [first, count] : features)
    KLFillRect(*mask, KleFeaturePointsBox(points.subspan(first, count)), 0);
  for (const auto& corners : mouth) fillFour(corners, 0);

  // The box ends at the highest feature point, so the forehead lies above it. The callers that
  // walk over this rectangle thus leave the forehead out, and only those that walk over the whole
  // mask see it.
  const KRect face = KLClipToImage(KleFeaturePointsBox(points), *mask);
  const KInt32 foreheadHeight = face.height / 4;
  // For a face 200 wide and 240 high this is a strip 140 wide and 60 high, which starts 30 pixels
  // in from the left.
  KLFillRect(*mask,
             {face.x + face.width * 15 / 100, face.y - foreheadHeight, face.width - face.width * 3 / 10,
              foreheadHeight},
             255);
  *phMask = mask.Detach();
  *pRect = face;
  return 0;
}

KUInt8 KleMeasureFaceDarkness(const KLAttributes& token, const KRect& face, const KImage& mask) {
  KDouble sum = 0, count = 0;
  KLEachPixel(face, [&](KInt32 x, KInt32 y) {
    if (!mask.Row(KUInt32(y))[x]) return;
    const auto [hue, saturation, value] = KleColors{*token.originalImage}.HsvAt(x, y);
    // The mask is only made of rectangles, so hair or background may be in it. The colour limits
    // sort those out before the brightness is averaged.
    const bool isSkin =
        hue > 0 && hue < 20 && saturation > 30 && saturation < 170 && value > 60 && value < 255;
    if (!isSkin) return;
    sum += token.grayImage->Row(KUInt32(y))[x];
    count++;
  });
  // A mean grey level of 30 gives 0 and one of 150 gives 100 before the remapping: for 102 it is
  // (1.7 * 0.4 - 0.2) * 1.25 = 0.6. Without a skin pixel the quotient is no number, which
  // std::clamp passes on.
  return ToConfidence(
      KleRemapConfidence(100 * std::clamp((1.7 * sum / count / 255 - 0.2) * 1.25, 0., 1.), 40));
}

KUInt8 KleMeasureUnnaturalSkinTone(const KLAttributes& token, const KRect& face, const KImage& mask) {
  KDouble sum = 0, count = 0;
  KLEachPixel(face, [&](KInt32 x, KInt32 y) {
    if (!mask.Row(KUInt32(y))[x]) return;
    sum += KleColors{*token.originalImage}.HsvAt(x, y).value;
    count++;
  });
  // Falls as the masked pixels get brighter, whatever their hue: a mean value of 153 gives 40
  // before the remapping.
  return ToConfidence(KleRemapConfidence(100 * (1 - sum / count / 255), 25));
}

// Looks at the whole image and not just at the skin. Each end is judged by the channel that comes
// least near to it, so one flat channel is enough to lower the result.
KUInt8 KleMeasureWashedOut(const KImage& image) {
  KInt32 darkest = 0, brightest = 0;  // how far the levels are from the ends, in the worst channel
  for (KInt32 channel = 0; channel < 3; channel++) {
    KInt32 low = 255, high = 0;
    KLEachPixel(KLWholeOf(image), [&](KInt32 x, KInt32 y) {
      const KInt32 level = KleColors{image}.At(x, y, channel);
      low = std::min(low, level);
      high = std::max(high, level);
    });
    darkest = std::max(darkest, low);
    brightest = std::max(brightest, 255 - high);
  }
  // Gaps are measured against half the range, and a gap at the bright end weighs less. With gaps
  // of 32 and 64, g is 0.25, h is 0.5 and narrow 0.3125, which makes `wide` about 30. An image
  // that uses the full range gets 99.
  const KDouble g = darkest / 128., h = brightest / 128., narrow = g > h ? g : 0.25 * h + 0.75 * g;
  const KDouble wide = 100 * std::clamp(((1 - narrow - 0.5) * 2 - 0.1) * 1.1, 0., 1.);
  return ToConfidence(KleRemapConfidence(wide, 20));
}

KUInt8 KleMeasureSkinReflection(const KImage& gray, const KImage& mask) {
  Histogram skin;
  KLEachPixel(KLWholeOf(gray), [&](KInt32 x, KInt32 y) {
    if (mask.Row(KUInt32(y))[x]) skin.Add(gray.Row(KUInt32(y))[x]);
  });
  const KDouble mean = skin.Mean() / 255;
  // The brightest tenth of the skin, forehead included, stands for the reflection.
  KDouble bright = skin.Brightest(0.1).second / 255;
  // In a dark face highlights are dim too, so the mean is added to make them count. With a mean of
  // 0.3 and a bright of 0.5 the result drops from 83 to 33.
  if (mean < 0.35 && bright < 0.55) bright += mean;
  // Anything up to a brightness of 0.4 gives the full 100, and 0.7 gives 50.
  return ToConfidence(100 * (1 - bright) * 1.666667);
}

// Whether the image was enlarged: many pixels are then like their neighbours.
KUInt8 KleMeasurePixelation(const KImage& gray, const KRect& face) {
  if (face.width == 0 || face.height == 0) return kbqFailed;
  // Pixels are compared in pairs, 0 with 1, 2 with 3 and so on. An odd last column is left out, so
  // both pixels of a pair are inside the face.
  const KInt32 pairCount = face.width / 2;
  const auto isUnequal = [&](KInt32 pair) {
    const auto isUnequalIn = [&](KInt32 quarter) {
      // Three rows are looked at, at a quarter, half and three quarters of the height. The face is
      // already clipped to the image, so these rows exist.
      const KUInt8* p = gray.Row(KUInt32(face.y + face.height * quarter / 4)) + face.x + 2 * pair;
      return p[0] != p[1];
    };
    return isUnequalIn(1) || isUnequalIn(2) || isUnequalIn(3);
  };
  KInt32 count = 0, lonelyCount = 0;
  for (KInt32 pair = 0; pair < pairCount; pair++) {
    if (!isUnequal(pair)) continue;
    count++;
    // A pair is lonely if it differs inside while both its neighbours don't. The first and last
    // pair lack a neighbour and never count as lonely.
    lonelyCount += pair > 0 && pair + 1 < pairCount && !isUnequal(pair - 1) && !isUnequal(pair + 1);
  }
  // Of 80 unequal pairs with 20 lonely ones 75 percent are left. Without any unequal pair there is
  // nothing to divide by, and the answer is the undecided 50.
  return count == 0 ? KUInt8(50) : ToConfidence(KleRemapConfidence(100. * (count - lonelyCount) / count, 95));
}

// ---- Glasses ----

KDouble KleCountBrightFraction(const KImage& gray, const KRect& region, KDouble level) {
  const Histogram histogram = KleRegionHistogram(gray, region);
  KDouble count = 0;
  for (KInt32 i = 0; i < levelCount; i++)
    if (i > level) count += histogram.counts[KSizeType(i)];
  return count / histogram.total;
}

// The level above which a pixel counts as a reflection. A mean of 100 gives 130 for dark glasses
// and 220 for none. For clear glasses it is where the brightest twentieth begins, unless the
// region is bright all over: 100 / 120 is above 0.811 and gives 255, which no pixel exceeds. Dark
// glasses must be asked for first, as they may be glasses too.
KDouble ReflectionLevel(KLProperties properties, const Histogram& histogram) {
  constexpr KDouble greatest = 255;
  const KDouble mean = histogram.Mean(), bright = histogram.Brightest(0.05).first;
  if (KHas(properties, KLProperties::DarkGlasses)) return std::min(1.3 * mean, greatest);
  if (!KHas(properties, KLProperties::Glasses)) return std::min(2.2 * mean, greatest);
  return mean / bright >= 0.811 ? greatest : bright;
}

KUInt8 KleMeasureGlassesReflection(const KLAttributes& token) {
  const Points points = token.featurePoints.Span();
  if (points.size() != FpHead::pointCount) return kbqFailed;
  KDouble reflections = 0;
  for (const KSizeType eye : {36, 42}) {
    const KRect box = KleFeaturePointsBox(points.subspan(eye, 6));
    const KDouble width = 2.5 * box.width, height = 1.5 * box.width;
    // An eye 40 wide gives a region 70 by 69, which reaches further above the eye than below. A
    // trim of 0.1 takes a tenth off each side and leaves 56 by 55.
    const auto region = [&](KDouble trim) {  // narrower, and higher at its top
      const KDouble left = box.x + box.width / 2. - width * 0.35,
                    top = box.y + box.height / 2. - height * 0.65;
      return KRect{KInt32(std::lround(left + trim * width * 0.7)),
                   KInt32(std::lround(top + trim * height * 1.15)),
                   KInt32(std::lround(width * 0.7 * (1 - 2 * trim))),
                   KInt32(std::lround(height * 1.15 * (1 - 2 * trim)))};
    };
    // The level comes from the full region and the count from the trimmed one, so that the rim of
    // the region shapes the level but isn't counted itself.
    const KDouble level = ReflectionLevel(token.properties, KleRegionHistogram(*token.grayImage, region(0)));
    // Eight percent of bright pixels make a full reflection for one eye. With 2 and 6 percent the
    // sum is 0.25 + 0.75, `clear` is 50 and the result 41.
    reflections += KleCountBrightFraction(*token.grayImage, region(0.1), level) / 0.08;
  }
  const KDouble clear = 100 * (1 - reflections / 2);
  // The two lines meet at 60, which becomes 50.
  return ToConfidence(clear < 60 ? 0.8333333 * clear : (clear - 60) * 1.25 + 50);
}

}  // namespace

KResult KleMeasureFace(HKLAttributes hTokenAttributes, HKLAttributes hSourceAttributes) {
  K_NOT_NULL(hTokenAttributes);
  KLAttributes& token = *hTokenAttributes;
  K_ARGUMENT_AS(hSourceAttributes, u"hAttributes", keArgumentNull, "is NULL");
  const HKImage hImage = token.originalImage, hPhoto = hSourceAttributes->originalImage;
  K_NOT_NULL(hImage);
  K_NOT_NULL(hPhoto);
  KRef<KImage> mask;
  KRect face;
  // Comes first, since the mask and the box are used below and a token without the full set of
  // points has to be refused before any confidence is written.
  K_TRY(KleBuildFaceSkinMask(token, mask.Out(), &face));
  // The photo is asked as well: a token made from a grey photo has no colours to judge, whatever
  // its own format.
  if (KleColors::AreIn(*hImage, *hPhoto)) {
    token.unnaturalSkinToneConfidence = KleMeasureUnnaturalSkinTone(token, face, *mask);
    token.faceDarknessConfidence = KleMeasureFaceDarkness(token, face, *mask);
    token.washedOutConfidence = KleMeasureWashedOut(*hImage);
  }
  // An error here leaves the colour measures above already written and those below untouched.
  K_TRY(KleMeasureEyes(hTokenAttributes, hSourceAttributes));
  token.pixelationConfidence = KleMeasurePixelation(*token.grayImage, face);
  token.skinReflectionConfidence = KleMeasureSkinReflection(*token.grayImage, *mask);
  token.glassesReflectionConfidence = KleMeasureGlassesReflection(token);
  return 0;
}
