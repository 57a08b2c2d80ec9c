/*
 * Runs template creation on drawn eyes whose boundaries are already known, so that no segmentation
 * model is needed. ParamsFor hands over the drawn points, Extracted makes the attributes and runs
 * the extraction, and Compare matches two of the resulting records. The tests follow the status,
 * the record and the measures through good, poor, masked and interlaced eyes, then through samples
 * and refused parameters.
 */
#include "biometrics/irises/extraction/KEIrisExtraction.h"

#include "biometrics/irises/matching/KemMatching.h"
#include "media/image/KImageCopy.h"
#include "tests/biometrics/irises/Eyes.h"

namespace {

using Status = KBiometricStatus;

// Compact is chosen because it works without a model file; SaysWhatIsMissing shows that Medium
// asks for one even with external boundaries.
KEIrisExtractParams ParamsFor(const KEyeImage& eye) {
  KEIrisExtractParams params{.templateSize = KTemplateSize::Compact, .useExternalBoundaries = true};
  params.innerBoundary.assign(std::begin(eye.eye.inner), std::end(eye.eye.inner));
  params.outerBoundary.assign(std::begin(eye.eye.outer), std::end(eye.eye.outer));
  return params;
}

struct Extracted {
  KRef<KEAttributes> attributes;
  Status status = Status::None;

  // The call has to succeed even for a poor eye: that one is reported by status and a missing
  // record, not by an error code.
  Extracted(const KEyeImage& eye, const KEIrisSegmentParams& segment = {},
            KEImageType type = KEImageType::Uncropped) {
    const KEIrisExtractParams params = ParamsFor(eye);
    EXPECT_EQ(KEAttributesCreate(KEPosition::Left, attributes.Out()), 0);
    EXPECT_PRED_FORMAT1(KTestSucceeded,
                        KEIrisCreateTemplate(&params, &segment, eye.image, type, attributes, &status));
  }
};

// The probe has to be prepared first, as matching reads it from data and not from the record.
KInt32 Compare(const KERecord& probe, const KERecord& gallery) {
  KemMatcherData data;
  KemScore score;
  EXPECT_EQ(KemPrepareProbe(&data, probe, {}), 0);
  EXPECT_EQ(KemMatchRecords(data, gallery, {}, &score), 0);
  return score.final;
}

}  // namespace

TEST(KEIrisExtractionTest, AnEyeWithItsPointsBecomesATemplate) {
  // The first two are the same eye with different looks, the third is another eye. Scores above 48
  // count as the same eye here, lower ones as a stranger.
  const Extracted first(ImageOf(KDrawEye(1, 1))), second(ImageOf(KDrawEye(1, 2))),
      stranger(ImageOf(KDrawEye(2, 1)));
  for (const Extracted* const eye : {&first, &second, &stranger}) {
    const KEAttributes& attributes = *eye->attributes;
    EXPECT_EQ(eye->status, Status::Ok);
    ASSERT_TRUE(attributes.record);
    EXPECT_EQ(attributes.record->position, KEPosition::Left);
    EXPECT_EQ(attributes.record->width, 640);
    EXPECT_EQ(attributes.record->quality, attributes.quality);
    EXPECT_EQ(attributes.record->cbeffProductType, 0x0502);
    EXPECT_EQ(attributes.inner.points.count, 32);
    EXPECT_EQ(attributes.outer.points.count, 32);
    EXPECT_LE(attributes.measures[KEAttributes::Sharpness], 100);
  }
  EXPECT_GT(Compare(*first.attributes->record, *second.attributes->record), 48);
  EXPECT_LT(Compare(*first.attributes->record, *stranger.attributes->record), 48);
}

TEST(KEIrisExtractionTest, PoorEyesHaveNoTemplate) {
  KEyeLook look{.seed = 1};
  look.blur = 5.5;
  const KEyeImage eye = ImageOf(KDrawEye(1, look));
  const Extracted poor(eye);
  EXPECT_EQ(poor.status, Status::BadObject);
  EXPECT_FALSE(poor.attributes->record);
  // The threshold is inclusive: a quality equal to it still gives a template, one less does not.
  // The cast below is needed because the sum is an int, which braces don't narrow.
  EXPECT_EQ(Extracted(eye, {.qualityThreshold = poor.attributes->quality}).status, Status::Ok);
  EXPECT_EQ(Extracted(eye, {.qualityThreshold = KUInt8(poor.attributes->quality + 1)}).status,
            Status::BadObject);
}

TEST(KEIrisExtractionTest, SamplesGetAnObject) {
  const KEyeImage eye = ImageOf(KDrawEye(4, 1));
  KRef<KIris> iris;
  K_OK(KIrisCreate(iris.Out()));
  // The sample has neither position nor image yet, so it is refused as a whole.
  K_FAILS("-10 hIris is invalid (hIris)", KEIrisExtractSample(ParamsFor(eye), {}, iris));
  K_OK(KIrisSetPosition(iris, KEPosition::Right));
  K_OK(KIrisSetImage(iris, eye.image));
  // The second round shows that extracting again replaces the object: the count stays 1.
  for (KInt32 i = 0; i < 2; i++) {
    KInt32 count;
    KRef<KEAttributes> attributes;
    K_OK(KEIrisExtractSample(ParamsFor(eye), {}, iris));
    EXPECT_EQ(iris->status, Status::Ok);
    K_OK(KIrisGetObjectCount(iris, &count));
    EXPECT_EQ(count, 1);
    K_OK(KIrisGetObject(iris, 0, attributes.Out()));
    EXPECT_TRUE(attributes->record);
    EXPECT_EQ(attributes->operationsDone, KBiometricOperations::CreateTemplate);
  }
  KRef<KEAttributes> attributes;  // a better eye is asked for: the old template is not good enough
  // No quality reaches 101, so this run has to fail and must not leave the earlier template in the
  // object.
  K_OK(KEIrisExtractSample(ParamsFor(eye), {.qualityThreshold = 101}, iris));
  K_OK(KIrisGetObject(iris, 0, attributes.Out()));
  EXPECT_EQ(iris->status, Status::BadObject);
  EXPECT_FALSE(attributes->record);
  EXPECT_LE(attributes->quality, 100);
  // A template belongs to one eye, so a sample for both is refused although its image is
  // unchanged.
  K_OK(KIrisSetPosition(iris, KEPosition::Both));
  K_FAILS("-7 The sample shows more than one eye (hIris)", KEIrisExtractSample(ParamsFor(eye), {}, iris));
}

TEST(KEIrisExtractionTest, WhatShowsNoEyeIsMasked) {
  // Uniform rows and columns, and the grey that masked images have on the lids.
  const KRef<KImage> image = ImageOf({1, 5, 3, 7, 7, 7, 4, 5, 6}, 3),
                     mask = ImageOf(std::vector<KUInt8>(9), 3);
  K_OK(KEIrisMaskUniformLines(image, mask));
  // Only the middle row, 7 7 7, is uniform; its places get mark 2 and the others stay 0.
  for (KInt32 i = 0; i < 9; i++) EXPECT_EQ(mask->Row(KUInt32(i / 3))[i % 3], i / 3 == 1 ? 2 : 0) << i;
  // Now the middle column is 5 5 5, so its top place is marked too.
  image->Row(1)[1] = 5;
  K_OK(KEIrisMaskUniformLines(image, mask));
  EXPECT_EQ(mask->Row(0)[1], 2);

  KDrawnEye drawn = KDrawEye(1, KEyeLook{.seed = 1, .upperLid = 1.3, .lowerLid = 1.3});
  for (KInt32 i = 0; i < 200 * kEyeWidth; i++) drawn.pixels[KSizeType(i)] = 128;
  drawn.pixels[0] = drawn.pixels[1] = 0;  // no uniform rows
  // A different first pixel keeps these rows from being uniform. Otherwise they would be masked
  // for both types, and the grey 128 could make no difference.
  for (KInt32 y = 0; y < 200; y++) drawn.pixels[KSizeType(y * kEyeWidth)] = 127;
  const KEyeImage eye = ImageOf(drawn);
  const auto usable = [&](KEImageType type) {
    return Extracted(eye, {}, type).attributes->measures[KEAttributes::UsableIrisArea];
  };
  // The same pixels lose more than 15 points of usable area once the type says that 128 stands for
  // a lid.
  EXPECT_LT(usable(KEImageType::CroppedAndMasked) + 15, usable(KEImageType::Uncropped));
}

TEST(KEIrisExtractionTest, MovingEyesAreRepaired) {
  KEyeImage eye = ImageOf(KDrawEye(1, 1));
  const Extracted still(eye, {.deinterlace = true});
  EXPECT_GE(still.attributes->measures[KEAttributes::Interlace], 75);
  KRef<KImage> moved;
  K_OK(KImageCrop(eye.image, 0, 0, 640, 480, moved.Out()));
  // Odd rows move 12 to the right; 628 is 640 - 12, so the copy ends with the row. The crop of the
  // full size is a separate image, so the source rows stay as they were.
  for (KUInt32 y = 1; y < 480; y += 2) std::copy_n(eye.image->Row(y), 628, moved->Row(y) + 12);
  eye.image = moved;
  const Extracted combed(eye), repaired(eye, {.deinterlace = true});
  // The measure is filled in only on request: without deinterlace it stays unknown, even for this
  // combed image.
  EXPECT_EQ(combed.attributes->measures[KEAttributes::Interlace], kbqUnknown);
  EXPECT_EQ(repaired.attributes->measures[KEAttributes::Interlace], 100);
  ASSERT_TRUE(repaired.attributes->record);
  EXPECT_GT(Compare(*still.attributes->record, *repaired.attributes->record), 48);
}

TEST(KEIrisExtractionTest, SaysWhatIsMissing) {
  const KEyeImage eye = ImageOf(KDrawEye(1, 1));
  const KEIrisSegmentParams segment;
  KEIrisExtractParams params = ParamsFor(eye);
  KRef<KEAttributes> attributes;
  Status status;
  K_OK(KEAttributesCreate(KEPosition::Left, attributes.Out()));
  const auto extract = [&](HKImage hImage) {
    return KEIrisCreateTemplate(&params, &segment, hImage, KEImageType::Uncropped, attributes, &status);
  };
  // One point less than the inner boundary has is enough for a refusal.
  params.outerBoundary.pop_back();
  K_FAILS("-10 pExtract is invalid (pExtract)", extract(eye.image));
  params = ParamsFor(eye);
  params.width = 100;
  K_FAILS("-10 width is invalid (width)", extract(eye.image));
  params = ParamsFor(eye);
  params.templateSize = KTemplateSize::Medium;
  K_FAILS("-10 Iris model file is missing", extract(eye.image));
  // Now both model files are missing, and the one for segmentation is reported first.
  params.useExternalBoundaries = false;
  K_FAILS("-10 Iris segmentation model file is missing", extract(eye.image));
  // An image this small is no error: the call succeeds before any model is missed, with status
  // None and no record.
  K_OK(extract(ImageOf(std::vector<KUInt8>(63 * 70), 63)));
  EXPECT_EQ(status, Status::None);
  EXPECT_FALSE(attributes->record);

  KRef<KArray> highest;
  const KUInt8 level = 254;
  KRef<KImage> dim;
  // Works on a copy, so that the changed maximum doesn't stay with the eye's own image.
  K_OK(KImageCrop(eye.image, 0, 0, 640, 480, dim.Out()));
  K_OK(KValueCreateArray(KUInt8TypeOf, &level, sizeof level, 1, KAttributes::None, highest.Out()));
  K_OK(KImageSetMaxValue(dim, highest));
  K_FAILS("-10 The specified hImage has non-default min or max value", extract(dim));
}
