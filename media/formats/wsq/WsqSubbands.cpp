#include "media/formats/wsq/WsqSubbands.h"

WsqArea WsqArea::Quarter(KInt32 index) const {
  WsqArea quarter;
  quarter.isRight = index % 2 != 0;
  quarter.isBelow = index / 2 != 0;
  const KInt32 leftWidth = isRight ? width - LowWidth() : LowWidth();
  const KInt32 upperHeight = isBelow ? height - LowHeight() : LowHeight();
  quarter.x = quarter.isRight ? x + leftWidth : x;
  quarter.y = quarter.isBelow ? y + upperHeight : y;
  quarter.width = quarter.isRight ? width - leftWidth : leftWidth;
  quarter.height = quarter.isBelow ? height - upperHeight : upperHeight;
  return quarter;
}

namespace {

struct Quarter {
  KInt32 split, index;
};
constexpr Quarter splitAgain[] = {  // the splits after that of the image
    {0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2},  {4, 0},  {4, 1},  {4, 2},  {4, 3}, {5, 0},
    {5, 1}, {5, 2}, {5, 3}, {1, 0}, {14, 0}, {14, 1}, {14, 2}, {14, 3}, {15, 0}};

struct Run {  // quarters that are subbands, up to the last one of a split
  KInt32 split, firstIndex;
};
constexpr Run runs[] = {{19, 0}, {15, 1}, {16, 0}, {17, 0}, {18, 0}, {6, 0}, {7, 0}, {8, 0},
                        {9, 0},  {10, 0}, {11, 0}, {12, 0}, {13, 0}, {1, 3}, {2, 0}, {3, 0}};

}  // namespace

WsqSubbands::WsqSubbands(KInt32 width, KInt32 height) {
  splits[0].width = width;
  splits[0].height = height;
  for (KSizeType i = 1; i < splits.size(); i++)
    splits[i] = splits[splitAgain[i - 1].split].Quarter(splitAgain[i - 1].index);

  KRect* pArea = areas.begin();
  for (const Run& run : runs)
    for (KInt32 i = run.firstIndex; i < 4; i++) *pArea++ = splits[run.split].Quarter(i);
  const WsqArea highest = splits[0].Quarter(3);
  for (KInt32 i = 0; i < 4; i++) *pArea++ = highest.Quarter(i);
}

KResult WsqCountPixels(KUInt32 width, KUInt32 height, KInt32* pCount) {
  constexpr KUInt64 pixelSize = 2 * sizeof(KDouble) + sizeof(KInt16),
                    maxCount = (KUInt64(1) << 31) / pixelSize;
  const KUInt64 count = KUInt64(width) * height;
  if (count > maxCount) return KErrorReportW(keOutOfMemory);
  *pCount = KInt32(count);
  return 0;
}
