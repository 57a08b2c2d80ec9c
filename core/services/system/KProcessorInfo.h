// What the processor can do. Faster variants of inner loops are chosen by it at run time.

#pragma once

#include "core/base/KEnum.h"

enum : KInt32 {  // features
  kpfVectors = 1,
  kpfDoubleVectors = 3,
  kpfCrc32 = 7,
  kpfAvx = 9,
  kpfFusedMultiplyAdd = 12,
  kpfHalfConversion = 16,
};

KResult KProcessorInfoIsSupported(KInt32 feature, KBoolean* pValue);
KResult KProcessorInfoGetCount(KInt32* pValue);  // of logical processors that this process may use
