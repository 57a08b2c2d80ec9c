// Records for tests.

#pragma once

#include <algorithm>
#include <random>

#include "biometrics/model/KFRecord.h"
#include "tests/KTest.h"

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
