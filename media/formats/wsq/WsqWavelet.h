// The wavelet transform of WSQ files: each split filters the rows and the columns of an area into a low and a
// high half of their frequencies, and back.

#pragma once

#include "core/base/KResult.h"
#include "media/formats/wsq/WsqSubbands.h"

struct WsqFilter {  // symmetric
  static constexpr KInt32 maxLength = 255;

  KInt32 length = 0;
  std::array<KDouble, (maxLength + 1) / 2> taps = {};  // from the centre on

  KInt32 TapCount() const { return (length + 1) / 2; }
};

struct WsqFilters {
  WsqFilter low, high;

  static const WsqFilters& Usual();
};

// Of a plane, row by row. Both filters are odd, or both even; analysis takes odd ones only.
void WsqAnalyze(const WsqSubbands& subbands, const WsqFilters& filters, KDouble* pPlane);
void WsqSynthesize(const WsqSubbands& subbands, const WsqFilters& filters, KDouble* pPlane);
