#include "biometrics/irises/matching/KemBitCounts.h"

#include <cstring>

#include "core/base/KVectorised.h"

namespace {

template <KSizeType size>
using Words [[gnu::vector_size(size)]] = KUInt64;

constexpr KUInt64 everyByte = 0x0101010101010101;

template <class T>
[[gnu::always_inline]] inline void Load(const KUInt8* p, T& value) {
  std::memcpy(&value, p, sizeof value);
}

template <class T>
[[gnu::always_inline]] inline void AddBitsOfBytes(T bits, T& sums) {
  bits -= bits >> 1 & 0x55 * everyByte;
  bits = (bits & 0x33 * everyByte) + (bits >> 2 & 0x33 * everyByte);
  sums += (bits + (bits >> 4)) & 0x0F * everyByte;
}

}  // namespace

K_VECTORISED void KemCountByteDifferences(const KUInt8* pRows1, const KUInt8* pRows2, KInt32 rowCount,
                                          KUInt8* arCounts) {
  using Row = Words<16>;
  Row sums{};
  for (KInt32 i = 0; i < rowCount; i++) {
    Row a, b;
    Load(pRows1 + i * sizeof a, a);
    Load(pRows2 + i * sizeof b, b);
    AddBitsOfBytes(Row(a ^ b), sums);
  }
  std::memcpy(arCounts, &sums, sizeof sums);
}

K_VECTORISED void KemCountGroupDifferences(const KUInt8* pRows1, const KUInt8* pRows2, KInt32 rowCount,
                                           KUInt32* arCounts) {
  using Half = Words<32>;
  constexpr KInt32 mostRows = 16;  // so that the sums of all groups' pairs fit into two bytes
  constexpr KUInt64 evenBytes = 0x00FF00FF00FF00FF, evenPairs = 0x0000FFFF0000FFFF;
  Half groups[2] = {};
  for (KInt32 first = 0; first < rowCount; first += mostRows) {
    Half bytes[2] = {};
    for (KInt32 i = first; i < rowCount && i < first + mostRows; i++)
      for (KInt32 k = 0; k < 2; k++) {
        Half a, b;
        Load(pRows1 + (2 * i + k) * KInt32(sizeof a), a);
        Load(pRows2 + (2 * i + k) * KInt32(sizeof b), b);
        AddBitsOfBytes(Half(a ^ b), bytes[k]);
      }
    for (KInt32 k = 0; k < 2; k++) {
      const Half pairs = (bytes[k] & evenBytes) + (bytes[k] >> 8 & evenBytes);
      groups[k] += (pairs & evenPairs) + (pairs >> 16 & evenPairs);
    }
  }
  std::memcpy(arCounts, groups, sizeof groups);
}
