#include "biometrics/model/FpShape.h"

#include <cmath>
#include <iterator>

static constexpr KSingle radiansPerDegree = 3.1415927f / 180;

KInt32 FpShapeTypeGetParameterCount(FpShapeType shapeType) {
  switch (shapeType) {
    case FpShapeType::Ellipses:
      return 5;
    case FpShapeType::Circles:
      return 3;
    case FpShapeType::Curves:
      return 4;
    case FpShapeType::Head:
      return 6;
    default:
      return 0;
  }
}

KResult FpModelGetShapePoints(FpShapeType shapeType, const KSingle* arParameters, KInt32 primitiveCount,
                              KInt32 pointsPerPrimitive, KSingle* arShape) {
  K_NOT_NULL(arShape);
  if (shapeType != FpShapeType::Ellipses && shapeType != FpShapeType::Circles &&
      shapeType != FpShapeType::Curves)
    return 0;
  K_NOT_NULL(arParameters);
  KSingle *x = arShape, *y = arShape + KSSizeType(primitiveCount) * pointsPerPrimitive;
  const KInt32 parameterCount = FpShapeTypeGetParameterCount(shapeType);
  for (const KSingle* p = arParameters; p < arParameters + KSSizeType(primitiveCount) * parameterCount;
       p += parameterCount)
    for (KInt32 k = 0; k < pointsPerPrimitive; k++, x++, y++) {
      const KSingle t = (360 - k * 360.f / pointsPerPrimitive) * radiansPerDegree;
      if (shapeType == FpShapeType::Curves) {
        *x = k == 0 ? 0 : KSingle(k) / (pointsPerPrimitive - 1);
        *y = p[0] + *x * (p[1] + *x * (p[2] + *x * p[3]));
      } else if (shapeType == FpShapeType::Circles) {
        *x = p[2] * std::cos(t) + p[0];
        *y = p[2] * std::sin(t) + p[1];
      } else {
        const KSingle angle = p[4] * radiansPerDegree, cosine = std::cos(angle), sine = std::sin(angle);
        const KSingle along = p[2] * std::cos(t - angle), across = p[3] * std::sin(t - angle);
        *x = along * cosine - across * sine + p[0];
        *y = along * sine + across * cosine + p[1];
      }
    }
  return 0;
}

KResult FpModelGetRotationMatrix(KSingle* arRot, KSingle rx, KSingle ry, KSingle rz) {
  K_NOT_NULL(arRot);
  const KSingle cx = std::cos(rx), sx = std::sin(rx), cy = std::cos(ry), sy = std::sin(ry);
  const KSingle cz = std::cos(rz), sz = std::sin(rz);
  const KSingle rotation[] = {cz * cy,
                              cz * sy * sx - sz * cx,
                              cz * sy * cx + sz * sx,  //
                              sz * cy,
                              sz * sy * sx + cz * cx,
                              sz * sy * cx - cz * sx,  //
                              -sy,
                              cy * sx,
                              cy * cx};
  std::copy(std::begin(rotation), std::end(rotation), arRot);
  return 0;
}

KResult FpModelProjectPoints(const KSingle* arWorldPoints, KSingle* arProjectedPoints, KInt32 count,
                             KSingle cx, KSingle cy, KSingle tx, KSingle ty, KSingle tz, KSingle rx,
                             KSingle ry, KSingle rz, KSingle focal) {
  K_NOT_NULL(arWorldPoints);
  K_NOT_NULL(arProjectedPoints);
  KSingle r[9];
  K_TRY(FpModelGetRotationMatrix(r, rx, ry, rz));
  for (KInt32 i = 0; i < count; i++) {
    const KSingle* p = arWorldPoints + 3 * KSSizeType(i);
    const KSingle scale = focal / (r[6] * p[0] + r[7] * p[1] + r[8] * p[2] + tz);
    arProjectedPoints[i] = (r[0] * p[0] + r[1] * p[1] + r[2] * p[2] + tx) * scale + cx;
    arProjectedPoints[count + i] = (r[3] * p[0] + r[4] * p[1] + r[5] * p[2] + ty) * scale + cy;
  }
  return 0;
}

KResult FpModelProjectFace(const KSingle* arParameters, const KSingle* arWorldPoints, KSingle x, KSingle y,
                           KSingle width, KSingle height, KInt32 count, KSingle* arPoints) {
  K_NOT_NULL(arParameters);
  const KSingle* p = arParameters;
  return FpModelProjectPoints(arWorldPoints, arPoints, count, x + width / 2, y + height / 2, p[0], p[1], p[2],
                              p[3], p[4], p[5], 20 * width);
}
