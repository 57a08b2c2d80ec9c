#include "media/image/KImage.h"

#include <algorithm>
#include <vector>

#include "core/object/KObjectPart.h"
#include "tests/KTest.h"

namespace {

constexpr KPixelFormat separatedRgb8U{0x10303003};

KRef<KBuffer> NewBuffer(KSizeType size) {
  KRef<KBuffer> buffer;
  EXPECT_EQ(KBufferCreate(size, buffer.Out()), 0);
  return buffer;
}

}  // namespace

TEST(KImageTest, ChecksSizes) {
  struct Case {
    KPixelFormat pixelFormat;
    KUInt32 width, height;
    KSizeType stride, expectedStride;
    const char* failure;
  };
  const Case cases[] = {
      {kpfGrayscale8U, 5, 2, 0, 8, nullptr},
      {kpfGrayscale8U, 5, 2, 5, 5, nullptr},
      {kpfGrayscale8U, 5, 2, 4, 0, "-10 stride is less than expected for pixelFormat and width (stride)"},
      {kpfGrayscale1U, 9, 2, 0, 4, nullptr},
      {kpfGrayscale1U, 9, 2, 1, 0, "-10 stride is less than expected for pixelFormat and width (stride)"},
      {kpfRgb8UIndexed4, 3, 2, 0, 4, nullptr},
      {separatedRgb8U, 5, 2, 0, 8, nullptr},
      {KPixelFormat(2), 5, 2, 0, 0, "-10 pixelFormat is invalid (pixelFormat)"},
      {kpfGrayscale8U, 0, 0, 0, 0, "-12 width is zero (width)"},
      {kpfGrayscale8U, 5, 0, 0, 0, "-12 height is zero (height)"},
      {kpfGrayscale8U, 0x10000, 0x10000, 0, 0, "-8 Overflow occurred"},
      {separatedRgb8U, 0x10000, 0x8000, 0, 0, "-8 Overflow occurred"},
      {kpfRgb8U, K_UINT_MAX, K_UINT_MAX, 0, 0, "-8 Overflow occurred"},
  };
  for (const Case& c : cases) {
    KRef<KImage> image;
    const auto create = [&] {
      return KImageCreate(c.pixelFormat, c.width, c.height, c.stride, 0, image.Out());
    };
    if (c.failure) {
      K_FAILS(c.failure, create());
      EXPECT_EQ(image, nullptr);
      continue;
    }
    K_OK(create());
    EXPECT_EQ(image->stride, c.expectedStride) << &c - cases;
    const auto pixels = KBufferBytes(image->planes[image->planeCount - 1]);
    EXPECT_EQ(std::vector(pixels.begin(), pixels.end()), std::vector<KUInt8>(c.expectedStride * c.height));
  }
}

TEST(KImageTest, GivesItsPlanes) {
  KRef<KImage> image;
  K_OK(KImageCreate(separatedRgb8U, 5, 2, 0, 0, image.Out()));
  KInt32 count;
  K_OK(KImageGetPlaneCount(image, &count));
  EXPECT_EQ(count, 3);
  KSizeType planeSize, imageSize;
  K_OK(KImageGetPlaneSize(image, &planeSize));
  K_OK(KImageGetImageSize(image, &imageSize));
  EXPECT_EQ(imageSize, 3 * planeSize);

  void *pixels, *planes[3];
  K_FAILS("-7 hImage contains more than one plane", KImageGetPixels(image, &pixels));
  K_FAILS("-12 index is out of range (index)", KImageGetPlanePtr(image, 3, &pixels));
  K_FAILS("-10 valuesLength is insufficient (valuesLength)", KImageGetPlanePtrs(image, planes, 2));
  EXPECT_EQ(KImageGetPlanePtrs(image, planes, 3), 3);
  EXPECT_EQ(planes[2], image->Row(0, 2));

  HKBuffer* buffers;
  K_OK(KImageGetPlanesEx(image, &buffers, &count));
  EXPECT_EQ(buffers[2]->ptr, planes[2]);
  EXPECT_EQ(buffers[2]->refCount, 2);
  for (KInt32 i = 0; i < count; i++) K_OK(KObjectUnref(buffers[i]));
  KMemoryFree(buffers);

  KRef<KObjectPart> part;
  K_OK(KObjectGetPart(image, "Planes", part.Out()));
  K_OK(KCollectionGetCount(dynamic_cast<HKCollection>(HKObjectPart(part)), &count));
  EXPECT_EQ(count, 3);
}

TEST(KImageTest, ClearsTheEndsOfRows) {
  KRef<KImage> image;
  for (const auto& [pixelFormat, width, cleanBytes] :
       {std::tuple(kpfGrayscale1U, 9u, 3), {kpfGrayscale8U, 5u, 3}, {separatedRgb8U, 7u, 1}}) {
    K_OK(KImageCreate(pixelFormat, width, 100, 0, 0, image.Out()));
    for (const auto& plane : image->planes) std::ranges::fill(KBufferBytes(plane), KUInt8(255));
    image = nullptr;  // the next one gets its memory
    K_OK(KImageCreateUnwritten(pixelFormat, width, 100, 0, image.Out()));
    for (KInt32 plane = 0; plane < image->planeCount; plane++)
      for (KUInt32 y = 0; y < 100; y++)
        for (KInt32 i = 1; i <= cleanBytes; i++) ASSERT_EQ(image->Row(y, plane)[image->stride - i], 0);
  }
}

TEST(KImageTest, TakesBuffersThatAreLargeEnough) {
  for (const KSizeType size : {24 + 5, 24 + 4}) {  // the last row needs no padding
    const KRef<KBuffer> planes[] = {NewBuffer(99), NewBuffer(99), NewBuffer(size)};
    const HKBuffer handles[] = {planes[0], planes[1], planes[2]};
    KRef<KImage> image;
    const auto create = [&](KInt32 planeCount) {
      return KImageCreateEx(separatedRgb8U, 5, 4, 8, KImageRotateFlipType::Rotate90, handles, planeCount,
                            true, 0, image.Out());
    };
    K_FAILS("-10 planeCount do not match pixelFormat (planeCount)", create(2));
    if (size < 24 + 5) {
      K_FAILS(
          "-10 One of arhPlanes elements size is less than expected for pixelFormat, width and height "
          "(arhPlanes)",
          create(3));
      EXPECT_EQ(planes[0]->refCount, 1);
      continue;
    }
    K_OK(create(3));
    EXPECT_EQ(image->Row(3, 2), KBufferBytes(planes[2]).data() + 24);
    EXPECT_EQ(image->info->transform, KImageRotateFlipType::Rotate90);
  }
}

TEST(KImageTest, WrapsMemory) {
  void* pPixels;
  K_OK(KMemoryAlloc(16, &pPixels));
  KRef<KImage> image;
  K_FAILS(
      "-10 One of arhPlanes elements size is less than expected for pixelFormat, width and height "
      "(arhPlanes)",
      KImageCreateFromBuffer(kpfGrayscale8U, 5, 3, 8, pPixels, 16, KMemoryType::Default, 0, image.Out()));
  static_cast<KUInt8*>(pPixels)[8] = 7;  // still the caller's
  K_OK(KImageCreateFromBuffer(kpfGrayscale8U, 5, 2, 8, pPixels, 16, KMemoryType::Default, 0, image.Out()));
  EXPECT_EQ(*image->Row(1), 7);
}

TEST(KImageTest, CopiesData) {
  const KUInt8 rows[] = {1, 2, 3, 9, 9, 4, 5, 6};  // two of 3 pixels, 5 bytes apart
  KRef<KImage> image;
  K_OK(KImageCreateFromData(kpfGrayscale8U, 3, 2, 0, 5, rows, sizeof rows, 0, image.Out()));
  EXPECT_EQ(*reinterpret_cast<KUInt32*>(image->Row(1)), 0x060504u);
  K_FAILS("-10 srcStride is less than expected for srcPixelFormat and srcWidth (srcStride)",
          KImageCreateFromData(kpfGrayscale8U, 3, 2, 0, 2, rows, sizeof rows, 0, image.Out()));
  K_FAILS(
      "-10 One of arSrcPlaneSizes elements is less than expected for srcPixelFormat, srcWidth and srcHeight "
      "(arSrcPlaneSizes)",
      KImageCreateFromData(kpfGrayscale8U, 3, 2, 0, 5, rows, sizeof rows - 1, 0, image.Out()));
  K_FAILS("-10 pixelFormat specifies more than one plane (pixelFormat)",
          KImageCreateFromData(separatedRgb8U, 3, 2, 0, 5, rows, sizeof rows, 0, image.Out()));
}

TEST(KImageTest, RefusesNegativeResolutions) {
  KRef<KImage> image;
  K_OK(KImageCreate(kpfGrayscale8U, 1, 1, 0, 0, image.Out()));
  K_OK(KImageSetHorzResolution(image, 500));
  K_FAILS("-12 value is less than zero (value)", KImageSetHorzResolution(image, -0.5f));
  K_OK(KImageSetVertResolution(image, 0));
  EXPECT_EQ(image->horzResolution, 500);
}

TEST(KImageTest, HasTheRangeOfItsFormatUntilItIsGivenOne) {
  KRef<KImage> image, copy;
  KRef<KArray> value;
  K_OK(KImageCreate(kpfGrayscale16U, 1, 1, 0, 0, image.Out()));
  KUInt32 maximum;
  K_OK(KImageGetMaxValue(image, value.Out()));
  K_OK(KArrayGetUInt32(value, 0, KAttributes::None, nullptr, &maximum));
  EXPECT_EQ(maximum, 65535u);
  const KUInt16 given = 4095;
  K_OK(KValueCreateArray(KUInt16TypeOf, &given, sizeof given, 1, KAttributes::None, value.Out()));
  K_OK(KImageSetMaxValue(image, value));
  K_OK(KImageCreateLike(image, 2, 2, copy.Out()));
  K_OK(KImageGetMaxValue(copy, value.Out()));
  K_OK(KArrayGetUInt32(value, 0, KAttributes::None, nullptr, &maximum));
  EXPECT_EQ(maximum, 4095u);
}

TEST(KImageTest, ChecksPalettes) {
  KRef<KImage> image;
  K_OK(KImageCreate(kpfRgb8UIndexed1, 1, 1, 0, 0, image.Out()));
  EXPECT_EQ(image->paletteLength, 2);
  EXPECT_EQ(KBufferBytes(image->palette)[5], 255);  // black and white, until it is given others
  const KUInt8 colors[6] = {1, 2, 3};
  K_FAILS("-12 paletteLength is out of range (paletteLength)",
          KImageSetPaletteFromMemory(image, colors, sizeof colors, 3));
  K_FAILS("-10 palette size do not match paletteLength and hImage pixel format",
          KImageSetPaletteFromMemory(image, colors, sizeof colors, 1));
  K_OK(KImageSetPaletteFromMemory(image, colors, sizeof colors, 2));
  EXPECT_EQ(KBufferBytes(image->palette)[2], 3);
  K_OK(KImageSetPalette(image, nullptr, 2));
  EXPECT_EQ(KBufferBytes(image->palette)[2], 0);
}
