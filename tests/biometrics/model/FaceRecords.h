// Face records for tests.

#pragma once

#include <cmath>

#include "biometrics/model/KLRecordStorage.h"
#include "core/base/KRandom.h"
#include "tests/biometrics/model/Records.h"

// Divides by the Euclidean length, so {3, 4} with the sum 25 is scaled by 0.2 to {0.6, 0.8}. At
// least one value must differ from zero, since the scale is one over that length.
inline void Normalize(std::vector<KSingle>& values) {
  KSingle sum = 0;
  for (const KSingle value : values) sum += value * value;
  const KSingle scale = 1 / std::sqrt(sum);
  for (KSingle& value : values) value *= scale;
}

inline std::vector<KSingle> RandomFeatures(KUInt64* pRandom, KSizeType count = 512) {
  std::vector<KSingle> values(count);
  for (KSingle& value : values) value = KRandomNextLcg64Single(pRandom) - 0.5f;
  Normalize(values);
  return values;
}

// Of the same face in another picture: at strength 1 there is as much noise as there is face.
inline std::vector<KSingle> Noisy(std::vector<KSingle> features, KUInt64* pRandom, KSingle strength) {
  // The noise has length 1 as well, so for features of length 1 the strength is the ratio of noise
  // to face. Random directions in 512 dimensions are nearly at right angles, so strength 1 leaves
  // a cosine near 1 / sqrt(2), about 0.71.
  const std::vector<KSingle> noise = RandomFeatures(pRandom, features.size());
  for (KSizeType i = 0; i < features.size(); i++) features[i] += strength * noise[i];
  Normalize(features);
  return features;
}

inline KRef<KLRecord> NewFaceRecord(std::span<const KSingle> features, KUInt16 formatVersion = 0x200,
                                    KUInt8 modelMajor = 6) {
  KRef<KLRecord> record;
  // EXPECT and not ASSERT, because a failing ASSERT of GoogleTest returns without a value and so
  // needs a void function.
  EXPECT_TRUE(KTestSucceeded("KLRecordCreateEx", KLRecordCreateEx(0, record.Out())));
  record->quality = 70;
  record->cbeffProductType = 0x307;
  record->eyeDistance = 60;
  EXPECT_EQ(record->AddFeatures(formatVersion, modelMajor, features), 0);
  return record;
}

inline KRef<KLRecord> Compact(HKLRecord hRecord, KTemplateSize size = KTemplateSize::Compact) {
  KRef<KLRecord> compact;
  EXPECT_TRUE(
      KTestSucceeded("KLRecordConvertSize", KLRecordConvertSize(hRecord, size, 0, true, compact.Out())));
  return compact;
}
