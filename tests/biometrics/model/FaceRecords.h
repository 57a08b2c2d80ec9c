// Face records for tests.

#pragma once

#include <cmath>

#include "biometrics/model/KLRecordStorage.h"
#include "tests/biometrics/model/Records.h"

// A vector of length 1, as a network gives it.
inline std::vector<KSingle> RandomFeatures(std::mt19937& random, KSizeType count = 512) {
  std::normal_distribution<KSingle> normal;
  std::vector<KSingle> values(count);
  KSingle sum = 0;
  for (KSingle& value : values) {
    value = normal(random);
    sum += value * value;
  }
  for (KSingle& value : values) value /= std::sqrt(sum);
  return values;
}

inline KRef<KLRecord> NewFaceRecord(std::span<const KSingle> features, KUInt16 formatVersion = 0x200,
                                    KUInt8 modelMajor = 6) {
  KRef<KLRecord> record;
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
