// The values between which the channels of a pixel format run, as images carry them: arrays with an element
// of the channel's type for each channel.

#pragma once

#include "core/object/KArray.h"
#include "media/image/KPixelFormat.h"

// A range in another order of channels: with blue first, or with the extra channel first. Without a source,
// the format's own range.
KResult KPixelFormatConvertMinValue(HKArray* phDstMinValue, KBoolean dstReverse, KBoolean dstAlphaFirst,
                                    HKArray hSrcMinValue, KBoolean srcReverse, KBoolean srcAlphaFirst,
                                    KPixelFormat pixelFormat);
KResult KPixelFormatConvertMaxValue(HKArray* phDstMaxValue, KBoolean dstReverse, KBoolean dstAlphaFirst,
                                    HKArray hSrcMaxValue, KBoolean srcReverse, KBoolean srcAlphaFirst,
                                    KPixelFormat pixelFormat);

KResult KPixelFormatIsDefaultMinValue(HKArray hMinValue, KPixelFormat pixelFormat, KBoolean* pResult);
KResult KPixelFormatIsDefaultMaxValue(HKArray hMaxValue, KPixelFormat pixelFormat, KBoolean* pResult);
