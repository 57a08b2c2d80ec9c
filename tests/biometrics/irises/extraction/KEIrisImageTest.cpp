/*
 * Checks how images of an eye are cut and masked for each type, and how eyelids are drawn into a
 * mask. EyeAt makes an even grey image with round boundaries, so the expected rectangles and greys
 * follow from the centre and radius. Make runs the creation and keeps status, rectangle and image
 * together. FlatLids sets level lids as parts of a region, both for masked images and for drawing.
 */
#include "biometrics/irises/extraction/KEIrisImage.h"

#include "biometrics/irises/segmentation/KEIrisEyelids.h"
#include "media/image/KImageCopy.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

struct Made {
  KBiometricStatus status = KBiometricStatus::None;
  KRect rect;
  KRef<KImage> image;
};

// Expects success in every case; an eye that can't be cut shows in the status and the empty image.
Made Make(const KEyeImage& eye, KEImageType type, const KEIrisCreateParams& params = {}) {
  Made made;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KEIrisCreateImage(params, type, eye.image, eye.eye, &made.status,
                                                        &made.rect, made.image.Out()));
  return made;
}

KEyeImage EyeAt(KSingle x, KSingle y, KSingle radius, KUInt32 width = 640, KUInt32 height = 480) {
  KEyeImage eye;
  eye.image = ImageOf(std::vector<KUInt8>(width * height, 77), width);
  for (KInt32 i = 0; i < kEIrisPointCount; i++) {
    const KPointF p = KPolarToCartesian(radius, KSingle(-i), 1, 360.0f / kEIrisPointCount);
    eye.eye.outer[i] = {x + p.x, y + p.y};
    // The pupil has a third of the iris radius and the same centre.
    eye.eye.inner[i] = {x + p.x / 3, y + p.y / 3};
  }
  return eye;
}

KEIrisEyelids FlatLids(const KRectF& region, KSingle upper, KSingle lower) {  // in parts of the region
  KEIrisEyelids lids;
  lids.region = region;
  lids.upper[0] = upper;
  lids.lower[0] = lower;
  return lids;
}

}  // namespace

TEST(KEIrisImageTest, AreCutAsTheTypeSays) {
  EXPECT_EQ(Make(EyeAt(200, 200, 100), KEImageType::Uncropped).rect, KRect(0, 0, 640, 480));

  // The usual size: round the iris, within the image, or with filled margins to all sides.
  EXPECT_EQ(Make(EyeAt(600, 300, 100, 1000, 500), KEImageType::Vga).rect, KRect(280, 20, 640, 480));
  EXPECT_EQ(Make(EyeAt(100, 300, 50, 1000, 500), KEImageType::Vga).rect.x, 0);
  const Made small = Make(EyeAt(300, 200, 100, 600, 400), KEImageType::Vga);
  // An image of 600 x 400 is too small, so it is centred: 20 columns at each side and 40 rows
  // above and below are filled with 128. The last source pixel is at row 439, column 619.
  EXPECT_EQ(small.rect, KRect(-20, -40, 640, 480));
  EXPECT_EQ(small.image->Row(39)[320], 128);
  EXPECT_EQ(small.image->Row(40)[19], 128);
  EXPECT_EQ(small.image->Row(40)[20], 77);
  EXPECT_EQ(small.image->Row(439)[619], 77);
  EXPECT_EQ(small.image->Row(439)[620], 128);

  const Made cropped = Make(EyeAt(320, 240, 100), KEImageType::Cropped);
  // The margin is 60 at the sides and 20 above and below, for a radius of 100. Both ends count:
  // columns 160 to 480 are 321.
  EXPECT_EQ(cropped.rect, KRect(160, 120, 321, 241));
  EXPECT_EQ(cropped.image->width, 321u);
  // 540 + 160 is beyond the last column, and this type has no filled margins.
  const Made outside = Make(EyeAt(540, 240, 100), KEImageType::Cropped);
  EXPECT_EQ(outside.status, KBiometricStatus::BadPosition);
  EXPECT_FALSE(outside.image);
}

TEST(KEIrisImageTest, MaskedOnesShowOnlyTheIris) {
  KEyeImage eye = EyeAt(320, 240, 100);
  eye.eye.eyelids = FlatLids({160, 120, 320, 240}, 0.25f, 0.75f);  // from row 180 to row 300
  KEIrisCreateParams params{.scleraMaskValue = 200};
  const Made made = Make(eye, KEImageType::CroppedAndMasked, params);
  // Takes places in the source image; the cut starts at rect, so that has to be subtracted.
  const auto greyAt = [&](KInt32 x, KInt32 y) {
    return made.image->Row(KUInt32(y - made.rect.y))[x - made.rect.x];
  };
  EXPECT_EQ(greyAt(320, 240), 77);
  EXPECT_EQ(greyAt(320, 170), 128);
  EXPECT_EQ(greyAt(320, 310), 128);
  // 115 from the centre and so outside the iris of radius 100, between the lids: the sclera value
  // applies.
  EXPECT_EQ(greyAt(435, 240), 200);
  EXPECT_GT(greyAt(320, 180), 77);  // no hard edge
  EXPECT_LT(greyAt(320, 180), 128);
  // A lower lid value that differs from the upper one is refused.
  params.lowerEyelidMaskValue = 100;
  KBiometricStatus status;
  KRect rect;
  KRef<KImage> image;
  K_FAILS("-10 pCreate is invalid (pCreate)",
          KEIrisCreateImage(params, KEImageType::CroppedAndMasked, eye.image, eye.eye, &status, &rect,
                            image.Out()));
  K_FAILS("-10 type is invalid (type)",
          KEIrisCreateImage(params, KEImageType(5), eye.image, eye.eye, &status, &rect, image.Out()));
}

TEST(KEIrisImageTest, LidsAreDrawnWhereTheyAre) {
  const auto marked = [](const KEIrisEyelids& lids) {
    KRef<KImage> mask = ImageOf(std::vector<KUInt8>(100 * 100, 1), 100);
    EXPECT_EQ(KEIrisDrawEyelids(lids, 2, mask), 0);
    return mask;
  };
  const KRef<KImage> open = marked(FlatLids({20, 20, 60, 60}, 0.5f, 0.75f));
  // The lids lie at 20 + 0.5 x 60 = 50 and 20 + 0.75 x 60 = 65, so rows 50 to 64 stay open. They
  // go on to the image borders, beyond the region's columns.
  EXPECT_EQ(open->Row(49)[5], 2);
  EXPECT_EQ(open->Row(50)[5], 1);
  EXPECT_EQ(open->Row(64)[99], 1);
  EXPECT_EQ(open->Row(65)[99], 2);
  const KRef<KImage> closed = marked(FlatLids({20, 20, 60, 60}, 0.75f, 0.5f));
  // The upper lid is below the lower one, so the eye is closed and the whole column is marked.
  for (KUInt32 y = 0; y < 100; y++) EXPECT_EQ(closed->Row(y)[50], 2);
  // Lids that were not found mark nothing.
  EXPECT_EQ(marked({})->Row(0)[0], 1);

  // Of an eye that is turned by a quarter, the upper lid is on the right of the image.
  KEIrisEyelids turned = FlatLids({0, 0, 60, 40}, 0.25f, 1);
  // The region is 40 high with its middle at the iris centre. The upper lid at 0.25 x 40 = 10 is
  // 10 above that middle, which the turn puts at column 60. The region's width of 60 now runs
  // along the rows, from 20 to 80.
  turned.irisCentre = {50, 50};
  turned.rotation = 90;
  const KRef<KImage> mask = marked(turned);
  EXPECT_EQ(mask->Row(50)[50], 1);
  EXPECT_EQ(mask->Row(50)[58], 1);
  EXPECT_EQ(mask->Row(50)[62], 2);  // more than 10 above the middle
  EXPECT_EQ(mask->Row(50)[35], 1);
  EXPECT_EQ(mask->Row(50)[25], 2);  // out of the region
  EXPECT_EQ(mask->Row(25)[50], 1);
  EXPECT_EQ(mask->Row(15)[50], 2);
}
