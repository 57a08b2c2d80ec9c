#include "biometrics/irises/extraction/KEIrisEncoding.h"

#include <cmath>

#include "biometrics/fingers/pixels/KBitDilation.h"
#include "biometrics/irises/segmentation/KEIrisNormalization.h"
#include "core/base/KRandom.h"
#include "core/object/KError.h"

namespace {

constexpr KInt32 columnCount = 4 * KEFullCode::width, rowCount = KEFullCode::height;
constexpr KInt32 placeCount = columnCount * rowCount;
constexpr KInt32 halfColumnCount = columnCount / 2;
constexpr KUInt64 seedFactor = 2862933555777941757;

constexpr KInt32 outwards[] = {1, 1, 2, 2, 1, 1};  // what both filters weigh the rows with
constexpr KInt32 rowReach = std::size(outwards) / 2;
constexpr KInt32 edges[] = {1, 1, -3, -3, 3, 3, -1, -1};
constexpr KInt32 lines[] = {1, 1, 1, 1, -2, -2, -2, -2, 1, 1, 1, 1};

struct Responses {
  KInt32 values[rowCount][columnCount] = {};

  Responses(std::span<const KInt32> round, const KUInt16* arSamples) {
    const KInt32 reach = KInt32(round.size()) / 2;
    for (KInt32 y = 0; y < rowCount; y++) {
      KInt32 sums[columnCount] = {};
      for (KInt32 i = 0; i < KInt32(std::size(outwards)); i++) {
        const KInt32 row = y + i - rowReach;
        if (row < 0 || row >= rowCount) continue;
        for (KInt32 x = 0; x < columnCount; x++) sums[x] += outwards[i] * arSamples[row * columnCount + x];
      }
      for (KInt32 x = 0; x < columnCount; x++)
        for (KInt32 i = 0; i < KInt32(round.size()); i++)
          values[y][x] += round[KSizeType(i)] * sums[(x + i - reach + columnCount) % columnCount];
    }
  }

  void MaskOutliers(KUInt8* arMask) const {
    constexpr KDouble limit = 3.5;  // standard deviations
    const KInt32* const all = values[0];
    KDouble count = 0, sum = 0, squares = 0;
    for (KInt32 i = 0; i < placeCount; i++) {
      if (arMask[i] != 0) continue;
      count++;
      sum += all[i];
      squares += KDouble(all[i]) * all[i];
    }
    if (count == 0) return;
    const KDouble mean = sum / count, deviation = std::sqrt(std::max(squares / count - mean * mean, 0.0));
    for (KInt32 i = 0; i < placeCount; i++)
      if (std::abs(all[i]) > limit * deviation) arMask[i] |= kEIrisCovered;
  }
};

struct Bits {  // each a byte
  KUInt8 full[rowCount][columnCount][2];
  KUInt8 half[rowCount / 2][halfColumnCount];

  void Set(KInt32 filter, const Responses& responses) {
    for (KInt32 y = 0; y < rowCount; y++)
      for (KInt32 x = 0; x < columnCount; x++) full[y][x][filter] = responses.values[y][x] > 0;
  }
  void SetHalf(const Responses& responses) {
    for (KInt32 y = 0; y < rowCount / 2; y++)
      for (KInt32 x = 0; x < halfColumnCount; x++) {
        const KInt32 *const top = &responses.values[2 * y][2 * x], *const bottom = top + columnCount;
        half[y][x] = top[0] + top[1] + bottom[0] + bottom[1] > 0;
      }
  }
  void Randomize(const KUInt16* arSamples, const KUInt8* arMask) {
    KUInt64 state = 1;
    for (KInt32 i = 0; i < placeCount; i++) state = state * seedFactor + arSamples[i];
    for (KInt32 i = 0; i < placeCount; i++) {
      if (arMask[i] == 0) continue;
      const KUInt32 limit = arMask[i] & kEIrisOutside ? 0x55555555 : 0x7FFFFFFF;
      const KInt32 y = i / columnCount, x = i % columnCount;
      for (KUInt8* const bit : {&full[y][x][0], &full[y][x][1], &half[y / 2][x / 2]})
        *bit = limit < KRandomNextLcg64(&state);
    }
  }
};

KResult Pack(const KUInt8* arBits, KUInt16 width, KUInt16 height, KERecordBlock* pBlock) {
  K_TRY(pBlock->Allocate(width, height));
  for (KUInt8& byte : pBlock->own)
    for (KInt32 i = 0; i < 8; i++) byte = KUInt8(byte << 1 | *arBits++);
  return 0;
}

}  // namespace

KResult KEIrisCheckCodeSize(const KEIrisExtractParams& params) {
  const KInt32 width = params.width, height = params.height;
  K_VALID(width == columnCount, width);
  K_VALID(height == rowCount, height);
  return 0;
}

KResult KEIrisEncode(const KUInt16* arSamples, KUInt8* arMask, const KEIrisExtractParams& params,
                     HKERecord hRecord) {
  K_NOT_NULL(arSamples);
  K_NOT_NULL(arMask);
  K_NOT_NULL(hRecord);
  K_TRY(KEIrisCheckCodeSize(params));
  Bits bits;
  const Responses toEdges(edges, arSamples), toLines(lines, arSamples);
  toEdges.MaskOutliers(arMask);
  toLines.MaskOutliers(arMask);
  bits.Set(0, toEdges);
  bits.Set(1, toLines);
  bits.SetHalf(toLines);
  for (const KUInt8 mark : {kEIrisCovered, kEIrisOutside})
    K_TRY(KImageDilateBits(columnCount, rowCount, arMask, nullptr, 2, mark));
  bits.Randomize(arSamples, arMask);

  KERecordBlock full;
  K_TRY(Pack(bits.full[0][0], KEFullCode::width, KEFullCode::height, &full));
  KERecordBlock other;
  if (params.templateSize == KTemplateSize::Compact) {
    K_TRY(KERecordFullToCompact(&full, &other));
    return hRecord->AddBlock(std::move(other));
  }
  K_TRY(Pack(bits.half[0], KEHalfCode::width, KEHalfCode::height, &other));
  K_TRY(hRecord->AddBlock(std::move(full)));
  return hRecord->AddBlock(std::move(other));
}
