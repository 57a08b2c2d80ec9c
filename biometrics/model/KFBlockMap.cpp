#include "biometrics/model/KFBlockMap.h"

#include <algorithm>

namespace {

constexpr KUInt8 undefinedCell = 255;
constexpr KInt32 orientationCount = 120;
constexpr KUInt8 undefinedCode = 126, otherCode = 127;  // of a cell

// The first byte of a command; its low five bits count.
constexpr KUInt8 repeatCommand = 0x80, deltaCommand = 0xA0, skipCommand = 0xC0, rowsCommand = 0xE0;
constexpr KInt32 maxCount = 31;

bool IsOrientation(KInt32 value) { return value < orientationCount; }
KInt32 Wrap(KInt32 value, KInt32 first) {  // into the 120 values from `first` on
  return value < first                       ? value + orientationCount
         : value >= first + orientationCount ? value - orientationCount
                                             : value;
}

KInt32 RunLength(const KUInt8* cells, const KUInt8* end, KUInt8 value) {
  return KInt32(std::find_if(cells, end, [=](KUInt8 cell) { return cell != value; }) - cells);
}

// How many cells lie near enough to the one before them for a delta.
KInt32 DeltaLength(const KUInt8* cells, const KUInt8* end, KInt32 previous) {
  const KUInt8* cell = cells;
  for (; cell < end && cell - cells < 2 * (maxCount + 1); previous = *cell++)
    if (const KInt32 delta = Wrap(*cell - previous, -60); delta < -8 || delta > 7) break;
  return KInt32(cell - cells);
}

KUInt8* PackOrientations(KUInt8 previous, const KUInt8* cells, const KUInt8* end, KUInt8* out) {
  while (cells < end) {
    const bool hasPrevious = IsOrientation(previous);
    if (const KInt32 run = hasPrevious ? RunLength(cells, end, previous) : 0; run >= 2) {
      const KInt32 count = std::min(run, maxCount + 1);
      *out++ = KUInt8(repeatCommand | (count - 1));
      cells += count;
    } else if (const KInt32 pairs = hasPrevious ? DeltaLength(cells, end, previous) / 2 : 0; pairs >= 2) {
      *out++ = KUInt8(deltaCommand | (pairs - 1));
      for (KInt32 i = 0; i < pairs; i++, previous = cells[1], cells += 2)
        *out++ = KUInt8((Wrap(cells[0] - previous, -60) + 8) << 4 | (Wrap(cells[1] - cells[0], -60) + 8));
    } else {
      *out++ = previous = *cells++;
    }
  }
  return out;
}

class Unpacker {
 public:
  Unpacker(KInt32 w, KInt32 h, KUInt8* pGrid) : width(w), height(h), grid(pGrid) {}

  bool IsComplete() const { return row >= height || width <= 0; }
  void EndRows(KInt32 count) {
    row += count;
    column = 0;
    previous = undefinedCode;
  }
  void Skip(KInt32 count) {
    column += count;
    previous = undefinedCode;
    if (column >= width) EndRows(1);
  }
  void Put(KInt32 code) {
    if (IsComplete()) return;  // what a run has too many
    if (grid) grid[row * width + column] = code == undefinedCode ? undefinedCell : KUInt8(code);
    previous = code;
    if (++column == width) EndRows(1);
  }
  void Repeat(KInt32 count) {
    while (count-- > 0) Put(previous);
  }
  void PutDeltas(KUInt8 deltas) {
    const KInt32 first = Wrap(previous + (deltas >> 4) - 8, 0);
    Put(first);
    Put(Wrap(first + (deltas & 15) - 8, 0));
  }

 private:
  const KInt32 width, height;
  KUInt8* const grid;
  KInt32 row = 0, column = 0, previous = undefinedCode;
};

}  // namespace

KResult KFRecordPackBlockMap(KInt32 boWidth, KInt32 boHeight, const KUInt8* pGrid, void* pDst,
                             KUInt16* pSize) {
  K_IN_RANGE(boWidth, 1, 256);
  K_IN_RANGE(boHeight, 1, 256);
  K_NOT_NULL(pGrid);
  K_NOT_NULL(pDst);
  K_NOT_NULL(pSize);
  KUInt8* const start = static_cast<KUInt8*>(pDst);
  KUInt8* out = start;
  *out++ = KUInt8(boWidth - 1);
  *out++ = KUInt8(boHeight - 1);
  const KUInt8* const gridEnd = pGrid + boWidth * boHeight;
  for (const KUInt8 *row = pGrid, *rowEnd; row < gridEnd; row = rowEnd) {
    rowEnd = row + boWidth;
    KUInt8 previous = undefinedCode;
    for (const KUInt8* cell = row; cell < rowEnd;) {
      const KInt32 undefined = RunLength(cell, rowEnd, undefinedCell);
      if (cell + undefined == rowEnd) {
        const KInt32 rowsBetween = RunLength(rowEnd, gridEnd, undefinedCell) / boWidth;
        const bool isEnd = rowEnd + rowsBetween * boWidth == gridEnd;
        const KInt32 count = isEnd ? 0 : std::min(rowsBetween, maxCount);
        *out++ = KUInt8(isEnd || count > 0 ? rowsCommand | count : skipCommand);
        rowEnd = isEnd ? gridEnd : rowEnd + count * boWidth;
        break;
      }
      if (undefined >= 2) {
        const KInt32 count = std::min(undefined, maxCount + 1);
        *out++ = KUInt8(skipCommand | (count - 1));
        cell += count;
        previous = undefinedCode;
        continue;
      }
      const KUInt8* const end = std::find_if_not(cell, rowEnd, IsOrientation);
      if (end == cell) {
        *out++ = previous = *cell++ == undefinedCell ? undefinedCode : otherCode;
      } else {
        out = PackOrientations(previous, cell, end, out);
        previous = end[-1];
        cell = end;
      }
    }
  }
  if (out - start > 65535) return KErrorReportW(keOverflow);
  *pSize = KUInt16(out - start);
  return 0;
}

KResult KFRecordUnpackBlockMap(const void* pPacked, KSizeType packedSize, KInt32 boWidth, KInt32 boHeight,
                               KUInt8* pGrid, KSizeType* pConsumed) {
  if (packedSize > 0) K_NOT_NULL(pPacked);
  K_NOT_NEGATIVE(boWidth);
  K_NOT_NEGATIVE(boHeight);
  K_NOT_NULL(pConsumed);
  if (pGrid) std::fill_n(pGrid, KSizeType(boWidth) * KSizeType(boHeight), undefinedCell);
  const KUInt8* const start = static_cast<const KUInt8*>(pPacked);
  const KUInt8 *in = start, *const end = start + packedSize;
  for (Unpacker map(boWidth, boHeight, pGrid); !map.IsComplete();) {
    if (in == end) return KErrorReportW(keEndOfStream);
    const KUInt8 first = *in++;
    const KInt32 count = first & maxCount;
    switch (first & ~maxCount) {
      case repeatCommand:
        map.Repeat(count + 1);
        break;
      case deltaCommand:
        if (end - in <= count) return KErrorReportW(keEndOfStream);
        for (KInt32 i = 0; i <= count; i++) map.PutDeltas(*in++);
        break;
      case skipCommand:
        count > 0 ? map.Skip(count + 1) : map.EndRows(1);
        break;
      case rowsCommand:
        map.EndRows(count > 0 ? count + 1 : boHeight);
        break;
      default:
        map.Put(first);
    }
  }
  *pConsumed = KSizeType(in - start);
  return 0;
}
