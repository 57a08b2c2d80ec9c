#include "biometrics/irises/images/KClosedCurve.h"

#include <cmath>
#include <numbers>

#include "core/object/KError.h"

namespace {

struct Weights {  // of the two points beside a new one, the next two, and the two behind them
  KSingle nearest, next, last;

  explicit Weights(KSizeType count) {  // regular polygons come to lie on their circle
    const KDouble sine = std::sin(std::numbers::pi / (2 * KDouble(count)));
    const KDouble c = 2 * sine * sine, d = std::pow(3 - 2 * c, 2), q = std::pow((4 * c - 10) * c + 5, 2);
    const KDouble e = d / (2 * (q - 1) * (q - d)), g = -q / (2 * (d - 1) * (q - d));
    nearest = KSingle(0.5 - e - g);
    next = KSingle(g);
    last = KSingle(e);
  }
};

}  // namespace

KResult KClosedCurveSubdivide(std::span<const KPointF> points, std::vector<KPointF>* pOutput) {
  constexpr KSizeType leastCount = 5;  // for fewer there are no such weights
  K_NOT_NULL(pOutput);
  const KSizeType count = points.size();
  K_VALID(count >= leastCount, count);
  const Weights weights(count);
  const auto at = [&](KSizeType i) { return points[i % count]; };
  std::vector<KPointF> result;
  result.reserve(2 * count);
  for (KSizeType i = 0; i < count; i++) {
    const auto between = [&](KSingle KPointF::*c) {
      return weights.nearest * (at(i).*c + at(i + 1).*c) +
             weights.next * (at(i + count - 1).*c + at(i + 2).*c) +
             weights.last * (at(i + count - 2).*c + at(i + 3).*c);
    };
    result.push_back(points[i]);
    result.push_back({between(&KPointF::x), between(&KPointF::y)});
  }
  *pOutput = std::move(result);
  return 0;
}

KResult KClosedCurveResample(std::span<const KPointF> points, KInt32 targetCount,
                             std::vector<KPointF>* pOutput) {
  K_NOT_NULL(pOutput);
  pOutput->assign(points.begin(), points.end());
  while (KInt64(pOutput->size()) < targetCount) K_TRY(KClosedCurveSubdivide(*pOutput, pOutput));
  return KInt64(pOutput->size()) == targetCount ? KResult(0) : KErrorReportW(keFailed);
}
