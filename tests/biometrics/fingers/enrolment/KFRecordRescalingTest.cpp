#include "biometrics/fingers/enrolment/KFRecordRescaling.h"

#include <cmath>
#include <set>

#include "tests/biometrics/model/Records.h"

namespace {

KRef<KFRecord> RecordWith(std::initializer_list<KFMinutia> minutiae) {
  const KRef<KFRecord> record = NewRecord();
  for (const KFMinutia& m : minutiae) EXPECT_EQ(record->subRecords[0]->Add(m), 0);
  return record;
}

}  // namespace

TEST(KFRecordRescalingTest, MovesAllFeatures) {
  const KRef<KFRecord> record = RecordWith({{.x = 100, .y = 11}, {.x = 3, .y = 400}});
  K_OK(record->cores.Add({10, 20}));
  K_OK(record->deltas.Add({30, 40}));
  K_OK(record->doubleCores.Add({65000, 0}));
  K_OK(KFRecordRescale(record, {.srcHorz = 250, .srcVert = 1000, .offsetX = 5, .offsetY = -3}));
  const KListOf<KFMinutia>& minutiae = record->subRecords[0]->minutiae;
  EXPECT_EQ(minutiae[0].x, 205);
  EXPECT_EQ(minutiae[0].y, 3);  // 5.5 is rounded up
  EXPECT_EQ(minutiae[1].x, 11);
  EXPECT_EQ(minutiae[1].y, 197);
  EXPECT_EQ(record->cores[0].x, 25);
  EXPECT_EQ(record->deltas[0].y, 17);
  EXPECT_EQ(record->doubleCores[0].x, 65535);  // what doesn't fit is clamped
  EXPECT_EQ(record->doubleCores[0].y, 0);

  K_FAILS("-12 mode is out of range (mode)", KFRecordRescale(record, {.mode = 9}));
  K_FAILS("-12 resolution is out of range (resolution)", KFRecordRescale(record, {.srcVert = 0}));
  EXPECT_EQ(minutiae[0].x, 205);
}

TEST(KFRecordRescalingTest, SpreadsWhatRoundingLoses) {
  for (KInt32 mode = 0; mode <= 8; mode++) {
    SCOPED_TRACE(mode);
    const KRef<KFRecord> record = NewRecord();
    AddRandomMinutiae(*record->subRecords[0], 200, 400, 400);
    KListOf<KFMinutia> old;
    K_OK(old.CopyFrom(record->subRecords[0]->minutiae));
    K_OK(KFRecordRescale(record,
                         {.srcHorz = 385, .srcVert = 385, .mode = mode, .seedX = 12345, .seedY = 999}));
    std::set<KInt32> shifts;
    for (KInt32 i = 0; i < old.count; i++) {
      const double exact = old[i].x * 500 / 385.0, shift = record->subRecords[0]->minutiae[i].x - exact;
      EXPECT_GT(shift, mode == 0 ? -0.51 : mode <= 4 ? -1 : -1.8);
      EXPECT_LT(shift, mode == 0 ? 0.51 : mode <= 4 ? 1.3 : 1.8);
      shifts.insert(KInt32(std::floor(shift * 100)));
    }
    EXPECT_GT(shifts.size(), 50u);
  }
}

TEST(KFRecordRescalingTest, RandomNumbersAreAlwaysTheSame) {
  KUInt32 state = 0;
  EXPECT_EQ(KFRandomNext(&state), 38);
  EXPECT_EQ(state, 2531011u);

  KRef<KImage> image;
  K_OK(KImageCreate(kpfGrayscale8U, 4, 2, 0, 0, image.Out()));
  for (KUInt32 i = 0; i < 8; i++) image->Row(i / 4)[i % 4] = KUInt8(i + 1);
  KUInt32 seeds[3];
  K_OK(KFImageSeeds(image, seeds, 3));
  // The first row gives {1 * 128 + 4, 2, 3}, and 132 % 3 is where the next one begins.
  EXPECT_EQ(seeds[0], (132u * 128 + 5) * 128 + 8);
  EXPECT_EQ(seeds[1], 2u * 128 + 6);
  EXPECT_EQ(seeds[2], 3u * 128 + 7);
  K_FAILS("-10 seedsCnt is even (seedsCnt)", KFImageSeeds(image, seeds, 2));
  K_FAILS("-12 seedsCnt is less than one (seedsCnt)", KFImageSeeds(image, seeds, 0));
}
