// Between which values the channels of samples run. Objects carry the ends of their ranges as two arrays with
// an element of the channel's type for each channel.

#pragma once

#include "core/object/KArray.h"
#include "media/image/KSampleFormat.h"

struct KChannelRange {
  double low = 0, high = 0;  // what stands for 0 and for 1; low may be the greater one

  bool operator==(const KChannelRange&) const = default;
};

// All that the integers of a format can tell; floating-point channels end at 1.
KChannelRange KChannelRangeOf(KSampleFormat format, double lowestFloat);

KResult KChannelRangesToArray(KSampleFormat format, const KChannelRange* arRanges, bool isMax,
                              HKArray* phValue);
KResult KChannelRangesFromArrays(HKArray hMinValue, HKArray hMaxValue, KChannelRange* arRanges);
