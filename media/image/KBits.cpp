#include "media/image/KBits.h"

#include <algorithm>
#include <cstring>
#include <functional>

void KCopyBits(KUInt8* pDst, KSizeType dstBit, const KUInt8* pSrc, KSizeType srcBit, KSizeType count) {
  if (dstBit % 8 == 0 && srcBit % 8 == 0) {
    std::memcpy(pDst + dstBit / 8, pSrc + srcBit / 8, count / 8);
    dstBit += count & ~KSizeType(7);
    srcBit += count & ~KSizeType(7);
    count %= 8;
  }
  while (count > 0) {  // what one byte of the destination takes
    const KSizeType dstShift = dstBit % 8, srcShift = srcBit % 8, taken = std::min(8 - dstShift, count);
    const KUInt8* pByte = pSrc + srcBit / 8;
    KUInt32 bits = pByte[0] << srcShift;
    if (srcShift + taken > 8) bits |= pByte[1] >> (8 - srcShift);
    const KUInt32 mask = (0xFF00u >> taken & 0xFF) >> dstShift;
    KUInt8& byte = pDst[dstBit / 8];
    byte = KUInt8((byte & ~mask) | ((bits & 0xFF) >> dstShift & mask));
    dstBit += taken;
    srcBit += taken;
    count -= taken;
  }
}

bool KBytesOverlap(std::span<const KUInt8> a, std::span<const KUInt8> b) {
  const std::less<const KUInt8*> isBefore;  // knows an order even for bytes of two blocks
  return isBefore(a.data(), b.data() + b.size()) && isBefore(b.data(), a.data() + a.size());
}
