#include "biometrics/fingers/enrolment/KFScaleSelection.h"

#include <random>

#include "biometrics/fingers/enrolment/KFNeuralExtractor.h"
#include "biometrics/fingers/enrolment/KFRecordCompletion.h"
#include "biometrics/model/KFRecordEditing.h"
#include "examples/verify/KPrintImage.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageResample.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

TEST(KFScaleSelectionTest, ChoosesTheResolutionThatShowsMostRidges) {
  struct Case {
    KInt32 scores[kfScaleCount];
    KInt32 resolution;
  };
  const Case cases[] = {{{3000, 2000, 1000}, 450}, {{2500, 2000, 1000}, 500}, {{1000, 1000, 1000}, 550},
                        {{1000, 3000, 1000}, 550}, {{100, 2000, 2700}, 590},  {{100, 2000, 2800}, 625},
                        {{3000, 1000, 3000}, 550}, {{0, 0, 0}, 550}};
  for (const Case& c : cases) {
    KFScale scales[kfScaleCount];
    for (KInt32 i = 0; i < kfScaleCount; i++) {
      K_OK(KFWorkImageCreate(100, 100, &scales[i].image));
      scales[i].score = c.scores[i];
    }
    const KFScaleChoice choice = KFSelectScale(scales, {});
    EXPECT_EQ(choice.processingResolution, c.resolution);
    EXPECT_EQ(KFSelectScale(scales, {.mocMinexCompliant = true}).processingResolution, 500);
  }
}

TEST(KFScaleSelectionTest, ThePrintThatDrownsInNoiseIsOfLowQuality) {
  KRef<KImage> print;
  K_OK(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), 1, print.Out()));
  std::minstd_rand random;
  KInt32 last = 200;
  for (const KInt32 noise : {0, 100, 250}) {
    KRef<KImage> image;
    KFScale scales[kfScaleCount];
    K_OK(KImageCrop(print, 0, 0, print->width, print->height, image.Out()));
    for (KUInt32 y = 0; y < image->height; y++)
      for (KUInt32 x = 0; x < image->width; x++)
        image->Row(y)[x] =
            KUInt8(std::clamp(image->Row(y)[x] + KInt32(random() % (2 * noise + 1)) - noise, 0, 255));
    for (KInt32 i = 0; i < kfScaleCount; i++)
      K_OK(KFPrepareScale(image, image, KFScaleResolutionOf({}, i), {}, &scales[i]));
    const KInt32 quality = KFSelectScale(scales, {}).qualityEstimate;
    EXPECT_LT(quality, last - 15) << noise;
    last = quality;
  }
  EXPECT_LT(last, 40);
}

TEST(KFScaleSelectionTest, FineRidgesAskForMorePixels) {
  KRef<KImage> print;
  K_OK(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), 1, print.Out()));
  KInt32 last = K_INT_MAX;
  for (const double size : {0.65, 1.0}) {
    KRef<KImage> image;
    KFScale scales[kfScaleCount];
    K_OK(KImageResample(print, 0, 0, KInt32(print->width), KInt32(print->height), KInt32(print->width * size),
                        KInt32(print->height * size), KInterpolationMode::Bilinear, image.Out()));
    image->horzResolution = image->vertResolution = 500;
    for (KInt32 i = 0; i < kfScaleCount; i++)
      K_OK(KFPrepareScale(image, image, KFScaleResolutionOf({}, i), {}, &scales[i]));
    const KInt32 resolution = KFSelectScale(scales, {}).processingResolution;
    EXPECT_LT(resolution, last) << scales[0].score << " " << scales[1].score << " " << scales[2].score;
    last = resolution;
  }
}

TEST(KFScaleSelectionTest, AScaleThatShowsAsMuchAsTheUsualOneIsBehindIt) {
  KRef<KImage> print;
  KFScale usual, other;
  K_OK(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), 1, print.Out()));
  K_OK(KFPrepareScale(print, print, {500, 500}, {}, &usual));
  K_OK(KFPrepareScale(print, print, {500, 500}, {.procHorzResolution1 = 385}, &other));
  EXPECT_GT(usual.score, other.score + other.score / 50);
  EXPECT_LT(usual.score, other.score + other.score / 10);
}

TEST(KFScaleSelectionTest, MinutiaeStayWhereTheyAreAtAnyResolution) {
  KRef<KImage> print;
  K_OK(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), 1, print.Out()));
  for (const KFScaleResolution resolution :
       {KFScaleResolution{500, 500}, {385, 385}, {500, 650}, {600, 450}}) {
    KFScale scale;
    KRef<KFRecord> record;
    KInt32 minX, minY, maxX, maxY;
    K_OK(KFPrepareScale(print, print, resolution, {.useHybridExtraction = true}, &scale));
    K_OK(KFExtractedRecordCreate(false, print, record.Out()));
    K_OK(KFExtractScaleRecord(scale, record));
    K_OK(KFRecordGetMinutiaBounds(record, &minX, &minY, &maxX, &maxY));
    EXPECT_NEAR(maxX, 315, 20) << resolution.horz;
    EXPECT_NEAR(maxY, 350, 20) << resolution.vert;
  }
}

TEST(KFScaleSelectionTest, BusyPrintsFillRecordsButDoNotOverfillThem) {
  KRef<KImage> print;
  KRef<KFRecord> record;
  KFScale scale;
  K_OK(KPrintImageDraw(KDrawFinger(5, KDrawnPattern::LeftLoop), 1, print.Out()));
  const KRef<KImage> image = KFTestNewImage(600, 600, 500);
  for (KUInt32 y = 0; y < image->height; y++)
    for (KUInt32 x = 0; x < image->width; x++) image->Row(y)[x] = print->Row(150 + y % 100)[130 + x % 100];
  K_OK(KFPrepareScale(image, image, {500, 500}, {.useHybridExtraction = true}, &scale));
  K_OK(KFExtractedRecordCreate(false, image, record.Out()));
  K_OK(KFExtractScaleRecord(scale, record));
  for (KInt32 i = 0; i < 2; i++) EXPECT_EQ(record->subRecords[i]->minutiae.count, 255);
}

TEST(KFScaleSelectionTest, RefusesImagesThatCantBePrints) {
  KFScale scale;
  const auto prepare = [&](HKImage hImage) { return KFPrepareScale(hImage, hImage, {385, 385}, {}, &scale); };
  K_OK(prepare(KFTestNewImage(60, 60, 500)));
  EXPECT_EQ(scale.image.Width(), 46);
  EXPECT_EQ(scale.score, 0);
  K_OK(prepare(KFTestNewImage(20, 200, 500)));
  EXPECT_EQ(scale.binary.Size(), 0u);
  K_FAILS("-10 The specified hImage horz or vert resolution is less than minimal acceptable value",
          prepare(KFTestNewImage(60, 60, 49)));
  K_FAILS("-10 The specified hImage horz or vert resolution is greater than maximal acceptable value",
          prepare(KFTestNewImage(60, 60, 5001)));
  const KRef<KImage> image = KFTestNewImage(60, 60, 500);
  image->resolutionIsAspectRatio = true;
  K_FAILS("-10 The specified hImage has resolution specified as aspect ratio", prepare(image));
  K_FAILS("-10 The specified hImage width or height is greater than K_USHORT_MAX",
          prepare(KFTestNewImage(65536, 1, 500)));
}
