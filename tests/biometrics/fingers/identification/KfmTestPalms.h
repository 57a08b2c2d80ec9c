// Palms of random minutiae, and other impressions of them.

#pragma once

#include "tests/biometrics/model/Records.h"

inline KRef<KFRecord> KfmTestPalm(KUInt32 seed, KInt32 count,
                                  KFPosition position = KFPosition::RightFullPalm) {
  KRef<KFRecord> record = NewRecord(true);
  record->ridgeCountsType = KFRidgeCountsType::EightNeighborsWithIndexes;
  record->minutiaFormat = KFMinutiaFormat::HasCurvature | KFMinutiaFormat::HasG;
  record->position = position;
  std::mt19937 random(seed);
  for (KInt32 i = 0; i < count; i++) {
    KFMinutia minutia = RandomMinutia(random, 2500, 2500);
    minutia.x = KUInt16(minutia.x + 700);  // beyond what finger minutiae can reach
    minutia.y = KUInt16(minutia.y + 700);
    minutia.g = KUInt8(60 + random() % 20);
    minutia.curvature = KUInt8(random() % 20);
    EXPECT_EQ(record->subRecords[0]->Add(minutia), 0);
  }
  EXPECT_EQ(KFSubRecordResetMinutiaNeighbors(record->subRecords[0], true), 0);
  return record;
}

// Shifted, with every fifth minutia gone and the others a little elsewhere.
inline KRef<KFRecord> KfmTestPalmAgain(const KRef<KFRecord>& palm) {
  KRef<KFRecord> again = NewRecord(true);
  again->ridgeCountsType = palm->ridgeCountsType;
  again->minutiaFormat = palm->minutiaFormat;
  again->position = palm->position;
  std::mt19937 random(1);
  for (KInt32 i = 0; i < palm->subRecords[0]->minutiae.count; i++) {
    KFMinutia minutia = palm->subRecords[0]->minutiae[i];
    minutia.x = KUInt16(minutia.x + 30 + random() % 5);
    minutia.y = KUInt16(minutia.y - 20 + random() % 5);
    minutia.angle = KUInt8(minutia.angle + random() % 7);
    if (i % 5 != 0) EXPECT_EQ(again->subRecords[0]->Add(minutia), 0);
  }
  EXPECT_EQ(KFSubRecordResetMinutiaNeighbors(again->subRecords[0], true), 0);
  return again;
}
