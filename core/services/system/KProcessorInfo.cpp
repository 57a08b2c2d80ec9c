#include "core/services/system/KProcessorInfo.h"

#include "platform/System.h"

KResult KProcessorInfoIsSupported(KInt32 feature, KBoolean* pValue) {
  K_NOT_NULL(pValue);
  *pValue = false;
#if defined(__x86_64__)
  switch (feature) {
    case kpfVectors:
    case kpfDoubleVectors:
      *pValue = true;  // every 64-bit processor of the family
      break;
    case kpfCrc32:
      *pValue = __builtin_cpu_supports("sse4.2") != 0;
      break;
    case kpfAvx:
      *pValue = __builtin_cpu_supports("avx") != 0;
      break;
    case kpfFusedMultiplyAdd:
      *pValue = __builtin_cpu_supports("fma") != 0;
      break;
    case kpfHalfConversion:
      *pValue = __builtin_cpu_supports("f16c") != 0;
      break;
  }
#else
  (void)feature;
#endif
  return 0;
}

KResult KProcessorInfoGetCount(KInt32* pValue) {
  K_NOT_NULL(pValue);
  *pValue = platform::ProcessorCount();
  return 0;
}
