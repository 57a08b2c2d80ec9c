#include "models/fingers/training/Print.h"

#include "biometrics/fingers/extraction/KFMinutiaDetection.h"
#include "biometrics/fingers/extraction/KFOrientation.h"
#include "biometrics/fingers/pixels/KFBinarization.h"
#include "biometrics/fingers/pixels/KFContrast.h"
#include "biometrics/model/KFRecord.h"
#include "biometrics/model/KFVector.h"
#include "models/fingers/training/Sensor.h"

namespace {

constexpr KUInt8 hidden = 128;  // beside the direction of ridges: nobody sees them

struct Scene {  // all that is known of a print
  std::vector<KUInt8> orientation = std::vector<KUInt8>(size, hidden);
  std::vector<KUInt8> relief = std::vector<KUInt8>(size, 128);  // clean, and not cut off at the rim
  Plane agreement = Plane(size);                                // of what is seen with it, -1 to 1
};

struct Place {  // where in the print a point of the finger is
  KDrawnPoint point;
  KInt16 type;
  double nearest = 1;  // squared
  KInt32 x = -1, y = -1;
};

std::vector<Place> PlacesOf(const KDrawnFinger& finger) {
  std::vector<Place> places;
  for (const KDrawnPoint& p : finger.cores) places.push_back({p, SingularPoint::Core});
  for (const KDrawnPoint& p : finger.deltas) places.push_back({p, SingularPoint::Delta});
  return places;
}

void Approach(std::vector<Place>& places, KDrawnPoint onFinger, KInt32 x, KInt32 y) {
  for (Place& p : places) {
    const double dx = p.point.x - onFinger.x, dy = p.point.y - onFinger.y, distance = dx * dx + dy * dy;
    if (distance < p.nearest) p = {p.point, p.type, distance, x, y};
  }
}

// Turned by the placement; what the stretching adds is below a degree or two.
KUInt8 OrientationAt(const Trace& trace, KDrawnPoint p) {
  if (p.x < 1 || p.y < 1 || p.x >= KDrawnFinger::width - 2 || p.y >= KDrawnFinger::height - 2) return hidden;
  const KInt32 onFinger =
      trace.finger.orientation[KSizeType(KInt32(p.y + 0.5) * KDrawnFinger::width + KInt32(p.x + 0.5))];
  return KUInt8(KInt32(onFinger - trace.placement.turns * 256 + 256.5) & 127);
}

// A core has one ray that the ridges follow, a delta three.
void FindDirections(const std::vector<KUInt8>& orientation, SingularPoint& p) {
  double deviation[256];
  for (KInt32 ray = 0; ray < 256; ray++) {
    double sum = 0, count = 0;
    for (KInt32 far = 8; far <= 36; far += 2) {
      const KInt32 x = KInt32(p.x + far * KDrawingCosine(ray / 256.0) + 0.5),
                   y = KInt32(p.y + far * KDrawingSine(ray / 256.0) + 0.5);
      if (x < 0 || y < 0 || x >= width || y >= height) continue;
      const KInt32 away = ((orientation[KSizeType(y * width + x)] & 127) - ray + 512) & 127;
      sum += std::min(away, 128 - away);
      count++;
    }
    deviation[ray] = count > 0 ? sum / count : 64;
  }
  const KInt32 count = p.type == SingularPoint::Core ? 1 : 3;
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 best = KInt32(std::min_element(deviation, deviation + 256) - deviation);
    p.angles[i] = KInt16(best);
    for (KInt32 k = -32; k <= 32; k++) deviation[(best + k) & 255] = 100;
  }
  std::sort(p.angles, p.angles + count);
}

Scene DrawPixels(const Trace& trace, const Sensor& sensor, std::vector<Place>& places, Print& print) {
  Scene scene;
  Plane grey(size), seen(size);
  for (KInt32 i = 0; i < size; i++) {
    const KInt32 x = i % width, y = i / width;
    const KSizeType at = KSizeType(i);
    const KDrawnPoint onFinger = trace.placement.At(x, y);
    Approach(places, onFinger, x, y);
    const double relief = trace.ReliefAt(onFinger);
    const KUInt8 orientation = OrientationAt(trace, onFinger);
    const double touch = orientation == hidden ? 0 : trace.contact.At(x, y),
                 shade = touch > 0 ? trace.ShadeAt(x, y, onFinger) : 0;
    scene.relief[at] = KUInt8(128 + 120 * relief);
    scene.orientation[at] = KUInt8(orientation | (touch > 0.5 ? 0 : hidden));
    print.ridges[at] = touch > 0 && relief < 0 ? 0 : 255;
    seen[at] = float(relief < 0 ? shade : -shade);
    grey[at] = float(sensor.GreyAt(x, y, shade));
  }
  print.pixels = sensor.Photograph(std::move(grey));
  const std::vector<bool> isCut = sensor.CutEdges(print.pixels);
  for (KSizeType i = 0; i < isCut.size(); i++) {
    if (!isCut[i]) continue;
    scene.orientation[i] |= hidden;
    seen[i] = 0;
  }
  scene.agreement = MeansAround(seen, 12);
  return scene;
}

// The flow of the ridges is a steadier direction than that of the traced ones.
void FollowFlow(const KFWorkImage& flow, KFMinutia& m) {
  const KUInt8 along = flow[m.y][m.x] & 127, against = along + 128;
  const KUInt8 nearest =
      KFCircularDistance(along, m.angle) < KFCircularDistance(against, m.angle) ? along : against;
  if (KFCircularDistance(nearest, m.angle) < 28) m.angle = nearest;
}

KResult FindMinutiae(const Scene& scene, Print& print) {
  KFWorkImage binary, orientation, coherence, density, relief, flow;
  for (KFWorkImage* p : {&binary, &orientation, &coherence, &density, &relief, &flow})
    K_TRY(KFWorkImageCreate(width, height, p));
  std::ranges::copy(print.ridges, binary.begin());
  std::ranges::copy(scene.orientation, orientation.begin());
  std::ranges::copy(scene.relief, relief.begin());
  std::ranges::transform(scene.agreement, coherence.begin(),
                         [](float agreement) { return KUInt8(Share(agreement * 2.5) * 255); });
  KFWorkImageCopy(density, binary);
  K_TRY(KFEdgeDensity(density, orientation, 16));
  K_TRY(KFBoxMean(density, 16));
  K_TRY(KFOrientationOnly(relief, 9, flow));
  KRef<KFRecord> record;
  K_TRY(KFRecordCreateEx(false, width, height, 500, 500, 0, record.Out()));
  K_TRY(KFRecordSetMinutiaFormat(
      record, KFMinutiaFormat::HasQuality | KFMinutiaFormat::HasCurvature | KFMinutiaFormat::HasG));
  KFSkeleton skeleton;
  K_TRY(KFExtractSubRecordMinutiae(binary, {orientation, coherence, density}, kfFullSkeletonRules, skeleton,
                                   record->subRecords[0]));
  for (KFMinutia& m : record->subRecords[0]->minutiae) {
    FollowFlow(flow, m);
    print.minutiae.push_back(
        {0, KInt16(m.x), KInt16(m.y), KInt16(m.type), m.angle, m.quality, m.curvature, m.g});
  }
  return 0;
}

}  // namespace

KResult PrintDraw(const KDrawnFinger& finger, KUInt64 impression, double leastScale, double mostScale,
                  Print* pPrint) {
  Chance chance(finger.seed, impression);
  const Trace trace{chance, finger, leastScale, mostScale};
  const Sensor sensor(chance, trace.contact);
  std::vector<Place> places = PlacesOf(finger);
  pPrint->ridges.resize(size);
  const Scene scene = DrawPixels(trace, sensor, places, *pPrint);
  for (const Place& p : places) {
    if (p.x < 0 || scene.agreement[KSizeType(p.y * width + p.x)] <= 0.1f) continue;
    pPrint->points.push_back({0, p.type, KInt16(p.x), KInt16(p.y), {}, 0});
    FindDirections(scene.orientation, pPrint->points.back());
  }
  return FindMinutiae(scene, *pPrint);
}
