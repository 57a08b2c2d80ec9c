/*
 * Converts between packed pixels and the places where their colour changes, 64 pixels at a time.
 * Read finds the changes, Write paints them again, and Load and Store also handle a last word that
 * isn't full. Init must come first, as it makes the memory for the changes.
 */
#include "media/formats/ccitt/CcittRow.h"

#include <algorithm>
#include <cstring>

#include "core/base/KBytes.h"

static constexpr KInt32 endCount = 4;

KResult CcittRow::Init(KSizeType capacity) {
  K_TRY(KBufferCreate((capacity + endCount) * sizeof(KInt32), buffer.Out()));
  changes = static_cast<KInt32*>(buffer->ptr);
  return 0;
}

void CcittRow::End(KInt32 width) { std::fill_n(changes + count, endCount, width); }

// For 20 pixels, 3 bytes are read and the low 44 bits cleared. The count must not be 0, as a shift
// by 64 is undefined.
static KUInt64 Load(const KUInt8* pPixels, KInt64 count) {  // of 64 pixels or less
  KUInt64 pixels = 0;
  std::memcpy(&pixels, pPixels, count == 64 ? 8 : (count + 7) / 8);
  return KSwapByteOrder(pixels) & ~KUInt64(0) << (64 - count);
}

static void Store(KUInt64 pixels, KInt64 count, KUInt8* pPixels) {
  if (count == 64) {
    pixels = KSwapByteOrder(pixels);
    std::memcpy(pPixels, &pixels, sizeof pixels);
    return;
  }
  for (; count >= 8; count -= 8, pixels <<= 8) *pPixels++ = KUInt8(pixels >> 56);
  const KUInt8 rest = KUInt8(0xFF >> count);
  if (count > 0) *pPixels = KUInt8((*pPixels & rest) | (pixels >> 56 & ~rest));
}

void CcittRow::Read(const KUInt8* pPixels, KInt32 width) {
  count = 0;
  KUInt64 last = 0;
  for (KInt64 x = 0; x < width; x += 64, pPixels += 8) {
    const KUInt64 pixels = Load(pPixels, std::min<KInt64>(width - x, 64));
    // A bit is set where a pixel differs from the one on its left: 0110 gives changes at 1 and 3.
    // Black up to a width inside the word also gives one at the width, which is dropped after the
    // loop.
    for (KUInt64 turns = pixels ^ (pixels >> 1 | last << 63); turns != 0;) {
      const KInt32 place = std::countl_zero(turns);
      changes[count++] = KInt32(x) + place;
      turns ^= KUInt64(1) << (63 - place);
    }
    last = pixels & 1;
  }
  while (count > 0 && changes[count - 1] >= width) count--;
  End(width);
}

void CcittRow::Write(KUInt8* pPixels, KInt32 width) const {
  const KInt32 *p = changes, *const pEnd = p + count;
  KUInt64 last = 0;  // the pixel before, in all bits
  for (KInt64 x = 0; x < width; x += 64, pPixels += 8) {
    if (const KInt64 wordCount = ((p < pEnd ? *p : width) - x) / 64; wordCount > 0) {
      std::memset(pPixels, KUInt8(last), KSizeType(wordCount * 8));
      pPixels += wordCount * 8;
      x += wordCount * 64;
    }
    KUInt64 pixels = last;
    // Flips the pixels from the change to the end of the word: changes at 3 and 7 leave 3 to 6
    // black.
    for (; p < pEnd && *p < x + 64; p++) pixels ^= ~KUInt64(0) >> (*p - x);
    last = 0 - (pixels & 1);
    Store(pixels, std::min<KInt64>(width - x, 64), pPixels);
  }
}
