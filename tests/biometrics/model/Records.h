// Records for tests.

#pragma once

#include <algorithm>
#include <random>
#include <vector>

#include "biometrics/model/KFRecord.h"
#include "core/services/streams/KObjectSaving.h"
#include "tests/KTest.h"

using Bytes = std::vector<KUInt8>;

inline Bytes Save(HKObject hObject, KUInt32 flags = 0) {
  KRef<KBuffer> buffer;
  EXPECT_TRUE(KTestSucceeded("saving", KObjectSaveToMemoryN(hObject, flags, buffer.Out())));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

template <class T>  // `create` is KFRecordCreateFromMemory or the like
KRef<T> LoadWith(KResult (*create)(const void*, KSizeType, KUInt32, KSizeType*, T**), const Bytes& bytes,
                 KUInt32 flags = 0) {
  KRef<T> loaded;
  KSizeType size;
  EXPECT_TRUE(KTestSucceeded("loading", create(bytes.data(), bytes.size(), flags, &size, loaded.Out())));
  EXPECT_EQ(size, bytes.size());
  return loaded;
}

// Cut short at each length, and with each bit turned.
template <class Use>
void ForEachDamage(const Bytes& bytes, Use use) {
  for (KSizeType size = 0; size < bytes.size(); size++)
    use(Bytes(bytes.begin(), bytes.begin() + KSSizeType(size)));
  for (KSizeType bit = 0; bit < bytes.size() * 8; bit++) {
    Bytes damaged = bytes;
    damaged[bit / 8] ^= KUInt8(1 << bit % 8);
    use(damaged);
  }
}

inline KRef<KFRecord> NewRecord(bool isPalm = false, KUInt32 flags = 0) {
  KRef<KFRecord> record;
  EXPECT_TRUE(KTestSucceeded(
      "KFRecordCreateEx",
      KFRecordCreateEx(isPalm, isPalm ? 4000 : 500, isPalm ? 4000 : 600, 500, 500, flags, record.Out())));
  return record;
}

inline KFMinutia RandomMinutia(std::mt19937& random, KInt32 width, KInt32 height) {
  const auto below = [&](KInt32 limit) { return KInt32(random() % KUInt32(limit)); };
  return {.x = KUInt16(below(width)),
          .y = KUInt16(below(height)),
          .type = KFMinutiaType(1 + below(2)),
          .angle = KUInt8(below(256)),
          .quality = KUInt8(below(101)),
          .curvature = KUInt8(below(256)),
          .g = KUInt8(below(256))};
}

// Without neighbours: they follow from the record's type when they are asked for.
inline void AddRandomMinutiae(KFSubRecord& subRecord, KInt32 count, KInt32 width, KInt32 height,
                              KUInt32 seed = 1) {
  std::mt19937 random(seed);
  for (KInt32 i = 0; i < count; i++) ASSERT_EQ(subRecord.Add(RandomMinutia(random, width, height)), 0);
}
