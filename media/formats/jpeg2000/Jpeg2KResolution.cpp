#include "media/formats/jpeg2000/Jpeg2KResolution.h"

#include <cmath>
#include <utility>

static KSingle PixelsPerInch(KUInt16 numerator, KUInt16 denominator, KInt8 exponent) {
  constexpr KSingle metersPerInch = 0.0254f;
  return KSingle(std::pow(10.0, exponent) * numerator * metersPerInch / denominator);
}

void Jpeg2KResolution::Get(KSingle* pHorz, KSingle* pVert) const {
  *pHorz = *pVert = 0;
  if (!IsKnown()) return;
  const KSingle horz = PixelsPerInch(horzNumerator, horzDenominator, horzExponent),
                vert = PixelsPerInch(vertNumerator, vertDenominator, vertExponent);
  if (!std::isfinite(horz) || !std::isfinite(vert)) return;
  *pHorz = horz;
  *pVert = vert;
}

// The first fraction that is near enough, or the last one that has room, as continued fractions give them.
static void Approximate(KSingle perInch, KUInt16* pNumerator, KUInt16* pDenominator, KInt8* pExponent) {
  KDouble value = perInch / 2.54;  // per centimetre
  *pExponent = 2;
  for (; value > 1; value /= 10) ++*pExponent;
  for (; value < 0.1; value *= 10) --*pExponent;

  constexpr KDouble tolerance = 1e-7, maxPart = 65534;
  KDouble numerator = 1, denominator = 0, previousNumerator = 0, previousDenominator = 1, rest = value;
  for (;;) {
    const KDouble whole = std::floor(rest);
    const KDouble nextNumerator = whole * numerator + previousNumerator,
                  nextDenominator = whole * denominator + previousDenominator;
    if (nextNumerator > maxPart || nextDenominator > maxPart) break;
    previousNumerator = std::exchange(numerator, nextNumerator);
    previousDenominator = std::exchange(denominator, nextDenominator);
    if (std::abs(numerator / denominator - value) <= tolerance) break;
    rest = 1 / (rest - whole);
  }
  *pNumerator = KUInt16(numerator);
  *pDenominator = KUInt16(denominator);
}

void Jpeg2KResolution::Set(KSingle horz, KSingle vert) {
  *this = {};
  if (!(horz > 0 && std::isfinite(horz) && vert > 0 && std::isfinite(vert))) return;
  Approximate(horz, &horzNumerator, &horzDenominator, &horzExponent);
  Approximate(vert, &vertNumerator, &vertDenominator, &vertExponent);
}
