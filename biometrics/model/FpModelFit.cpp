#include "biometrics/model/FpModelFit.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/FpHead.h"
#include "core/base/KVectorised.h"
#include "core/object/KError.h"

namespace {

struct Offset {
  KSingle x, y;
};
// Of the starts, spread over a square.
constexpr Offset offsets[] = {
    {0.0f, 0.0f},         {0.6475f, 0.4883f},   {0.5473f, -0.619f},   {-0.9818f, -0.9065f},
    {-0.7699f, 0.6627f},  {-0.0362f, 0.8234f},  {-0.2285f, -0.7271f}, {-0.7398f, -0.2857f},
    {0.83f, -0.078f},     {-0.4385f, 0.2107f},  {0.8993f, 0.9761f},   {0.9351f, -0.4734f},
    {0.1299f, -0.42f},    {-0.883f, 0.2036f},   {0.2727f, -0.9186f},  {0.2583f, 0.3816f},
    {0.428f, 0.9127f},    {0.8926f, -0.9128f},  {0.4443f, -0.144f},   {-0.6465f, -0.6062f},
    {-0.3678f, 0.9616f},  {0.9777f, 0.5648f},   {-0.3945f, -0.2293f}, {-0.9557f, 0.9475f},
    {-0.0863f, 0.3967f},  {-0.4723f, -0.9424f}, {-0.4343f, 0.5591f},  {-0.0092f, -0.9776f},
    {-0.9423f, -0.608f},  {0.6721f, 0.1725f},   {-0.9826f, -0.1222f}, {0.9371f, 0.325f},
    {0.239f, 0.6925f},    {-0.2645f, 0.0105f},  {-0.1119f, -0.3216f}, {0.5711f, -0.9342f},
    {0.1746f, -0.6704f},  {0.4798f, 0.6491f},   {-0.6718f, 0.9774f},  {-0.6536f, 0.0538f},
    {-0.3973f, -0.5328f}, {-0.7434f, -0.8994f}, {0.7474f, 0.743f},    {0.6741f, -0.396f},
    {-0.8398f, 0.4426f},  {-0.6105f, 0.3745f},  {-0.2367f, -0.9911f}, {-0.6015f, -0.1365f},
    {0.3772f, 0.1495f},   {0.966f, -0.256f},    {0.1719f, 0.9751f},
};
static_assert(std::size(offsets) == FpMaxStartCount);

constexpr KInt32 bestParameterCount = 8;

struct Box {
  KSingle x, y, width, height;
  KSingle cosine = 1, sine = 0;
  // Shapes stand upright in a turned box, or are turned themselves, and the box stands upright.
  bool isTurned = false;

  void Turn(KSingle roll) {
    cosine = std::cos(roll);
    sine = std::sin(roll);
  }
  Offset Turned(KSingle dx, KSingle dy) const { return {dx * cosine - dy * sine, dx * sine + dy * cosine}; }
  Offset InImage(KSingle u, KSingle v) const { return {u * width + x, v * height + y}; }
  Offset InImageTurned(KSingle u, KSingle v) const {
    const Offset turned = Turned(u - 0.5f, v - 0.5f);
    return InImage(turned.x + 0.5f, turned.y + 0.5f);
  }
};

// What the trees of a stage add to a shape.
K_VECTORISED void AddVectors(const KSingle* arVectors, const KInt32* arIndexes, KInt32 count, KInt32 length,
                             KSingle* __restrict arSum) {
  for (KInt32 i = 0; i < count; i++) {
    const KSingle* pVector = arVectors + KSizeType(arIndexes[i]) * KSizeType(length);
    for (KInt32 k = 0; k < length; k++) arSum[k] += pVector[k];
  }
}
K_VECTORISED void AddWeighted(const KSingle* arVectors, const KSingle* arWeights, KInt32 count, KInt32 length,
                              KSingle* __restrict arSum) {
  for (KInt32 i = 0; i < count; i++, arVectors += length)
    for (KInt32 k = 0; k < length; k++) arSum[k] += arWeights[i] * arVectors[k];
}

class Fit {
 public:
  Fit(const FpModel& model, const KImage& i, const Box& b) : m(model), image(i), box(b) {}

  KListOf<KSingle> shapes;           // of all starts, first where they begin, then where they end
  KListOf<KSingle> median, spreads;  // of the points, in pixels: x of all, then y of all

  KResult Begin(KInt32 count) {  // at the mean shape
    startCount = count;
    for (KInt32 start = 0; start < count; start++) K_TRY(shapes.AddRange(m.meanShape.Span()));
    return 0;
  }

  void SpreadStarts() {
    for (KInt32 start = 0; start < startCount; start++) {
      const KSingle dx = m.jitterX ? offsets[start].x * m.jitterScale : 0;
      const KSingle dy = m.jitterY ? offsets[start].y * m.jitterScale : 0;
      const bool isFree = m.shapeType == FpShapeType::Points;
      const KInt32 step = isFree ? 1 : FpShapeTypeGetParameterCount(m.shapeType),
                   toY = isFree ? m.halfLength : 1;
      KSingle* pShape = Shape(start);
      for (KInt32 i = 0; i < (isFree ? m.halfLength : m.primitiveCount); i++) {
        pShape[i * step] += dx;
        pShape[i * step + toY] += dy;
      }
    }
  }

  KResult Run() {
    K_TRY(samples.SetCount(m.featuresPerStage));
    K_TRY(reachedLeaves.SetCount(m.treesPerStage));
    K_TRY(points.SetCount(2 * m.pointCount));
    K_TRY(ends.SetCount(startCount * 2 * m.pointCount));
    for (KInt32 stage = 0; stage < m.stageCount; stage++)  // whose trees are then at hand for all starts
      for (KInt32 start = 0; start < startCount; start++) {
        K_TRY(TakeSamples(stage, Shape(start)));
        WalkTrees(stage);
        K_TRY(Move(Shape(start)));
      }
    for (KInt32 start = 0; start < startCount; start++) K_TRY(KeepEnd(start));
    return Combine();
  }

  KSingle* Shape(KInt32 start) const { return shapes.begin() + start * m.shapeLength; }

  KSingle Confidence(KInt32 point, KSingle scale) const {
    constexpr KSingle widest = 0.1f;
    const KSingle spread = spreads[point] * scale;
    return (widest - (spread < widest ? spread : widest)) * 100 / widest;
  }

  KInt32 FindBestStart() const {
    const KSingle size = std::max(box.width, box.height);
    KSingle least = size * size;
    KInt32 best = 0;
    if (m.shapeType == FpShapeType::Points) return best;
    for (KInt32 start = 0; start < startCount; start++) {
      KSingle sum = 0;
      for (KInt32 i = m.pointCount; i < 2 * m.pointCount; i++) {
        const KSingle d = ends[start * 2 * m.pointCount + i] - median[i];
        sum += d * d;
      }
      if (sum < least) {
        least = sum;
        best = start;
      }
    }
    return best;
  }

 private:
  KResult TakeSamples(KInt32 stage, const KSingle* pShape) {
    K_TRY(m.GetPoints(pShape, points.begin()));
    const FpFeature* pFeature = m.features.begin() + stage * m.featuresPerStage;
    for (KInt16& sample : samples) {
      const KSingle x = points[pFeature->point], y = points[m.pointCount + pFeature->point];
      if (box.isTurned) {
        const Offset place = box.InImageTurned(x + pFeature->dx, y + pFeature->dy);
        sample = image.Row(Clamped(place.y, image.height))[Clamped(place.x, image.width)];
      } else {
        const Offset turned = box.Turned(pFeature->dx, pFeature->dy);
        const Offset place = box.InImage(x + turned.x, y + turned.y);
        const bool isInside = IsBelow(place.x, image.width) && IsBelow(place.y, image.height);
        sample = isInside ? image.Row(KUInt32(KInt32(place.y)))[KInt32(place.x)] : 0;
      }
      pFeature++;
    }
    return 0;
  }
  static KUInt32 Clamped(KSingle value, KUInt32 count) {
    return value > 0 ? value < KDouble(count) ? KUInt32(value) : count - 1 : 0;
  }
  static bool IsBelow(KSingle value, KUInt32 count) { return value > -1 && value < KDouble(count); }

  void WalkTrees(KInt32 stage) {
    const KInt32 nodeCount = m.leafCount - 1;
    const KInt32 firstTree = stage * m.treesPerStage;
    for (KInt32 tree = 0; tree < m.treesPerStage; tree++) {
      const FpNode* pNodes = m.nodes.begin() + KSSizeType(firstTree + tree) * nodeCount;
      KInt32 n = 0;
      while (n < nodeCount) {
        const FpNode& node = pNodes[n];
        n = 2 * n + (samples[node.featureA] - samples[node.featureB] <= node.threshold ? 2 : 1);
      }
      reachedLeaves[tree] = (firstTree + tree) * m.leafCount + n - nodeCount;
    }
  }

  KResult Move(KSingle* pShape) {
    K_TRY(sum.Clear());
    K_TRY(sum.SetCount(m.coefficientCount));
    AddVectors(m.leaves.begin(), reachedLeaves.begin(), m.treesPerStage, m.coefficientCount, sum.begin());
    if (m.basis.count > 0) {
      K_TRY(step.CopyFrom(m.basisMean));
      AddWeighted(m.basis.begin(), sum.begin(), m.coefficientCount, m.shapeLength, step.begin());
    } else {
      std::swap(sum, step);
    }
    if (!box.isTurned && box.sine != 0)
      for (KInt32 i = 0; i < m.halfLength; i++) {
        const Offset turned = box.Turned(step[i], step[m.halfLength + i]);
        step[i] = turned.x;
        step[m.halfLength + i] = turned.y;
      }
    for (KInt32 k = 0; k < m.shapeLength; k++) pShape[k] += step[k];
    return 0;
  }

  KResult KeepEnd(KInt32 start) {
    K_TRY(m.GetPoints(Shape(start), points.begin()));
    KSingle* pEnd = ends.begin() + start * 2 * m.pointCount;
    const auto usable = [](KSingle value) { return std::isfinite(value) ? value : 0; };
    for (KInt32 i = 0; i < m.pointCount; i++) {
      const KSingle u = points[i], v = points[m.pointCount + i];
      const Offset place = box.isTurned ? box.InImageTurned(u, v) : box.InImage(u, v);
      pEnd[i] = usable(place.x);
      pEnd[m.pointCount + i] = usable(place.y);
    }
    return 0;
  }

  KResult Combine() {
    const KInt32 length = 2 * m.pointCount;
    KListOf<KSingle> values;
    K_TRY(values.SetCount(startCount));
    K_TRY(median.SetCount(length));
    for (KInt32 i = 0; i < length; i++) {
      for (KInt32 start = 0; start < startCount; start++) values[start] = ends[start * length + i];
      KSingle* pMiddle = values.begin() + (startCount - 1) / 2;
      std::nth_element(values.begin(), pMiddle, values.end());
      median[i] = *pMiddle;
    }
    K_TRY(spreads.SetCount(m.pointCount));
    for (KInt32 i = 0; i < m.pointCount; i++) {
      KDouble total = 0, squares = 0;
      for (KInt32 start = 0; start < startCount; start++) {
        const KSingle* pEnd = ends.begin() + start * length;
        const KDouble dx = KDouble(pEnd[i]) - median[i];
        const KDouble dy = KDouble(pEnd[m.pointCount + i]) - median[m.pointCount + i];
        squares += dx * dx + dy * dy;
        total += std::sqrt(dx * dx + dy * dy);
      }
      const KDouble mean = total / startCount;
      spreads[i] = KSingle(std::sqrt(std::max(0.0, squares / startCount - mean * mean)));
    }
    return 0;
  }

  const FpModel& m;
  const KImage& image;
  const Box box;
  KInt32 startCount = 0;
  KListOf<KInt16> samples;
  KListOf<KInt32> reachedLeaves;
  KListOf<KSingle> points, sum, step;
  KListOf<KSingle> ends;  // the points of all starts, as in `median`
};

KResult CheckFeaturePoints(HKFpModel hFpModel, HKImage hImage, KInt32 startCount, KInt32 featurePointCount,
                           const KLFeaturePoint* arFeaturePoints) {
  K_NOT_NULL(hFpModel);
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(arFeaturePoints);
  K_VALID(featurePointCount == hFpModel->halfLength, featurePointCount);
  K_VALID(hFpModel->shapeType == FpShapeType::Points, hFpModel);
  K_IN_RANGE(startCount, 1, FpMaxStartCount);
  return 0;
}

void GetFeaturePoints(const Fit& fit, KSingle scale, std::span<KLFeaturePoint> points) {
  const KInt32 count = KInt32(points.size());
  for (KInt32 i = 0; i < count; i++) {
    KLFeaturePoint& point = points[KSizeType(i)];
    point.x = KLFeaturePointCoordinate(fit.median[i]);
    point.y = KLFeaturePointCoordinate(fit.median[count + i]);
    point.confidence = KUInt8(fit.Confidence(i, scale) + 0.5f);
  }
}

KResult RunInBox(Fit& fit, KInt32 startCount) {
  K_TRY(fit.Begin(startCount));
  fit.SpreadStarts();
  return fit.Run();
}

// Writes the parameters of the best start where they are wanted.
KResult FitPoints(HKFpModel hFpModel, HKImage hImage, const Box& box, KInt32 startCount, KInt32 pointCount,
                  KSingle* arPoints, KSingle* arConfidences, KSingle* arBestParameters) {
  K_IN_RANGE(startCount, 1, FpMaxStartCount);
  Fit fit(*hFpModel, *hImage, box);
  K_TRY(RunInBox(fit, startCount));
  const KInt32 count = hFpModel->pointCount;
  for (KInt32 i = 0; i < std::min(pointCount, count); i++) {
    arPoints[2 * i] = fit.median[i];
    arPoints[2 * i + 1] = fit.median[count + i];
    arConfidences[i] = fit.Confidence(i, 1 / box.width);
  }
  if (arBestParameters) std::copy_n(fit.Shape(fit.FindBestStart()), bestParameterCount, arBestParameters);
  return 0;
}

}  // namespace

KResult FpModelFit(HKFpModel hFpModel, HKImage hImage, KSingle x, KSingle y, KSingle width, KSingle height,
                   KSingle roll, KInt32 startCount, KInt32 featurePointCount,
                   KLFeaturePoint* arFeaturePoints) {
  K_TRY(CheckFeaturePoints(hFpModel, hImage, startCount, featurePointCount, arFeaturePoints));
  Box box{x, y, width, height};
  box.isTurned = true;
  box.Turn(roll);
  Fit fit(*hFpModel, *hImage, box);
  K_TRY(RunInBox(fit, startCount));
  GetFeaturePoints(fit, 0.5f / (width + height), {arFeaturePoints, KSizeType(featurePointCount)});
  return 0;
}

KResult FpModelFitFromPose(HKFpModel hFpModel, HKImage hImage, KInt32 startCount, KSingle pitch, KSingle yaw,
                           KSingle roll, KSingle tx, KSingle ty, KSingle tz, KSingle cx, KSingle cy,
                           KInt32 featurePointCount, KLFeaturePoint* arFeaturePoints) {
  K_TRY(CheckFeaturePoints(hFpModel, hImage, startCount, featurePointCount, arFeaturePoints));
  constexpr KInt32 count = FpHead::pointCount;
  K_VALID(hFpModel->pointCount == count, hFpModel);
  constexpr KSingle radiansPerDegree = 0.017453292f, jitter = 0.08726647f;
  const auto project = [&](KInt32 start, KSingle turn, KSingle* arPoints) {
    return FpModelProjectPoints(FpGetHead(start % FpHead::count).Coordinates(), arPoints, count, cx, cy, tx,
                                ty, tz, -pitch * radiansPerDegree + turn, yaw * radiansPerDegree + turn,
                                roll * radiansPerDegree + turn, FpPoseFocalLength);
  };
  KSingle face[2 * count];
  K_TRY(project(0, 0, face));
  const auto [minX, maxX] = std::minmax_element(face, face + count);
  const auto [minY, maxY] = std::minmax_element(face + count, face + 2 * count);
  Box box{*minX, *minY, *maxX - *minX, *maxY - *minY};
  box.Turn(roll * radiansPerDegree);

  Fit fit(*hFpModel, *hImage, box);
  K_TRY(fit.Begin(startCount));
  for (KInt32 start = 0; start < startCount; start++) {
    KSingle* pShape = fit.Shape(start);
    K_TRY(project(start, offsets[start].y * jitter, pShape));
    for (KInt32 i = 0; i < count; i++) {
      pShape[i] = (pShape[i] - box.x) / box.width;
      pShape[count + i] = (pShape[count + i] - box.y) / box.height;
    }
  }
  fit.SpreadStarts();
  K_TRY(fit.Run());
  GetFeaturePoints(fit, 2 / (box.width + box.height), {arFeaturePoints, KSizeType(featurePointCount)});
  return 0;
}

KResult FpModelFitPoints(HKFpModel hFpModel, HKImage hImage, KSingle x, KSingle y, KSingle width,
                         KSingle height, KInt32 startCount, KInt32 pointCount, KSingle* arPoints,
                         KSingle* arConfidences) {
  K_NOT_NULL(hFpModel);
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(arPoints);
  K_NOT_NULL(arConfidences);
  return FitPoints(hFpModel, hImage, {x, y, width, height}, startCount, pointCount, arPoints, arConfidences,
                   nullptr);
}

KResult FpModelFitShape(HKFpModel hFpModel, HKImage hImage, KSingle x, KSingle y, KSingle width,
                        KSingle height, KInt32 startCount, KInt32 pointCount, KSingle* arPoints,
                        KSingle* arConfidences, KSingle* arBestParameters) {
  K_NOT_NULL(hFpModel);
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(arPoints);
  K_NOT_NULL(arConfidences);
  K_NOT_NULL(arBestParameters);
  K_VALID(hFpModel->halfLength == bestParameterCount / 2, hFpModel);
  return FitPoints(hFpModel, hImage, {x, y, width, height}, startCount, pointCount, arPoints, arConfidences,
                   arBestParameters);
}
