// A row of black and white pixels, as the places where its colour changes: first from white to black.
// Facsimile codes tell how these differ from those of the row before.

#pragma once

#include "core/object/KBuffer.h"

struct CcittRow {
  KRef<KBuffer> buffer;
  KInt32* changes = nullptr;  // after the last one, the width stands as often as a search looks on
  KInt32 count = 0;

  KResult Init(KSizeType capacity);
  bool IsBlack() const { return count % 2; }  // the pixels that follow

  void Change(KInt32 x) {  // a run without pixels takes back the change before it
    if (count > 0 && changes[count - 1] == x)
      count--;
    else
      changes[count++] = x;
  }
  void End(KInt32 width);

  // As pixels: bits from the high-order one down, 1 is black. What fills up the last byte stays as it is.
  void Read(const KUInt8* pPixels, KInt32 width);
  void Write(KUInt8* pPixels, KInt32 width) const;
};

// While a row is followed from its beginning: the first change further on in the row before it that leads to
// the colour which the followed row hasn't there.
struct CcittNextChange {
  const KInt32 *pFirst, *p;

  explicit CcittNextChange(const CcittRow& rowBefore) : pFirst(rowBefore.changes), p(pFirst) {}
  void ChangeColor(KInt32 distance) { p += distance < 0 && p > pFirst ? -1 : 1; }  // so far from it
  void MoveTo(KInt32 x) {                                                          // within the row
    while (*p <= x) p += 2;
  }
};
