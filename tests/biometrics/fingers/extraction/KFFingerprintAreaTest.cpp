/*
 * Checks the way from a source image to a work image and back: finding the part with texture,
 * limiting its size, scaling it, writing a result back, and moving positions found in the work
 * image into record coordinates. Images are computed from formulas, so expected rectangles and
 * pixels follow from the same formula. Most checks go through a view that shares the pixels of the
 * image behind it.
 */
#include "biometrics/fingers/extraction/KFFingerprintArea.h"

#include "tests/biometrics/fingers/pixels/KFTestImage.h"

namespace {

// The view holds a pointer into image, with rows Width() bytes apart, so image must outlive it and
// writes through the view land in image.
KFSourceImage SourceOf(KFWorkImage& image) {
  return {image.begin(), KSizeType(image.Width()), image.Width(), image.Height()};
}

KFWorkImage Scaled(KFWorkImage& image, KInt32 width, KInt32 height) {
  KFWorkImage result = KFTestImageOf(width, height, 0);
  EXPECT_EQ(KFCopyRegionToWorkImage(SourceOf(image), result), 0);
  return result;
}

}  // namespace

TEST(KFFingerprintAreaTest, LocatesTexture) {
  // Texture runs from 0 to 210 in steps of 30 over columns 20 to 59 and rows 10 to 69. The
  // surroundings only drift from 200 to 208, which must not count as texture.
  KFWorkImage image = KFTestImage(90, 80, [](KInt32 x, KInt32 y) {
    return x >= 20 && x < 60 && y >= 10 && y < 70 ? (x + y) % 8 * 30 : 200 + x / 10;
  });
  EXPECT_EQ(KFLocateFingerprintArea(SourceOf(image), 50), (KRect{20, 10, 40, 60}));
  // Uniform rows or columns, and nothing at all: no texture is left in one of the directions.
  for (const KRect factors : {KRect{0, 0}, {1, 0}, {0, 1}}) {
    KFWorkImage plain = KFTestImage(
        40, 30, [&](KInt32 x, KInt32 y) { return 128 + x % 2 * 90 * factors.x + y % 2 * 90 * factors.y; });
    EXPECT_EQ(KFLocateFingerprintArea(SourceOf(plain), 50), KRect{});
  }
}

TEST(KFFingerprintAreaTest, LimitsTheAreaToTheMostTexture) {
  KFWorkImage image = KFTestImage(200, 150, [](KInt32 x, KInt32 y) {
    return x >= 110 && y >= 60 && y < 130 ? (x / 3 + y / 4) % 3 * 80 : 9;
  });
  KRect area;
  K_OK(KFLimitArea(SourceOf(image), K_INT_MAX, K_INT_MAX, &area));
  EXPECT_EQ(area, (KRect{0, 0, 200, 150}));
  K_OK(KFLimitArea(SourceOf(image), 190, 140, &area));  // close enough: the middle
  EXPECT_EQ(area, (KRect{5, 5, 190, 140}));
  K_OK(KFLimitArea(SourceOf(image), 80, 60, &area));
  // The sides may differ a little from 80 and 60, so only their product is held near 4800. The
  // bounds below keep the area about the texture, which starts at column 110 and row 60.
  EXPECT_NEAR(area.width * area.height, 4800, 300);
  EXPECT_GT(area.x, 100);
  EXPECT_GT(area.y, 50);
  EXPECT_LE(area.x + area.width, 200);
  EXPECT_LE(area.y + area.height, 140);
  K_OK(KFLimitArea({image.begin(), 200, 100, 12}, 20, 12, &area));  // too low to search in
  EXPECT_EQ(area, (KRect{40, 0, 20, 12}));
  K_OK(KFLimitArea({image.begin(), 200, 0, 0}, K_INT_MAX, K_INT_MAX, &area));
  EXPECT_EQ(area, KRect{});
}

TEST(KFFingerprintAreaTest, FindsTheBestWindow) {
  const KInt32 cells[] = {
      1, 2, 0, 0, 9,  //
      0, 3, 4, 0, 9,  //
      0, 1, 5, 0, 9,  //
      0, 9, 9, 9, 9,
  };
  KInt64 sum;
  KInt32 column, row;
  // The window at column 1, row 1 holds 3 + 4 + 1 + 5 = 13. Windows that touch the nines would
  // have larger sums, such as 27 in the bottom right corner.
  K_OK(KFFindBestWindow({5, 4, cells}, 2, 2, &sum, &column, &row));
  EXPECT_EQ(sum, 13);  // the last column and the last row are not reached
  EXPECT_EQ(column, 1);
  EXPECT_EQ(row, 1);
}

TEST(KFFingerprintAreaTest, ScalesIntoTheWorkImage) {
  // Both axes have their own ratio and round to nearest: 65535 * 500 / 1000 = 32767.5 becomes
  // 32768, and 300 * 250 / 508 = 147.6 becomes 148.
  EXPECT_EQ(KFScaleRegion({10, 11, 65535, 300}, 1000, 508, 500, 250), (KRect{5, 5, 32768, 148}));

  KFWorkImage noise = KFTestNoise(12, 10);
  const KFWorkImage same = Scaled(noise, 12, 10), half = Scaled(noise, 6, 5), other = Scaled(noise, 9, 10);
  EXPECT_TRUE(KFTestEquals(same, [&](KInt32 x, KInt32 y) { return noise[y][x]; }));
  EXPECT_TRUE(KFTestEquals(half, [&](KInt32 x, KInt32 y) {
    const KUInt8 *above = noise[2 * y] + 2 * x, *below = noise[2 * y + 1] + 2 * x;
    return (above[0] + above[1] + below[0] + below[1] + 2) / 4;
  }));
  EXPECT_TRUE(KFTestEquals(other, [&](KInt32 x, KInt32 y) {
    // Places are in hundredths of a source pixel. Column 1 lies at 133, so it takes 67 parts of
    // pixel 1 and 33 of pixel 2; a place without a remainder takes the plain mean of two pixels.
    const KInt32 place = x * 12 * 100 / 9, weight = place % 100 ? place % 100 : 50;
    return ((100 - weight) * noise[y][place / 100] + weight * noise[y][place / 100 + 1] + 50) / 100;
  }));

  KFWorkImage tiny = KFTestImage(2, 2, [](KInt32 x, KInt32 y) { return 100 * x + 50 * y; });
  EXPECT_TRUE(KFTestEquals(Scaled(tiny, 4, 4), [&](KInt32 x, KInt32 y) { return tiny[y / 2][x / 2]; }));
  KFWorkImage slope = KFTestImage(6, 6, [](KInt32 x, KInt32) { return 40 * x; });
  const KFWorkImage large = Scaled(slope, 12, 12);
  // Columns rise by 20, half the source's step of 40, so values are interpolated here, unlike in
  // the tiny image above, whose pixels are just repeated.
  for (KInt32 x = 2; x < 10; x++) EXPECT_EQ(large[6][x], 20 * x - 30) << x;
}

TEST(KFFingerprintAreaTest, WritesBackAndConvertsToRecordCoordinates) {
  const KFWorkImage work = KFTestImage(3, 2, [](KInt32 x, KInt32 y) { return 10 * y + x; });
  KFWorkImage image = KFTestImageOf(10, 8, 99);
  KFWriteBackWorkImage(work, {2, 1, 6, 4}, SourceOf(image), 255);
  EXPECT_TRUE(KFTestEquals(image, [](KInt32 x, KInt32 y) {
    // Work pixels cover two by two image pixels inside the rectangle: (7, 4) gets 10 * 1 + 2 = 12.
    // The rest becomes 255, so none of the old 99 is left.
    return x < 2 || y < 1 || x >= 8 || y >= 5 ? 255 : 10 * ((y - 1) / 2) + (x - 2) / 2;
  }));

  KRef<KFRecord> record;
  K_OK(KFRecordCreateEx(false, 500, 500, 500, 500, 0, record.Out()));
  const KFWorkPlace full{100, 50, 500, 1000}, half{50, 25, 250, 500};
  K_OK(record->cores.Add({.x = 7, .y = 8}));
  K_OK(record->subRecords[3]->Add({.x = 7, .y = 8}));
  K_OK(record->subRecords[5]->Add({.x = 7, .y = 8}));
  // The core and sub-record 3 go by the full place, sub-record 5 by the half one. Full gives y =
  // (50 + 8) * 500 / 1000 = 29, half gives x = (50 + 7) * 500 / 250 = 114.
  K_OK(KFWorkToRecordCoordinates(record, full, half));
  EXPECT_EQ(record->cores[0], (KFCore{.x = 107, .y = 29}));
  EXPECT_EQ(record->subRecords[3]->minutiae[0], (KFMinutia{.x = 107, .y = 29}));
  EXPECT_EQ(record->subRecords[5]->minutiae[0], (KFMinutia{.x = 114, .y = 33}));

  // The last positions are the last that records can hold, at every resolution.
  for (const KInt32 resolution : {50, 250, 333, 500, 1000, 5000}) {
    const KFWorkPlace place{3, 40, resolution, resolution};
    // This is sum * 500 / resolution, rounded to nearest. X shows that the last position still
    // fits into 2047, Y that one position further would not.
    const auto inRecord = [&](KInt32 sum) { return (sum * 1000 + resolution) / (2 * resolution); };
    EXPECT_LE(inRecord(3 + place.LastX()), 2047) << resolution;
    EXPECT_GT(inRecord(40 + place.LastY() + 1), 2047) << resolution;
  }
  record->subRecords[4] = nullptr;
  K_FAILS("-11 hSubRecord is NULL (hSubRecord)", KFWorkToRecordCoordinates(record, full, half));
}
