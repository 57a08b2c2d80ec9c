#include "biometrics/irises/segmentation/KEIrisContourDetection.h"

#include <cmath>
#include <numbers>

#include "biometrics/irises/images/KImageWarp.h"
#include "biometrics/irises/segmentation/KEIrisDetector.h"

namespace {

using Points = KPointF[kEIrisPointCount];

constexpr KInt32 count = kEIrisPointCount;

KPointF CentreOf(const KRectF& box) { return {box.x + box.width / 2, box.y + box.height / 2}; }

KRectF BoxOf(const Points& points) {
  KRectF box;
  (void)KPointsBoundingRect(points, count, &box);  // there are points
  return box;
}

// An edge as seen from a place near its middle, with the last point before the first one and the first one
// behind the last.
struct SeenEdge {
  KSingle angles[count + 2], radii[count + 2];

  SeenEdge(const Points& points, KPointF centre) {
    for (KInt32 i = 0; i < count; i++) {
      KPointDistanceAngle(centre, points[i], 1, &radii[i + 1], &angles[i + 1]);
      if (i > 0 && angles[i + 1] < 0) angles[i + 1] += 360;
    }
    angles[0] = angles[count] - 360;
    radii[0] = radii[count];
    angles[count + 1] = angles[1] + 360;
    radii[count + 1] = radii[1];
  }
  KSingle RadiusAt(KSingle angle) const {
    KInt32 nearest = 0;
    for (KInt32 i = 1; i < count + 2; i++)
      if (std::abs(angles[i] - angle) < std::abs(angles[nearest] - angle)) nearest = i;
    const KInt32 beside = std::clamp(angle > angles[nearest] ? nearest + 1 : nearest - 1, 0, count + 1);
    const KSingle gap = angles[beside] - angles[nearest];
    const KSingle part = gap != 0 ? std::clamp<KSingle>((angle - angles[nearest]) / gap, 0, 1) : 0;
    return radii[nearest] + part * (radii[beside] - radii[nearest]);
  }
};

// Puts the points where spokes from the centre meet the edges, and the spokes closer together where the edge
// is far away.
void Recentre(KPointF centre, Points& inner, Points& outer) {
  constexpr KInt32 quarter = count / 4;
  const SeenEdge pupil(inner, centre), iris(outer, centre);
  KSingle angles[count + 1];
  for (KInt32 i = 0; i <= count; i += quarter) angles[i] = iris.angles[i + 1];
  for (KInt32 step = quarter / 2; step > 0; step /= 2)
    for (KInt32 i = step; i < count; i += 2 * step) {
      const KSingle before = angles[i - step], after = angles[i + step];
      const KSingle ratio = iris.RadiusAt(after) / iris.RadiusAt(before);
      angles[i] = before + (after - before) * std::atan(ratio) * 2 / std::numbers::pi_v<KSingle>;
    }
  for (KInt32 i = 0; i < count; i++) {
    const auto pointAt = [&](KSingle radius) {
      const KPointF p = KPolarToCartesian(radius, angles[i], 1, 1);
      return KPointF{centre.x + p.x, centre.y + p.y};
    };
    const KInt32 place = (count - i) % count;  // those of an eye go round the other way
    inner[place] = pointAt(pupil.RadiusAt(angles[i]));
    outer[place] = pointAt(iris.RadiusAt(angles[i]));
  }
}

}  // namespace

KResult KEIrisDetectContour(HKImage hImage, const KRectF& box, KSingle scale, KPointF* pCentre,
                            KEIrisEye* pEye, bool* pIsFound) {
  K_NOT_NULL(pCentre);
  K_NOT_NULL(pEye);
  K_NOT_NULL(pIsFound);
  const KSingle reach = std::hypot(box.width, box.height) * scale / 2;
  KRef<KImage> input;
  KRef<KBlob> output;
  K_TRY(KImagePolarUnwrap(hImage, *pCentre, reach, kEIrisPatchSize, kEIrisPatchSize, input.Out()));
  K_TRY(KEIrisRunDetector(u"irises/segment/contour", 0x100, kEIrisNoSegmentModel, input, KLightMode::Plain,
                          2 * count, output.Out()));
  const std::span radii = KBlobValues(output).first(2 * count);
  *pIsFound = std::ranges::all_of(radii, [](KSingle r) { return r > 0 && std::isfinite(r); });
  if (!*pIsFound) return 0;
  Points inner, outer;
  for (KInt32 i = 0; i < 2 * count; i++) {
    const KPointF p = KPolarToCartesian(radii[KSizeType(i)], KSingle(i % count), reach / kEIrisPatchSize,
                                        KSingle(360) / count);
    KPointF* const edge = i < count ? inner : outer;
    edge[i % count] = {pCentre->x + p.x, pCentre->y + p.y};
  }
  *pIsFound = KEIrisBoxIsSound(BoxOf(inner), hImage) && KEIrisBoxIsSound(BoxOf(outer), hImage);
  if (!*pIsFound) return 0;
  *pCentre = CentreOf(BoxOf(inner));
  Recentre(*pCentre, inner, outer);
  *pIsFound = std::ranges::all_of(inner, KPointIsFinite) && std::ranges::all_of(outer, KPointIsFinite);
  std::ranges::copy(inner, pEye->inner);
  std::ranges::copy(outer, pEye->outer);
  return 0;
}

KResult KEIrisRefineContour(const KEIrisDetectorParams& params, HKImage hImage, const KRectF& box,
                            KEIrisEye* pEye, bool* pIsFound) {
  constexpr KSingle tolerance = 0.015f;
  const KInt32 maximumRuns = std::max(params.contourMaximalIterationCount, 1),
               minimumRuns = std::min(params.contourMinimalIterationCount, maximumRuns);
  KRectF seen = box;
  KPointF centre = CentreOf(box);
  bool hasConverged = false;
  for (KInt32 run = 0; run < maximumRuns && !(hasConverged && run >= minimumRuns); run++) {
    const KPointF before = centre;
    K_TRY(KEIrisDetectContour(hImage, seen, run == 0 ? 1.1f : 1.0f, &centre, pEye, pIsFound));
    if (!*pIsFound) return 0;
    const KRectF pupil = BoxOf(pEye->inner), iris = BoxOf(pEye->outer);
    const KSingle shift = std::hypot(centre.x - before.x, centre.y - before.y),
                  growth = (std::abs(iris.width - seen.width) + std::abs(iris.height - seen.height)) / 2;
    hasConverged = shift < tolerance * std::hypot(pupil.width, pupil.height) &&
                   growth < tolerance * std::hypot(iris.width, iris.height);
    seen = {iris.x, iris.y, (seen.width + iris.width) / 2, (seen.height + iris.height) / 2};
  }
  return 0;
}

KSingle KEIrisAngleOfScores(std::span<const KSingle> scores) {
  const KInt32 bins = KInt32(scores.size()), best = KInt32(std::ranges::max_element(scores) - scores.begin());
  const auto scoreOf = [&](KInt32 bin) { return scores[KSizeType((bin + bins) % bins)]; };
  const KSingle before = scoreOf(best - 1), after = scoreOf(best + 1);
  const KSingle shift = (after - before) / (before + scoreOf(best) + after);  // no sum of scores: none
  return KSingle(360) / KSingle(bins) * (KSingle(best) + (std::abs(shift) <= 1 ? shift : 0));
}

KResult KEIrisDetectAngle(HKImage hImage, const KRectF& box, KSingle* pAngle) {
  K_NOT_NULL(pAngle);
  KRef<KImage> input;
  KRef<KBlob> output;
  K_TRY(KImagePolarUnwrap(hImage, CentreOf(box), (box.width + box.height) * 1.5f * 0.25f, kEIrisPatchSize,
                          kEIrisPatchSize, input.Out()));
  K_TRY(KEIrisRunDetector(u"irises/segment/angle", 0x100, u"Iris angle detection model file is missing",
                          input, KLightMode::Plain, 1, output.Out()));
  *pAngle = KEIrisAngleOfScores(KBlobValues(output));
  return 0;
}
