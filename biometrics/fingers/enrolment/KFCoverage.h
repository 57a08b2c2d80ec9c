// The area that a set of points covers.

#pragma once

#include "biometrics/fingers/enrolment/KFConsensusNodes.h"

class KFCoverage {
 public:
  KResult Take(std::span<const KFGeneralizationNode> nodes);
  bool Covers(KInt32 x, KInt32 y) const;  // or nearly

 private:
  struct Point {
    KInt64 x, y;

    auto operator<=>(const Point&) const = default;
  };
  static KInt64 Turn(const Point& a, const Point& b, const Point& c);  // positive, negative or 0: straight on
  static bool IsNear(const Point& p, const Point& a, const Point& b);

  KListOf<Point> hull;  // closed: the first point is the last one, too
};
