#include "biometrics/faces/points/KLHeadPose.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/FpHead.h"
#include "core/services/lists/KList.h"

namespace {

struct Row {  // of the rotation, scaled, and the shift along it
  KDouble x = 0, y = 0, z = 0, shift = 0;

  KDouble Length() const { return std::sqrt(x * x + y * y + z * z); }
  void Scale(KDouble scale) {
    for (KDouble* pValue : {&x, &y, &z}) *pValue = std::clamp(*pValue / scale, -1.0, 1.0);
    shift /= scale;
  }
};

// `values` has the coordinate of every point that the row answers for, `stride` apart.
Row Solve(const KSingle* pModelInverse, KInt32 count, const KDouble* values) {
  const auto sum = [&](KInt32 row) {
    KDouble result = 0;
    for (KInt32 i = 0; i < count; i++) result += pModelInverse[row * count + i] * values[2 * i];
    return result;
  };
  return {sum(0), sum(1), sum(2), sum(3)};
}

}  // namespace

KResult KlePosit(KInt32 count, const KSingle* imagePoints, const KSingle* pModel,
                 const KSingle* pModelInverse, KInt32 maxIterations, const KSingle* center,
                 KSingle focalLength, KSingle* pRotation, KSingle* pTranslation) {
  constexpr KDouble enough = 0.01;   // of all changes together, in square pixels
  KListOf<KDouble> seen, corrected;  // pairs of x and y: as they are, and as if all were equally far
  K_TRY(seen.SetCount(2 * count));
  for (KInt32 i = 0; i < seen.count; i++) seen[i] = (imagePoints[i] - center[i % 2]) / focalLength;
  K_TRY(corrected.CopyFrom(seen));
  for (KInt32 iteration = 0; iteration < maxIterations; iteration++) {
    Row right = Solve(pModelInverse, count, corrected.begin());
    Row down = Solve(pModelInverse, count, corrected.begin() + 1);
    const KDouble scale = std::sqrt(right.Length() * down.Length());
    if (!(scale > 0) || !std::isfinite(scale)) return 0;
    right.Scale(scale);
    down.Scale(scale);
    const Row away{right.y * down.z - right.z * down.y, right.z * down.x - right.x * down.z,
                   right.x * down.y - right.y * down.x, 1 / scale};
    KDouble change = 0;
    for (KInt32 i = 0; i < count; i++) {
      const KSingle* p = pModel + 4 * i;
      const KDouble farther = (away.x * p[0] + away.y * p[1] + away.z * p[2]) * scale + 1;
      for (const KInt32 k : {2 * i, 2 * i + 1}) {
        const KDouble value = seen[k] * farther;
        change += (value - corrected[k]) * (value - corrected[k]);
        corrected[k] = value;
      }
    }
    KSingle* pNext = pRotation;
    for (const Row& row : {right, down, away}) {
      for (const KDouble value : {row.x, row.y, row.z}) *pNext++ = KSingle(value);
      *pTranslation++ = KSingle(row.shift);
    }
    pTranslation -= 3;
    if (iteration > 0 && KDouble(focalLength) * focalLength * change < enough) break;
  }
  return 0;
}

KResult KleRotationToAngles(const KSingle* matrix, KSingle* pAngles) {
  K_NOT_NULL(matrix);
  K_NOT_NULL(pAngles);
  constexpr KDouble degreesPerRadian = 57.29577951308232;
  KDouble m[9];
  for (KInt32 row = 0; row < 9; row += 3) {
    const KDouble length = std::hypot(matrix[row], matrix[row + 1], matrix[row + 2]);
    for (KInt32 i = row; i < row + 3; i++) m[i] = length > 0 ? matrix[i] / length : 0;
  }
  pAngles[0] = KSingle(degreesPerRadian * std::atan2(m[7], m[8]));
  pAngles[1] = KSingle(degreesPerRadian * std::atan2(-m[6], std::hypot(m[0], m[3])));
  pAngles[2] = KSingle(degreesPerRadian * std::atan2(m[3], m[0]));
  return 0;
}

KResult KleEstimateHeadPose(std::span<const KLFeaturePoint> points, std::span<const KUInt8> indexes,
                            const KSingle* pModel, const KSingle* pModelInverse, KSingle focalLength,
                            KLHeadPose* pPose) {
  K_VALID(points.size() == KSizeType(FpHead::pointCount), points);
  K_NOT_NULL(pPose);
  constexpr KSizeType firstOfEyes = 36, eyePointCount = 12;
  constexpr KUInt8 highestKnown = 253;
  constexpr KInt32 maxIterations = 100;
  KSingle center[2] = {};
  for (const KLFeaturePoint& point : points.subspan(firstOfEyes, eyePointCount)) {
    center[0] += KSingle(point.x) / eyePointCount;
    center[1] += KSingle(point.y) / eyePointCount;
  }
  KListOf<KSingle> places;
  for (const KUInt8 index : indexes) {
    K_VALID(index < points.size(), indexes);
    const KLFeaturePoint& point = points[index];
    if (point.confidence > highestKnown) return 0;
    K_TRY(places.Add(point.x));
    K_TRY(places.Add(point.y));
  }
  KSingle rotation[9], translation[3] = {}, angles[3];
  K_TRY(KlePosit(KInt32(indexes.size()), places.begin(), pModel, pModelInverse, maxIterations, center,
                 focalLength, rotation, translation));
  if (translation[2] == 0) return 0;
  K_TRY(KleRotationToAngles(rotation, angles));
  *pPose = {angles[1],      -angles[0],     angles[2], translation[0],
            translation[1], translation[2], center[0], center[1]};
  return 0;
}
