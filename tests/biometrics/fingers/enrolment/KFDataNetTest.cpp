#include "biometrics/fingers/enrolment/KFDataNet.h"

#include <set>

#include "tests/biometrics/fingers/enrolment/KFTestModels.h"
#include "tests/biometrics/model/Records.h"

namespace {

// Each cell of 32 x 32 pixels has in its first row what it says of a point: its offsets, the scores of the
// five classes, and four directions.
NetWriter DataNet() {
  NetWriter net({1, 1, 64, 64});
  std::vector<KFTestOutput> pixels;
  for (KInt32 i = 0; i < 64; i++) pixels.push_back({i, 1, -0.5f});
  KFTestAddLayer(net, 8, pixels);
  KFTestAddLayer(net, 32, {{0, 4, 0}, {1, 4, 0}});
  KFTestAddLayer(net, 32, {{2, 6, 0}, {3, 6, 0}, {4, 6, 0}, {5, 6, 0}, {6, 6, 0}});
  for (KInt32 i = 7; i < 11; i++) KFTestAddLayer(net, 32, {{i, 1, 0}});
  return net;
}

void Paint(KImage& image, KInt32 pointClass, KUInt32 x, KUInt32 y, KUInt8 angle, double share = 1) {
  KUInt8* pCell = image.Row(y / 32 * 32) + x / 32 * 32;
  pCell[0] = KUInt8(std::lround(x % 32 / 40.0 * 255));
  pCell[1] = KUInt8(std::lround(y % 32 / 40.0 * 255));
  std::fill_n(pCell + 2, 5, 0);
  pCell[2 + pointClass] = KUInt8(255 * share);
  for (KInt32 i = 7; i < 11; i++) pCell[i] = KUInt8(angle + 40 * (i % 4));
}

}  // namespace

TEST(KFDataNetTest, GivesTheBinaryImageAndSingularPoints) {
  KFTestModels models;
  const KRef<KFRecord> record = NewRecord();
  KRef<KImage> image = KFTestNewImage(301, 203, 500), binary;
  K_FAILS("-10 Fingers model file is missing", KFExtractDataNet(image, binary.Out(), record, true, 0, 0));
  models.Add("fingers/extract/data", 0x200, DataNet());

  for (KUInt32 y = 0; y < 203; y++)
    for (KUInt32 x = 0; x < 301; x++) image->Row(y)[x] = KUInt8(x * 7 + y * 3);
  for (KUInt32 y = 0; y < 203; y += 32)
    for (KUInt32 x = 0; x < 301; x += 32) Paint(*image, 0, x, y, 0);
  Paint(*image, 1, 60, 60, 10);
  Paint(*image, 1, 70, 60, 10, 0.9);  // one with the former
  Paint(*image, 1, 160, 60, 100);
  Paint(*image, 1, 160, 80, 110, 0.8);  // near, and of the same direction
  Paint(*image, 1, 20, 130, 100);
  Paint(*image, 1, 40, 130, 180, 0.8);  // of another one
  Paint(*image, 3, 250, 20, 0);
  Paint(*image, 2, 200, 150, 0);
  K_OK(KFExtractDataNet(image, binary.Out(), record, true, 100, 200));
  for (KUInt32 y = 0; y < 203; y++)
    for (KUInt32 x = 0; x < 301; x++)
      ASSERT_EQ(binary->Row(y)[x], image->Row(y)[x] > 127 ? 255 : 0) << x << " " << y;
  std::set<std::pair<KInt32, KInt32>> cores;
  for (const KFCore& core : record->cores) cores.emplace(core.x - 100, core.y - 200);
  EXPECT_EQ(cores, (std::set<std::pair<KInt32, KInt32>>{{65, 60}, {160, 60}, {20, 130}, {40, 130}}));
  ASSERT_EQ(record->deltas.count, 1);
  EXPECT_EQ(record->deltas[0].x, 300);
  EXPECT_EQ(record->deltas[0].y, 350);
  EXPECT_LT(record->deltas[0].angle1, record->deltas[0].angle2);

  K_OK(KFExtractDataNet(KFTestNewImage(600, 400, 1000), binary.Out(), record, false, 0, 0));
  EXPECT_EQ(binary->width, 600u);
  EXPECT_EQ(binary->horzResolution, 1000);
  K_OK(KFExtractDataNet(KFTestNewImage(31, 400, 500, 99), binary.Out(), record, true, 0, 0));
  EXPECT_EQ(binary->Row(20)[20], 99);
}

TEST(KFDataNetTest, KeepsNoMorePointsThanRecordsHold) {
  KFTestModels models;
  models.Add("fingers/extract/data", 0x200, DataNet());
  const KRef<KFRecord> record = NewRecord();
  KRef<KImage> image = KFTestNewImage(480, 480, 500), binary;
  for (KUInt32 y = 0; y < 480; y += 32)
    for (KUInt32 x = 0; x < 480; x += 32) Paint(*image, 1, x + 9, y + 9, 0);
  K_OK(KFExtractDataNet(image, binary.Out(), record, true, 0, 0));
  EXPECT_EQ(record->cores.count, 15);
  Save(record);
}
