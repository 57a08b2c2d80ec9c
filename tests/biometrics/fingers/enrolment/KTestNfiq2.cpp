// Stands for the library that computes NFIQ 2.0: tells what it was given.

#include <cstring>

#include "core/base/KTypes.h"

using Slot = KDouble*;

extern "C" KInt32 nfiq2ComputeFeatures(const KUInt8* pBmpData, KSizeType bmpSize, KInt32* pUnifiedQuality,
                                       Slot pOclMu, Slot pOclSigma, Slot, Slot, Slot, Slot, Slot, Slot, Slot,
                                       Slot, Slot, Slot, Slot, Slot, Slot, Slot, Slot, Slot, Slot pCohRel,
                                       KInt32, Slot, KInt32, Slot, KInt32 reserved3, Slot, Slot, Slot,
                                       Slot pSufficientFingerprintForeground) {
  KInt32 width;
  std::memcpy(&width, pBmpData + 18, sizeof width);
  if (std::memcmp(pBmpData, "BM", 2) != 0 || width == 13) return 1;
  *pUnifiedQuality = 0x100 + 63;
  *pOclMu = width;
  *pOclSigma = KDouble(bmpSize);
  *pCohRel = reserved3;
  *pSufficientFingerprintForeground = 1;
  return 0;
}
