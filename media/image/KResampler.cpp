/*
 * Scales rectangles of byte pixels in integer arithmetic, in three ways. The bilinear path turns
 * each destination column and row into a source position with GetPoint, stores the columns in
 * groups of eight bytes, blends source rows across with BlendColumns into 16-bit values, and mixes
 * two such rows into bytes with BlendRows. The last two blended rows are kept, so neighbouring
 * destination rows can share them. The nearest path copies one source pixel for each destination
 * pixel, and the block path adds up whole rows before it divides.
 */
#include "media/image/KResampler.h"

#include <algorithm>
#include <cstring>

#include "core/base/KVectorised.h"
#include "core/services/lists/KList.h"

namespace {

struct Point {  // between two source pixels
  KInt32 first;
  KInt32 weight;  // of the second one, in 256ths
};

// The middle of destination pixel i is scaled to the source in 32768ths, shifted by the offset,
// then rounded to 256ths. For i = 1, dstSize 2, srcSize 4 and offset -16384, whole is 3 and steps
// 81920, which gives 640 parts: first 2, weight 128.
Point GetPoint(KInt32 i, KInt32 dstSize, KInt32 srcSize, KInt32 offset) {
  const KInt64 position = (2 * KInt64(i) + 1) * srcSize, whole = position / (2 * KInt64(dstSize)),
               rest = position % (2 * KInt64(dstSize));
  // Whole and rest are scaled apart, since position * 32768 could overflow 64 bits for large
  // sizes.
  const KInt64 steps = whole * 32768 + rest * 32768 / (2 * KInt64(dstSize)) + offset;
  const KInt64 parts = std::clamp((steps + 64) >> 7, KInt64(0), (srcSize - 1) * KInt64(256));
  // The first pixel stops one before the last so that a second one exists; the last pixel itself
  // is then reached with weight 256. A source of one pixel gives first 0 and weight 0.
  const KInt32 first = KInt32(std::min(parts / 256, KInt64(std::max(srcSize - 2, 0))));
  return {first, KInt32(parts - first * KInt64(256))};
}

using Bytes16 [[gnu::vector_size(16)]] = KUInt8;
using Words8 [[gnu::vector_size(16)]] = KUInt16;

// Eight neighbouring bytes of a destination row, each between two bytes of a source row.
struct Group {
  Words8 weights;    // of the second ones, in 256ths
  Bytes16 places;    // of the pairs among 16 source bytes
  KInt32 begin;      // of those 16; -1: the pairs lie further apart
  KInt32 firsts[8];  // each first one's place in the row
};

// The horizontal plan, worked out once and used for every source row. The group count is rounded
// up, so a blended row can end with up to seven values that BlendRows does not read.
struct Columns {
  KListOf<Group> groups;
  KInt32 step = 0;  // from a first to its second byte

  KResult Init(KInt32 dstWidth, KInt32 srcWidth, KInt32 channelCount, KInt32 offset) {
    K_TRY(groups.SetCount((dstWidth * channelCount + 7) / 8));
    // With a single source column the second byte is the first one again, so nothing is read
    // beyond the row.
    step = srcWidth > 1 ? channelCount : 0;
    for (KInt32 x = 0, i = 0; x < dstWidth; x++) {
      const Point point = GetPoint(x, dstWidth, srcWidth, offset);
      for (KInt32 channel = 0; channel < channelCount; channel++, i++) {
        groups[i / 8].weights[i % 8] = KUInt16(point.weight);
        groups[i / 8].firsts[i % 8] = point.first * channelCount + channel;
      }
    }
    for (Group& group : groups) PlacePairs(group, srcWidth * channelCount);
    return 0;
  }

  // Tries to reach all eight pairs with one load of 16 bytes. Halving a one-channel row gives
  // firsts 0, 2 ... 14 with step 1; the last byte needed is 15, so they fit. Wider gaps fall back
  // to reading byte by byte.
  void PlacePairs(Group& group, KInt32 rowSize) const {
    const auto [least, greatest] = std::minmax_element(group.firsts, std::end(group.firsts));
    // Near the end of the row the window moves back so that the load stays inside it; a row
    // shorter than 16 bytes makes begin negative and takes the fallback.
    group.begin = std::min(*least, rowSize - 16);
    if (group.begin < 0 || *greatest + step - group.begin >= 16) {
      group.begin = -1;
      return;
    }
    for (KInt32 i = 0; i < 8; i++) {
      group.places[2 * i] = KUInt8(group.firsts[i] - group.begin);
      group.places[2 * i + 1] = KUInt8(group.firsts[i] + step - group.begin);
    }
  }
};

K_VECTORISED void BlendColumns(const Columns& columns, const KUInt8* pRow, Words8* arBlended) {
  const KInt32 step = columns.step;
  for (const Group& group : columns.groups) {
    // The shuffle puts each first byte in the low half of a word and the second in the high half.
    // The difference may wrap in 16 bits, but the sum comes out right because the result is at
    // most 255 * 256. For 200 and 100 with weight 64: 51200 - 6400 = 44800, which is 175 * 256.
    Words8 firsts, seconds;
    if (group.begin >= 0) {
      Bytes16 bytes;
      std::memcpy(&bytes, pRow + group.begin, sizeof bytes);
      const Words8 pairs = Words8(__builtin_shuffle(bytes, group.places));
      firsts = pairs & 255;
      seconds = pairs >> 8;
    } else {
      for (KInt32 i = 0; i < 8; i++) {
        firsts[i] = pRow[group.firsts[i]];
        seconds[i] = pRow[group.firsts[i] + step];
      }
    }
    *arBlended++ = (firsts << 8) + (seconds - firsts) * group.weights;
  }
}

// Both inputs carry a factor of 256 and the row weights add another, so the sum is shifted by 16
// after adding half for rounding. The largest sum, 65280 * 256 + 32768, fits 32 bits and gives
// 255.
K_VECTORISED void BlendRows(const KUInt16* __restrict arUpper, const KUInt16* __restrict arLower,
                            KUInt32 lowerWeight, KUInt8* __restrict pDst, KInt32 count) {
  for (KInt32 i = 0; i < count; i++)
    pDst[i] = KUInt8((arUpper[i] * (256 - lowerWeight) + arLower[i] * lowerWeight + 32768) >> 16);
}

}  // namespace

KResult KResampleBilinear(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount, KInt32 offsetX,
                          KInt32 offsetY) {
  Columns columns;
  K_TRY(columns.Init(dst.width, src.width, channelCount, offsetX));
  KListOf<Words8> rows[2];  // the last two source rows that were blended
  KInt32 rowNumbers[2] = {-1, -1};
  for (auto& row : rows) K_TRY(row.SetCount(columns.groups.count));
  const auto getRow = [&](KInt32 y) {
    // Rows y and y + 1 differ in parity, so fetching one never overwrites the other, in whichever
    // order the two calls run.
    auto& row = rows[y % 2];
    if (rowNumbers[y % 2] != y) BlendColumns(columns, src.pPixels + y * src.stride, row.begin());
    rowNumbers[y % 2] = y;
    return reinterpret_cast<const KUInt16*>(row.begin());
  };
  for (KInt32 y = 0; y < dst.height; y++) {
    const Point point = GetPoint(y, dst.height, src.height, offsetY);
    BlendRows(getRow(point.first), getRow(std::min(point.first + 1, src.height - 1)), KUInt32(point.weight),
              dst.pPixels + y * dst.stride, dst.width * channelCount);
  }
  return 0;
}

KResult KResampleNearest(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount) {
  KListOf<KInt32> columns;
  K_TRY(columns.SetCount(dst.width));
  for (KInt32 x = 0; x < dst.width; x++)
    columns[x] = KInt32(KInt64(x) * src.width / dst.width) * channelCount;
  for (KInt32 y = 0; y < dst.height; y++) {
    // The division has to come before the multiplication by the stride, or the pointer would land
    // inside a row. Going from 5 rows to 3 picks rows 0, 1 and 3.
    const KUInt8* pSrc = src.pPixels + KInt64(y) * src.height / dst.height * src.stride;
    KUInt8* pDst = dst.pPixels + y * dst.stride;
    for (const KInt32 column : columns)
      for (KInt32 channel = 0; channel < channelCount; channel++) *pDst++ = pSrc[column + channel];
  }
  return 0;
}

K_VECTORISED static void AddRow(KUInt32* __restrict arSums, const KUInt8* __restrict pRow, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) arSums[i] += pRow[i];
}

KResult KAverageBlocks(const KPixelArea& dst, const KPixelArea& src, KInt32 channelCount, KInt32 blockWidth,
                       KInt32 blockHeight) {
  // A column sum of blockHeight bytes, each up to 255, must fit 32 bits. A negative height becomes
  // a huge unsigned number and is refused here too.
  if (KUInt32(blockHeight) > K_UINT_MAX / 255) return KErrorReportW(keOverflow);
  const KUInt64 pixelCount = KUInt64(blockWidth) * KUInt64(blockHeight);
  KListOf<KUInt32> sums;  // of each column
  K_TRY(sums.SetCount(dst.width * blockWidth * channelCount));
  for (KInt32 y = 0; y < dst.height; y++) {
    std::fill(sums.begin(), sums.end(), 0);
    for (KInt32 i = 0; i < blockHeight; i++)
      AddRow(sums.begin(), src.pPixels + (KSizeType(y) * blockHeight + i) * src.stride, sums.count);
    KUInt8* pDst = dst.pPixels + y * dst.stride;
    const KUInt32* pSums = sums.begin();
    for (KInt32 x = 0; x < dst.width; x++, pSums += blockWidth * channelCount)
      for (KInt32 channel = 0; channel < channelCount; channel++) {
        // Starting from half the divisor rounds to the nearest value: 1, 2, 2 and 2 give (2 + 7) /
        // 4 = 2. The total is 64 bits wide because it joins blockWidth column sums.
        KUInt64 sum = pixelCount / 2;
        for (KInt32 i = 0; i < blockWidth; i++) sum += pSums[i * channelCount + channel];
        *pDst++ = KUInt8(sum / pixelCount);
      }
  }
  return 0;
}
