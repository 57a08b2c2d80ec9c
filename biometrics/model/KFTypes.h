// The features of a fingerprint, as plain values of a fixed layout.
//
// Coordinates count 1/500 inch from the image's top left corner, angles 1/256 of a turn from +x towards +y.

#pragma once

#include "core/object/KObject.h"

K_ENUM(KFMinutiaType, "KFMT", Unknown = 0, End = 1, Bifurcation = 2, Other = 3);
K_ENUM_SET(KFMinutiaFormat, "KFMF", None = 0, HasQuality = 1, HasCurvature = 2, HasG = 4);

struct KFMinutia {
  KUInt16 x = 0, y = 0;
  KFMinutiaType type = KFMinutiaType::Unknown;
  KUInt8 angle = 0;
  KUInt8 quality = 0;               // 0 to 100; extraction marks minutiae with the highest bit
  KUInt8 curvature = 255, g = 255;  // 255: unknown

  bool operator==(const KFMinutia&) const = default;
};
static_assert(sizeof(KFMinutia) == 12);
K_DECLARE_TYPE(KFMinutia);

// How many neighbours a minutia has, one in each sector around it, and whether they are stored by name;
// unspecified ones are free lists.
K_ENUM(KFRidgeCountsType, "KFRCT", None = 0, FourNeighbors = 1, EightNeighbors = 2,
       FourNeighborsWithIndexes = 5, EightNeighborsWithIndexes = 6, Unspecified = 132);

struct KFMinutiaNeighbor {
  KInt32 index = -1;        // -1: none
  KUInt8 ridgeCount = 255;  // ridges between the two; 255: unknown

  bool operator==(const KFMinutiaNeighbor&) const = default;
};
static_assert(sizeof(KFMinutiaNeighbor) == 8);
K_DECLARE_TYPE(KFMinutiaNeighbor);

inline constexpr KInt32 kfNoAngle = -1;
KResult KFAngleToString(KInt32 value, HKString* phString);

struct KFCore {
  KUInt16 x = 0, y = 0;
  KInt32 angle = kfNoAngle;

  bool operator==(const KFCore&) const = default;
};
static_assert(sizeof(KFCore) == 8);
K_DECLARE_TYPE(KFCore);

struct KFDelta {
  KUInt16 x = 0, y = 0;
  KInt32 angle1 = kfNoAngle, angle2 = kfNoAngle, angle3 = kfNoAngle;

  bool operator==(const KFDelta&) const = default;
};
static_assert(sizeof(KFDelta) == 16);
K_DECLARE_TYPE(KFDelta);

struct KFDoubleCore {
  KUInt16 x = 0, y = 0;

  bool operator==(const KFDoubleCore&) const = default;
};
static_assert(sizeof(KFDoubleCore) == 4);
K_DECLARE_TYPE(KFDoubleCore);

struct KFArea {  // that a record is cropped to
  KInt32 x, y, width, height;

  bool Holds(const auto& point) const {
    return point.x >= x && point.x - x < width && point.y >= y && point.y - y < height;
  }
  void MoveToOrigin(auto& point) const {
    point.x = KUInt16(point.x - x);
    point.y = KUInt16(point.y - y);
  }
};
