#include "media/formats/tiff/TiffLzw.h"

#include <array>

#include "media/formats/KMemoryBits.h"

namespace {

constexpr KUInt32 clearCode = 256, endCode = 257, firstFreeCode = 258, codeCount = 4096;
constexpr KInt32 firstWidth = 9, lastWidth = 12;
constexpr KSizeType step = 16;  // bytes are copied so many at a time, even if fewer are meant

constexpr auto singleBytes = [] {
  std::array<KUInt8, 256 + step> bytes{};
  for (KSizeType i = 0; i < 256; i++) bytes[i] = KUInt8(i);
  return bytes;
}();

struct Text {  // stands where it was first written: each is the one before it with a byte more
  const KUInt8* p;
  KSizeType length;
};

// A text may end with its own first byte, which is then not there yet.
void Copy(const Text& from, KUInt8* to, const KUInt8* end) {
  if (KSizeType(end - to) < from.length + step) {
    for (KSizeType i = 0; i < from.length; i++) to[i] = from.p[i];
    return;
  }
  for (KSizeType i = 0; i < from.length; i += step) std::memcpy(to + i, from.p + i, step);
  if (from.p + from.length > to) to[from.length - 1] = to[0];
}

}  // namespace

KResult TiffLzwDecode(HKBuffer hSrcBuffer, HKBuffer hDstBuffer) {
  K_NOT_NULL(hSrcBuffer);
  K_NOT_NULL(hDstBuffer);
  Text texts[codeCount + 1];  // the clear code may come late
  for (KUInt32 i = 0; i < 256; i++) texts[i] = {&singleBytes[i], 1};
  KMemoryBits bits(KBufferBytes(hSrcBuffer));
  KUInt8* p = KBufferBytes(hDstBuffer).data();
  KUInt8* const end = p + hDstBuffer->size;
  Text last{p, 0};  // without a length: the next code begins a new table
  KInt32 width = firstWidth;
  KUInt32 freeCode = firstFreeCode;
  while (p < end) {
    bits.Fill();
    if (!bits.Has(width)) break;
    const KUInt32 code = bits.Peek(width);
    bits.Skip(width);
    if (code == endCode) break;
    if (code == clearCode) {
      width = firstWidth;
      freeCode = firstFreeCode;
      last.length = 0;
      continue;
    }
    if (last.length > 0) {
      if (freeCode > codeCount) break;
      texts[freeCode++] = {last.p, last.length + 1};
      if (freeCode == (1u << width) - 1 && width < lastWidth) width++;
    }
    if (code >= freeCode) break;
    const Text text{texts[code].p, std::min<KSizeType>(texts[code].length, end - p)};
    Copy(text, p, end);
    last = {p, text.length};
    p += last.length;
  }
  std::fill(p, end, 0);
  return 0;
}
