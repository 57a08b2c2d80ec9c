/*
 * Checks how a segment is cut from its source image and how it reports its place and possible
 * positions. The images have a formula for their pixels, so one value tells where a crop began.
 * Cropping depends on the segment's status and corners, the bounding box on its centre and size.
 */
#include "biometrics/fingers/segmentation/KFSegment.h"

#include "core/object/KType.h"
#include "tests/KTest.h"

namespace {

// The two resolutions differ, so mixing them up would show. Pixels reach 10 * 19 + 29 = 219 and
// fit into a byte.
KRef<KImage> NewSource() {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, 30, 20, 0, 0, image.Out()), 0);
  EXPECT_EQ(KImageSetHorzResolution(image, 500), 0);
  EXPECT_EQ(KImageSetVertResolution(image, 400), 0);
  for (KUInt32 y = 0; y < 20; y++)
    for (KUInt32 x = 0; x < 30; x++) image->Row(y)[x] = KUInt8(10 * y + x);
  return image;
}

}  // namespace

TEST(KFSegmentTest, GivesAWhitePixelWithoutAFinger) {
  const KRef<KImage> source = NewSource();
  KRef<KFSegment> segment;
  K_OK(KCreate(segment.Out()));
  segment->status = KBiometricStatus::ObjectMissing;
  // Both ways to get the image must agree; the corners aren't set because a missing finger has
  // none.
  for (const auto get : {KFSegmentGetImage, KFSegmentCropImage}) {
    KRef<KImage> image;
    K_OK(get(source, 0, segment, image.Out()));
    EXPECT_EQ(image->width, 1u);
    EXPECT_EQ(image->height, 1u);
    EXPECT_EQ(*image->Row(0), 255);
    EXPECT_EQ(image->vertResolution, 400);
  }
}

TEST(KFSegmentTest, CropsOnlyWhatTheImageHas) {
  const KRef<KImage> source = NewSource();
  KRef<KFSegment> segment;
  KRef<KImage> image;
  K_OK(KCreate(segment.Out()));
  segment->status = KBiometricStatus::Ok;
  const auto place = [&](KInt32 left, KInt32 top, KInt32 right, KInt32 bottom) {
    const KPoint corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    std::copy(std::begin(corners), std::end(corners), segment->corners);
  };
  // The right and bottom ends are exclusive and may equal the image's size: the crop is 30 - 3 =
  // 27 wide and 20 - 2 = 18 high.
  place(3, 2, 30, 20);
  K_OK(KFSegmentCropImage(source, 0, segment, image.Out()));
  EXPECT_EQ(image->width, 27u);
  EXPECT_EQ(image->height, 18u);
  // Row 1, column 1 of the crop is row 3, column 4 of the source: 30 + 4.
  EXPECT_EQ(image->Row(1)[1], 34);
  EXPECT_EQ(image->horzResolution, 500);
  // The four numbers serve as left, top, right and bottom here, not as a size. The ends lie one
  // pixel too far right, left or down, and the last one has no width.
  for (const KRect& r : {KRect{3, 2, 31, 20}, {-1, 2, 5, 5}, {3, 2, 5, 21}, {5, 5, 5, 9}}) {
    place(r.x, r.y, r.width, r.height);
    K_FAILS("-10 hSegment is invalid (hSegment)", KFSegmentCropImage(source, 0, segment, image.Out()));
  }
}

TEST(KFSegmentTest, TellsItsPlace) {
  KRef<KFSegment> segment;
  K_OK(KCreate(segment.Out()));
  segment->center = {100, 50};
  segment->size = {41, 30};
  K_OK(segment->possiblePositions.Add(KFPosition::RightThumb));
  K_OK(segment->possiblePositions.Add(KFPosition::LeftThumb));
  KRect box;
  K_OK(KFSegmentGetBoundingRect(segment, &box));
  // Half of the odd width is cut: 100 - 41 / 2 = 80, and 50 - 15 = 35.
  EXPECT_EQ(box, (KRect{80, 35, 41, 30}));
  KFPosition positions[3];
  EXPECT_EQ(KFSegmentGetPossiblePositions(segment, positions, 3), 2);
  EXPECT_EQ(positions[1], KFPosition::LeftThumb);
  // Without an array the call still tells the count.
  EXPECT_EQ(KFSegmentGetPossiblePositions(segment, nullptr, 0), 2);
  K_FAILS("-10 pValue is invalid (pValue)", KFSegmentGetPosition(segment, nullptr));
  // Both arguments are null, and the error names the segment, which is checked first.
  K_FAILS("-11 hSegment is NULL (hSegment)", KFSegmentGetStatus(nullptr, nullptr));
  K_FAILS("-11 pValue is NULL (pValue)", KFSegmentGetOrigin(segment, nullptr));
}
