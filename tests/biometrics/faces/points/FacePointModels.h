// Models that put feature points on drawn heads, made by hand: a network that has them by heart, and a shape
// model that leaves them where the head was last seen.

#pragma once

#include "core/object/KRect.h"
#include "examples/heads/KDrawnHead.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"
#include "tests/biometrics/model/ShapeModels.h"

inline constexpr KInt32 heatMapSize = 64;

inline KRect SquareOf(const KDrawnHead& head) {  // about as detection gives it
  const double side = head.points[16].x - head.points[0].x;
  return {KInt32(head.points[0].x), KInt32(head.points[8].y - side), KInt32(side), KInt32(side)};
}

// Finds the points of this head where it is given this rectangle.
inline NetWriter HeatMaps(const KDrawnHead& head, const KRect& rect, KSingle heat = 0.9f) {
  const double cell = 1.1 * rect.width / heatMapSize, left = rect.x - 0.05 * rect.width,
               top = rect.y - 0.05 * rect.height;
  std::vector<KSingle> maps(KSizeType(FpHead::pointCount + 1) * heatMapSize * heatMapSize);
  for (KInt32 i = 0; i < FpHead::pointCount; i++) {
    const KInt32 column = KInt32((head.points[i].x - left) / cell),
                 row = KInt32((head.points[i].y - top) / cell);
    maps.at(KSizeType((i * heatMapSize + row) * heatMapSize + column)) = heat;
  }
  return NetThatSays({1, 3, 128, 128}, {1, FpHead::pointCount + 1, heatMapSize, heatMapSize}, maps);
}

// The four rows that give a point back from its x, y, z and 1.
inline std::vector<double> PseudoInverse(const std::vector<KSingle>& points) {  // of four columns
  const KSizeType count = points.size() / 4;
  double m[4][8] = {};  // the square of the matrix, and beside it what becomes the inverse
  for (KSizeType row = 0; row < 4; row++) {
    m[row][row + 4] = 1;
    for (KSizeType column = 0; column < 4; column++)
      for (KSizeType i = 0; i < count; i++)
        m[row][column] += double(points[4 * i + row]) * points[4 * i + column];
  }
  for (KSizeType pivot = 0; pivot < 4; pivot++) {
    const double scale = m[pivot][pivot];
    for (double& value : m[pivot]) value /= scale;
    for (KSizeType row = 0; row < 4; row++)
      if (const double factor = m[row][pivot]; row != pivot)
        for (KSizeType column = 0; column < 8; column++) m[row][column] -= factor * m[pivot][column];
  }
  std::vector<double> inverse;
  for (KSizeType row = 0; row < 4; row++)
    for (KSizeType i = 0; i < count; i++) {
      double sum = 0;
      for (KSizeType k = 0; k < 4; k++) sum += m[row][k + 4] * points[4 * i + k];
      inverse.push_back(sum);
    }
  return inverse;
}

// The groups of eyes, nose, mouth and pose, and the places of the points on a mean head.
inline std::string FacePointGroups() {
  std::string bytes;
  const auto add = [&](const auto& value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const auto addGroup = [&](KInt32 first, KInt32 last) {
    bytes += {1, char(last - first + 1)};
    for (KInt32 i = first; i <= last; i++) bytes += char(i);
  };
  addGroup(36, 41);
  addGroup(42, 47);
  addGroup(30, 30);
  addGroup(48, 67);
  addGroup(17, 67);
  const FpHead& head = FpGetHead(0);
  std::vector<KSingle> model;
  for (KInt32 i = 17; i < FpHead::pointCount; i++)
    model.insert(model.end(), {head.points[i].x, head.points[i].y, head.points[i].z, 1});
  for (const KSingle value : model) add(value);
  for (const double value : PseudoInverse(model)) add(KSingle(value));
  for (const FpPoint3& point : head.points) add(point);
  return bytes;
}

// It moves the points by a part of the face's box, which the trees give.
inline std::string FacePointModel(KSingle moveX = 0) {
  std::vector<KSingle> move(2 * FpHead::pointCount);
  std::fill_n(move.begin(), FpHead::pointCount, moveX);
  return ShapeModelWriter{.meanShape = std::vector<KSingle>(move.size(), 0.5f), .stages = {{{{}, {move}}}}}
      .Write(FacePointGroups());
}
