// Bits of coded pixels in memory, the highest of each byte first. After their end come zeros.

#pragma once

#include <algorithm>
#include <cstring>
#include <span>

#include "core/base/KBytes.h"

class KMemoryBits {
 public:
  explicit KMemoryBits(std::span<const KUInt8> data) : p(data.data()), end(p + data.size()) {}

  void Fill() {  // what Peek and Skip can take in all until the next call: 32 bits
    if (count >= 32) return;
    if (end - p < 8) return FillBytes();
    KUInt64 next;
    std::memcpy(&next, p, sizeof next);
    word |= KSwapByteOrder(next) >> count;
    p += (63 - count) / 8;
    count |= 56;
  }
  KUInt32 Peek(KInt32 size) const { return KUInt32(word >> (64 - size)); }
  void Skip(KInt32 size) {
    word <<= size;
    count -= size;
  }

  bool Has(KInt32 size) const { return count >= size; }  // after Fill

 private:
  void FillBytes() {
    for (count = std::max(count, 0); p < end && count <= 56; count += 8)
      word |= KUInt64(*p++) << (56 - count);
  }

  const KUInt8 *p, *end;
  KUInt64 word = 0;
  KInt32 count = 0;  // of the bits in it
};
