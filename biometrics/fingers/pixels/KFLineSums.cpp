#include "biometrics/fingers/pixels/KFLineSums.h"

#include <algorithm>

#include "core/base/KVectorised.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

K_VECTORISED static void StackRows(const KUInt8* const* rows, KInt32 width, KInt16* stacks) {
  const KUInt8 *first = rows[0], *second = rows[1], *third = rows[2], *fourth = rows[3];
  static_assert(KFLineWeights::tileSize == 4);
  for (KInt32 x = 0; x < width; x++) {
    stacks[4 * x] = first[x];
    stacks[4 * x + 1] = second[x];
    stacks[4 * x + 2] = third[x];
    stacks[4 * x + 3] = fourth[x];
  }
}

KResult KFLineSums::Init(const KFLineWeights& lineWeights, KInt32 imageWidth, KInt32 height) {
  weights = &lineWeights;
  width = imageWidth;
  stride = tileSize * (width + 2 * reach);
  bandHeight = height;
  for (KInt32 i = 0; i < 128; i++)
    for (KInt32 k = 0; k < weights->tileCount; k++) {
      const KFLineWeights::Tile& tile = weights->lines[i].tiles[k];
      offsets[i][k] = tile.y * stride + tile.x * tileSize;
    }
  Forget();
  K_TRY(zeros.SetCount(width));
  return stacks.SetCount(stride * (bandHeight + rowsAround));
}

void KFLineSums::Load(const KFWorkImage& image, KInt32 top) {
  if (top == loadedRow) return;
  const KInt32 known = top == loadedRow + bandHeight ? rowsAround : 0;
  std::copy_n(&stacks[known ? bandHeight * stride : 0], known * stride, stacks.begin());
  for (KInt32 i = known; i < bandHeight + rowsAround; i++) {
    const KUInt8* rows[tileSize];
    for (KInt32 k = 0, y = top - reach + i; k < tileSize; k++, y++)
      rows[k] = y >= 0 && y < image.Height() ? image[y] : zeros.begin();
    StackRows(rows, width, &stacks[i * stride + reach * tileSize]);
  }
  loadedRow = top;
}

#if defined(__x86_64__)
// Four pixels at a time.
template <KInt32 tileCount>
[[gnu::target("avx2")]] void KFLineSums::SumWide(const KInt16* row, const KInt32* columns,
                                                 const KUInt8* orientation, const KUInt8* marks, KInt32 count,
                                                 KInt32* sums) const {
  for (KInt32 next = 0; next < count; next += 4) {
    const KInt32 first = std::min(next, count - 4);
    if (marks && !(marks[first] | marks[first + 1] | marks[first + 2] | marks[first + 3])) continue;
    __m256i parts[4];
#pragma GCC unroll 4
    for (KInt32 i = 0; i < 4; i++) {
      const KInt32 direction = orientation[first + i] & 127;
      const KInt16* stack = row + tileSize * columns[first + i];
      parts[i] = __m256i();
#pragma GCC unroll 4
      for (KInt32 k = 0; k < tileCount; k++) {
        const auto* pValues = reinterpret_cast<const __m256i*>(stack + offsets[direction][k]);
        const auto* pWeights = reinterpret_cast<const __m256i*>(weights->lines[direction].weights[k]);
        parts[i] = _mm256_add_epi32(parts[i], _mm256_madd_epi16(_mm256_loadu_si256(pValues), *pWeights));
      }
    }
    const __m256i halves =
        _mm256_hadd_epi32(_mm256_hadd_epi32(parts[0], parts[1]), _mm256_hadd_epi32(parts[2], parts[3]));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(sums + first),
                     _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1)));
  }
}
#endif

void KFLineSums::Sum(KInt32 row, const KInt32* columns, const KUInt8* orientation,
                     [[maybe_unused]] const KUInt8* marks, KInt32 count, KInt32* sums) const {
  const KInt16* stackRow = &stacks[(row + reach) * stride + reach * tileSize];
#if defined(__x86_64__)
  if (count >= 4 && __builtin_cpu_supports("avx2"))
    return weights->tileCount == 2 ? SumWide<2>(stackRow, columns, orientation, marks, count, sums)
                                   : SumWide<4>(stackRow, columns, orientation, marks, count, sums);
#endif
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 direction = orientation[i] & 127;
    sums[i] = 0;
    for (KInt32 k = 0; k < weights->tileCount; k++)
      for (KInt32 n = 0; n < tileSize * tileSize; n++)
        sums[i] += stackRow[tileSize * columns[i] + offsets[direction][k] + n] *
                   weights->lines[direction].weights[k][n];
  }
}
