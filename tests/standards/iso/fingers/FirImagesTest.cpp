#include <bit>
#include <cmath>

#include "tests/standards/iso/fingers/FirTestRecords.h"

namespace {

using enum BdifStandard;
using enum FirImageCompressionAlgorithm;

double MeanDifference(const KImage& a, const KImage& b) {
  double sum = 0;
  for (KUInt32 y = 0; y < a.height; y++)
    for (KUInt32 x = 0; x < a.width; x++) sum += std::abs(a.Row(y)[x] - b.Row(y)[x]);
  return sum / (double(a.width) * a.height);
}

KRef<KImage> Smooth() {  // that lossy formats keep well
  KRef<KImage> image = FirTestImage(130, 120);
  for (KUInt32 y = 0; y < image->height; y++)
    for (KUInt32 x = 0; x < image->width; x++)
      image->Row(y)[x] = KUInt8(128 + 100 * std::sin(x * 0.3) * std::cos(y * 0.2));
  return image;
}

// By the formula, one value at a time.
KUInt32 Stretch(KUInt32 value, KInt32 from, KInt32 to) {
  const KUInt32 maxFrom = (1u << from) - 1, maxTo = (1u << to) - 1;
  return (value * maxTo + maxFrom / 2) / maxFrom;
}

}  // namespace

TEST(FirImagesTest, PicturesComeBackFromEveryEdition) {
  struct Case {
    FirImageCompressionAlgorithm compression;
    double maxDifference;
  };
  const KRef<KImage> image = Smooth();
  for (const BdifEdition& edition : firTestEditions)
    for (const auto& [compression, maxDifference] :
         {Case{NotBitPacked, 0}, Case{BitPacked, 0}, Case{WSQ, 3}, Case{JPEG, 1}, Case{JPEG_2000, 3},
          Case{PNG, 0}, Case{JPEG_2000_Lossless, 0}}) {
      SCOPED_TRACE(FirTestName(edition) << 4 | KUInt32(compression));
      KRef<FIRecord> record, read;
      KRef<KImage> back;
      if (compression == JPEG_2000_Lossless && edition.version != fir20) {
        K_FAILS(edition.version == fir10
                    ? "-10 imageCompressionAlgorithm is invalid (imageCompressionAlgorithm)"
                    : "-5 FirFingerView creation from KImage to the specified image "
                      "compression algorithm is not implemented",
                FirTestCreate(image, edition, compression, 8, record.Out()));
        continue;
      }
      K_OK(FirTestCreate(image, edition, compression, 8, record.Out()));
      const std::vector<KUInt8> bytes = FirTestSave(record);
      K_OK(FirTestRead(bytes, edition.standard, 0, read.Out()));
      EXPECT_EQ(FirTestSave(read), bytes);
      K_OK(FirFingerViewToKImage(FirTestView(read), 0, back.Out()));
      ASSERT_EQ(back->width, image->width);
      ASSERT_EQ(back->height, image->height);
      EXPECT_EQ(back->horzResolution, 500);
      EXPECT_LE(MeanDifference(*back, *image), maxDifference);
    }
}

TEST(FirImagesTest, StoresPixelsOfAnyDepth) {
  for (KInt32 depth = 1; depth <= 16; depth++)
    for (const bool isPacked : {false, true}) {
      SCOPED_TRACE(depth * 10 + isPacked);
      constexpr KUInt32 width = 37, height = 3;
      const KInt32 bits = KInt32(std::bit_ceil(KUInt32(depth)));
      const KRef<KImage> image =
          FirTestImage(width, height, KPixelFormat(0x1001u | KUInt32(std::countr_zero(KUInt32(bits))) << 20));
      KRef<FIRecord> record;
      KRef<KImage> back;
      K_OK(FirTestCreate(image, {Iso, fir20}, isPacked ? BitPacked : NotBitPacked, KUInt8(depth),
                         record.Out()));
      const KInt32 stored = isPacked ? depth : depth <= 8 ? 8 : 16;
      const auto data = KBufferBytes(FirTestView(record)->imageData);
      ASSERT_EQ(data.size(), (width * stored + 7) / 8 * height);
      K_OK(FirFingerViewToKImage(FirTestView(record), 0, back.Out()));
      ASSERT_EQ(back->pixelFormat, image->pixelFormat);

      const auto valueOf = [](const KUInt8* pRow, KInt32 size, KUInt32 x, bool isNative) {
        if (size == 16 && isNative) return KUInt32(pRow[2 * x] | pRow[2 * x + 1] << 8);
        KUInt32 value = 0;
        for (KUInt32 bit = x * size; bit < (x + 1) * size; bit++)
          value = value << 1 | (pRow[bit / 8] >> (7 - bit % 8) & 1);
        return value;
      };
      for (KUInt32 y = 0; y < height; y++)
        for (KUInt32 x = 0; x < width; x++) {
          const KUInt32 value = valueOf(image->Row(y), bits, x, true), wanted = Stretch(value, bits, depth);
          ASSERT_EQ(valueOf(&data[y * data.size() / height], stored, x, false), wanted) << x;
          ASSERT_EQ(valueOf(back->Row(y), bits, x, true), Stretch(wanted, depth, bits)) << x;
        }
    }
}

TEST(FirImagesTest, RefusesImagesThatDoNotFit) {
  const KRef<KImage> image = FirTestImage(100, 100);
  KRef<FIRecord> record;
  KRef<FirFingerView> view;
  K_OK(FirTestCreate(image, {Iso, fir20}, PNG, 8, record.Out()));
  const HFirFingerView hView = FirTestView(record);
  const KRef<KBuffer> data = hView->imageData;

  const KRef<KImage> finer = FirTestImage(50, 50);
  finer->horzResolution = finer->vertResolution = 508;
  K_FAILS("-10 Specified hImage resolution is not equal to FirFingerView resolution",
          FirFingerViewSetImage(hView, 0, finer));
  const KRef<KImage> deeper = FirTestImage(50, 50, kpfGrayscale16U);
  K_FAILS("-10 Specified hImage pixel format is not compatible with FirFingerView settings",
          FirFingerViewSetImage(hView, 0, deeper));
  const KRef<KImage> darker = FirTestImage(50, 50);
  const KUInt8 maxValue = 200;
  KRef<KArray> range;
  K_OK(KValueCreateArray(KUInt8TypeOf, &maxValue, 1, 1, KAttributes::None, range.Out()));
  K_OK(KImageSetMaxValue(darker, range));
  K_FAILS("-10 Specified hImage has non-default min and max values", FirFingerViewSetImage(hView, 0, darker));
  hView->image.compression = WSQ;  // which can't be so small
  const KRef<KImage> tiny = FirTestImage(50, 50);
  K_FAILS("-10 One of image dimensions is too small for WSQ format", FirFingerViewSetImage(hView, 0, tiny));
  EXPECT_EQ(hView->imageData, data);
  EXPECT_EQ(hView->horzLineLength, 100);

  K_FAILS("-10 One of image dimensions is too small for WSQ format",
          FIRecordAddFingerViewFromKImageEx(record, BdifFPPosition::RightThumb, BdifScaleUnits::PixelsPerInch,
                                            500, 500, 8, WSQ, tiny, view.Out()));
  EXPECT_EQ(record->views.count, 1);

  KRef<KImage> back;
  hView->image.compression = NotBitPacked;
  K_FAILS("-29 FirFingerView stored and expected uncompressed image data length do not match",
          FirFingerViewToKImage(hView, 0, back.Out()));
  hView->image.pixelDepth = 0;
  K_FAILS("-12 depth is out of range (depth)", FirFingerViewToKImage(hView, 0, back.Out()));
}

TEST(FirImagesTest, TurnsImagesUprightAndCountsInCentimetres) {
  const KRef<KImage> image = FirTestImage(120, 100);
  image->info->transform = KImageRotateFlipType::Rotate90;
  KRef<FIRecord> record;
  KRef<KImage> back;
  K_OK(FIRecordCreateFromKImage(image, 30, BdifScaleUnits::PixelsPerCentimeter, 197, 197, 8, PNG,
                                BdifFPPosition::LeftThumb, 0, Iso, fir10, record.Out()));
  EXPECT_EQ(record->image.horzImageResolution, 197);
  EXPECT_EQ(FirTestView(record)->horzLineLength, 100);
  K_OK(FirFingerViewToKImage(FirTestView(record), 0, back.Out()));
  EXPECT_EQ(back->width, 100u);
  EXPECT_EQ(back->horzResolution, 500);
}

TEST(FirImagesTest, AddsOnlyWhatTheRecordPromises) {
  const KRef<KImage> image = FirTestImage(100, 100);
  const auto add = [&](HFIRecord hRecord, KUInt16 scanResolution, FirImageCompressionAlgorithm compression) {
    KRef<FirFingerView> view;
    return FIRecordAddFingerViewFromKImageEx(hRecord, BdifFPPosition::RightThumb,
                                             BdifScaleUnits::PixelsPerInch, scanResolution, scanResolution, 8,
                                             compression, image, view.Out());
  };
  KRef<FIRecord> record;
  K_OK(FirTestCreate(image, {Iso, fir10}, PNG, 8, record.Out()));
  K_OK(add(record, 500, PNG));
  K_FAILS("-10 Specified scanning resolution is not equal to FIRecord scanning resolution in version 1.0",
          add(record, 600, PNG));
  K_OK(FirTestCreate(image, {Ansi, fir25}, PNG, 8, record.Out()));
  K_FAILS(
      "-10 Specified image compression algorithm is not equal to FIRecord compression algorithm in "
      "version 2.5",
      add(record, 500, JPEG));
  K_OK(add(record, 1000, PNG));
  record->imageAcquisitionLevel = 40;
  K_FAILS("-10 Specified parameters do not satisfy requirements for the specified imageAcquisitionLevel",
          add(record, 1000, PNG));  // as the first one has only 500
  EXPECT_EQ(record->views.count, 2);
  K_FAILS("-10 Specified resolution and imageCompressionAlgorithm values are incompatible",
          FIRecordCreateFromKImage(image, 30, BdifScaleUnits::PixelsPerInch, 1000, 1000, 8, JPEG,
                                   BdifFPPosition::LeftThumb, 0, Iso, fir10, record.Out()));
}
