// The resolutions of JP2 files: pixels per metre, as numerator / denominator x 10^exponent.

#pragma once

#include "core/base/KTypes.h"

struct Jpeg2KResolution {
  KUInt16 vertNumerator = 0, vertDenominator = 0, horzNumerator = 0, horzDenominator = 0;
  KInt8 vertExponent = 0, horzExponent = 0;

  bool IsKnown() const { return vertDenominator != 0 && horzDenominator != 0; }

  // In pixels per inch; 0: not known.
  void Get(KSingle* pHorz, KSingle* pVert) const;
  void Set(KSingle horz, KSingle vert);
};
