#include "standards/iso/common/BdifRawPixels.h"

#include <cstring>
#include <vector>

#include "core/base/KBytes.h"

namespace {

struct Rows {
  KInt32 depth, bitsPerValue;
  bool isNative;  // 16 bits stand in this machine's order
  KSizeType stride;

  KUInt32 MaxValue() const { return (1u << depth) - 1; }
  bool IsSwapped() const { return isNative && bitsPerValue == 16; }
};

// What stands in the one for what stands in the other.
std::vector<KUInt16> MakeTable(const Rows& to, const Rows& from) {
  std::vector<KUInt16> table(KSizeType(1) << from.bitsPerValue);
  for (KSizeType i = 0; i < table.size(); i++) {
    const KUInt16 stored = KUInt16(i);
    const KUInt32 value = (from.IsSwapped() ? KSwapByteOrder(stored) : stored) & from.MaxValue();
    const KUInt16 result = KUInt16((value * to.MaxValue() + from.MaxValue() / 2) / from.MaxValue());
    table[i] = to.IsSwapped() ? KSwapByteOrder(result) : result;
  }
  return table;
}

template <KInt32 toBits, KInt32 fromBits>  // 0: any other number
void ConvertRow(KUInt8* pTo, KInt32 toAny, const KUInt8* pFrom, KInt32 fromAny, KUInt32 width,
                const KUInt16* pTable) {
  const KInt32 toSize = toBits ? toBits : toAny, fromSize = fromBits ? fromBits : fromAny;
  const KUInt32 mask = (1u << fromSize) - 1;
  KUInt32 in = 0, out = 0;
  KInt32 inCount = 0, outCount = 0;  // of the lowest bits, which are still to be used
  for (; width > 0; width--) {
    for (; inCount < fromSize; inCount += 8) in = in << 8 | *pFrom++;
    inCount -= fromSize;
    out = out << toSize | pTable[in >> inCount & mask];
    for (outCount += toSize; outCount >= 8;) *pTo++ = KUInt8(out >> (outCount -= 8));
  }
  if (outCount > 0) *pTo = KUInt8(out << (8 - outCount));
}

void Convert(KUInt8* pTo, const Rows& to, const KUInt8* pFrom, const Rows& from, KUInt32 width,
             KUInt32 height) {
  if (to.depth == 8 && from.depth == 8) {
    for (; height > 0; height--, pTo += to.stride, pFrom += from.stride) std::memcpy(pTo, pFrom, width);
    return;
  }
  const std::vector<KUInt16> table = MakeTable(to, from);
  const auto convert = to.bitsPerValue == 8 && from.bitsPerValue == 8     ? ConvertRow<8, 8>
                       : to.bitsPerValue == 16 && from.bitsPerValue == 16 ? ConvertRow<16, 16>
                                                                          : ConvertRow<0, 0>;
  for (; height > 0; height--, pTo += to.stride, pFrom += from.stride)
    convert(pTo, to.bitsPerValue, pFrom, from.bitsPerValue, width, table.data());
}

}  // namespace

void BdifRawPixelsWrite(const BdifRawFormat& format, KUInt8* pRaw, KInt32 bitsPerPixel, const KUInt8* pPixels,
                        KSizeType stride, KUInt32 width, KUInt32 height) {
  Convert(pRaw, {format.depth, format.BitsPerValue(), false, KSizeType(format.Stride(width))}, pPixels,
          {bitsPerPixel, bitsPerPixel, true, stride}, width, height);
}

void BdifRawPixelsRead(const BdifRawFormat& format, const KUInt8* pRaw, KInt32 bitsPerPixel, KUInt8* pPixels,
                       KSizeType stride, KUInt32 width, KUInt32 height) {
  Convert(pPixels, {bitsPerPixel, bitsPerPixel, true, stride}, pRaw,
          {format.depth, format.BitsPerValue(), false, KSizeType(format.Stride(width))}, width, height);
}
