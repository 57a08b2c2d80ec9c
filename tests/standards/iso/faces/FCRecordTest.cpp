/*
 * Builds face records in memory, saves them to bytes and reads those bytes back, for ISO 1.0, ANSI
 * 1.0 and ISO 3.0. Small helpers make a record, a patterned image and a face, and one fills a face
 * with fields that its edition can hold. Round trips, clones, conversions and damaged input all
 * start from these helpers, while other tests overwrite bytes at fixed offsets or hand setters a
 * value that must be refused. Refusals are matched by result code and message text, so a reworded
 * message breaks tests here. Tests share only constants and helpers, and each builds its own
 * records.
 */
#include "standards/iso/faces/FCRecord.h"

#include "core/services/streams/KObjectSaving.h"
#include "standards/iso/faces/FcrConversion.h"
#include "standards/iso/faces/FcrImages.h"
#include "tests/KTest.h"
#include "tests/standards/KTestDamage.h"

namespace {

using enum BdifStandard;
using Bytes = std::vector<KUInt8>;
using Bits = BdifFaceExpressionBitMask;
using Points = BdifFaceFeaturePointType;

// Tests pick from this by index, so the order must stay: 0 is ISO 1.0, 1 is ANSI 1.0 and 2 is ISO
// 3.0. There is no ANSI 3.0 entry, as FCRecordConvert refuses that pair with -5.
constexpr BdifEdition editions[] = {{Iso, fcr10}, {Ansi, fcr10}, {Iso, fcr30}};

KRef<FCRecord> Record(const BdifEdition& edition, KUInt32 flags = 0) {
  KRef<FCRecord> record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, FCRecordCreate(edition.standard, edition.version, flags, record.Out()));
  return record;
}

// The default size suits the frontal face types as well as Basic. A TokenFrontal face of 240 by
// 300 is refused, so a change of these defaults would make many AddFace calls fail.
KRef<KImage> Image(KPixelFormat format, KUInt32 width = 240, KUInt32 height = 320) {
  KRef<KImage> image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageCreate(format, width, height, 0, 0, image.Out()));
  // Runs over the stride, not the width, so that the pattern fills a row whatever the bytes per
  // pixel. A value grows by one every 8 bytes and every 4 rows: byte 239 of row 319 is 29 + 79 =
  // 108. Sums above 255 wrap, so byte 1439 of that row in a 48-bit image is 179 + 79 = 258, stored
  // as 2. The same arguments give the same pixels, which lets a test build the image again to
  // compare with.
  for (KUInt32 y = 0; y < height; y++)
    for (KSizeType x = 0; x < image->stride; x++) image->Row(y)[x] = KUInt8(x / 8 + y / 4);
  return image;
}

// The returned face already belongs to hRecord. Changes made through the reference therefore show
// up in the next save of the record, and attaching the face to another record fails with -7.
KRef<FcrFaceImage> AddFace(HFCRecord hRecord, FcrFaceImageType type = FcrFaceImageType::Basic,
                           FcrImageDataType dataType = FcrImageDataType::JPEG,
                           KPixelFormat format = kpfRgb8U) {
  KRef<FcrFaceImage> face;
  EXPECT_PRED_FORMAT1(KTestSucceeded,
                      FCRecordAddFaceImageFromImage(hRecord, type, dataType, Image(format), 0, face.Out()));
  return face;
}

// A face with something of everything that its edition has.
void Fill(HFcrFaceImage hFace) {
  // The x of 100 lies well inside the 240 pixels of the default image. SavesOnlyWhatCanBeRead
  // narrows the face to exactly 100 to push this point out, so the two numbers must change
  // together.
  const BdifFaceFeaturePoint point{Points::Point2D, 0xC1, 100, 200};
  K_OK(FcrFaceImageAddFeaturePoint(hFace, &point));
  K_OK(FcrFaceImageSetGender(hFace, BdifGender::Unknown));
  K_OK(FcrFaceImageSetEyeColor(hFace, BdifEyeColor::MultiColored));
  K_OK(FcrFaceImageSetHairColor(hFace, BdifHairColor::White));
  K_OK(FcrFaceImageSetProperties(hFace, BdifFaceProperties::Specified | BdifFaceProperties::DarkGlasses));
  // This is the highest yaw the setter takes, as 182 is out of range. It also passes the check for
  // frontal faces, which refuses a yaw of 4, so Fill can be used on a FullFrontal face.
  K_OK(FcrFaceImageSetPoseAngleYaw(hFace, 181));
  K_OK(FcrFaceImageSetDeviceType(hFace, 0x1234));
  // All three are nonzero on purpose of the format: the reader refuses a record in which some of
  // the uncertainties are zero and others are not.
  hFace->person.poseUncertainty = {1, 2, 3};
  hFace->capture.sourceType = BdifImageSourceType::Vendor;
  hFace->capture.vendorSourceType = 0x81;
  // ISO 1.0 and ANSI 1.0 both end here, because setters further down, such as the one for subject
  // height, fail with -6 on a 1.0 face. A 1.0 face holds a single expression, and a vendor one
  // needs a value from the vendor range: 0x8123 is taken where 7 is refused.
  if (hFace->edition.version == fcr10) {
    K_OK(FcrFaceImageSetExpression(hFace, BdifFaceExpression::Vendor, Bits(0), 0x8123));
    return;
  }
  // In 3.0 the expressions are a set of bits, so two can stand together. A 1.0 record has room for
  // one of them, and FindsTheNearestThatAnEditionHas expects Smile to be the one that stays.
  K_OK(FcrFaceImageSetExpression(hFace, BdifFaceExpression(0), Bits::Smile | Bits::Frowning, 0));
  K_OK(FcrFaceImageSetCaptureDateAndTime(hFace, {2026, 12, 31, 23, 59, 58, 999}));
  K_OK(FcrFaceImageSetSubjectHeight(hFace, 180));
  const BdifQualityBlock block{{70, 7, 8}};
  K_OK(FcrFaceImageAddQualityBlock(hFace, &block));
  // Goes straight into the list and gives the face a second point, one with a third coordinate.
  // Conversion to ANSI 1.0 drops it, which is why a count of 1 is expected there.
  K_OK(hFace->featurePoints.Add({Points::Anthropometric3DLandmark, 0x11, 1, 2, 3}));
}

// The bytes are copied into a vector so that two saves can be compared by value with ==. The flags
// can leave parts of the record out of the save.
Bytes Saved(HFCRecord hRecord, KUInt32 flags = 0) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hRecord, flags, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

// The optional size equals the whole length after a full read, and is smaller when flags leave
// faces out.
KResult Read(const Bytes& bytes, BdifStandard standard, KUInt32 flags, HFCRecord* phRecord,
             KSizeType* pSize = nullptr) {
  return FCRecordCreateFromMemory(bytes.data(), bytes.size(), flags, standard, pSize, phRecord);
}

// The cast is not checked at run time and the index must be below views.count. The result is a
// plain pointer into the record, which has to outlive it.
HFcrFaceImage Face(HFCRecord hRecord, KInt32 index = 0) {
  return static_cast<HFcrFaceImage>(&*hRecord->views[index]);
}

}  // namespace

TEST(FCRecordTest, ComesBackAsItWasInEveryEdition) {
  for (const BdifEdition& edition : editions) {
    SCOPED_TRACE(KUInt32(edition.version.value) << 4 | KUInt32(edition.standard));
    const KRef<FCRecord> record = Record(edition);
    Fill(AddFace(record, FcrFaceImageType::TokenFrontal));
    Fill(AddFace(record, FcrFaceImageType::Basic, FcrImageDataType::JPEG_2000, kpfGrayscale8U));
    const Bytes bytes = Saved(record);
    KRef<FCRecord> read;
    KSizeType size;
    K_OK(Read(bytes, edition.standard, 0, read.Out(), &size));
    EXPECT_EQ(size, bytes.size());
    // Equal bytes show that reading keeps all that saving writes. A field that the writer itself
    // dropped would pass this too, so some fields are also compared one by one below.
    EXPECT_EQ(Saved(read), bytes);
    const FcrFaceImage &was = *Face(record), &is = *Face(read);
    EXPECT_EQ(is.person.expression, was.person.expression);
    EXPECT_EQ(is.person.gender, was.person.gender);
    EXPECT_EQ(is.capture.vendorSourceType, 0x81);
    EXPECT_TRUE(std::ranges::equal(is.featurePoints, was.featurePoints));
    EXPECT_TRUE(std::ranges::equal(is.qualityBlocks, was.qualityBlocks));
    KRef<KImage> image;
    K_OK(FcrFaceImageToKImage(Face(read, 1), 0, image.Out()));
    // The second face is grey with one byte per pixel, so 240 bytes are one full row. The match
    // must be exact, which asks that JPEG 2000 bring this row back without loss.
    EXPECT_EQ(std::memcmp(image->Row(7), Image(kpfGrayscale8U)->Row(7), 240), 0);

    K_OK(Read(bytes, edition.standard, FCR_FIRST_FACE_IMAGE_ONLY | FCR_SKIP_FEATURE_POINTS, read.Out(),
              &size));
    EXPECT_EQ(read->views.count, 1);
    EXPECT_LT(size, bytes.size());
    // Leaving parts out while reading must come to the same as leaving them out while saving: the
    // reduced record is saved without flags, the full one with them.
    EXPECT_EQ(Saved(read), Saved(record, FCR_FIRST_FACE_IMAGE_ONLY | FCR_SKIP_FEATURE_POINTS));

    KRef<KObject> clone;
    K_OK(KObjectClone(record, clone.Out()));
    EXPECT_EQ(Saved(static_cast<HFCRecord>(&*clone)), bytes);
  }
}

TEST(FCRecordTest, WritesTheCodesOfItsEdition) {
  const struct {
    BdifEdition edition;
    BdifGender gender;
    BdifEyeColor eyes;
    BdifHairColor hair;
    KInt32 properties;
    // Stored bytes from the gender onwards: gender, eyes, hair, then three bytes of properties. In
    // 3.0 a byte for the subject height comes before the properties, zero here as none is set.
    // Property bits may move: ISO 1.0 stores 0xC01 as 0x601, with bits 10 and 11 one place lower,
    // ANSI stores 0xE01 unchanged, and ISO 3.0 keeps 0x801 but stores 0x3001 as 0x1401.
    Bytes expected;
  } cases[] = {
      {editions[0],
       BdifGender::Unknown,
       BdifEyeColor::MultiColored,
       BdifHairColor::Red,
       0xC01,
       {255, 6, 7, 0, 6, 1}},
      {editions[1],
       BdifGender::Unknown,
       BdifEyeColor::Hazel,
       BdifHairColor::Sandy,
       0xE01,
       {3, 0x12, 0x13, 0, 14, 1}},
      {editions[2],
       BdifGender::Female,
       BdifEyeColor::Pink,
       BdifHairColor::White,
       0x801,
       {2, 7, 6, 0, 0, 8, 1}},
      {editions[2],
       BdifGender::Male,
       BdifEyeColor::Gray,
       BdifHairColor::Bald,
       0x3001,
       {1, 4, 1, 0, 0, 0x14, 1}},
  };
  for (const auto& test : cases) {
    const KRef<FCRecord> record = Record(test.edition);
    const KRef<FcrFaceImage> face = AddFace(record);
    K_OK(FcrFaceImageSetGender(face, test.gender));
    K_OK(FcrFaceImageSetEyeColor(face, test.eyes));
    K_OK(FcrFaceImageSetHairColor(face, test.hair));
    K_OK(FcrFaceImageSetProperties(face, BdifFaceProperties(test.properties)));
    const Bytes bytes = Saved(record);
    // Offset of the gender byte: the record's header takes 14 bytes in 1.0 and 17 in 3.0, and 6 or
    // 21 bytes of the face come before the gender. The 21 holds only for a face without quality
    // blocks, since those are stored ahead of it; that is why Fill is not used here.
    const auto person = bytes.begin() + (test.edition.version == fcr10 ? 14 + 6 : 17 + 21);
    EXPECT_EQ(Bytes(person, person + std::ssize(test.expected)), test.expected);
    KRef<FCRecord> read;
    K_OK(Read(bytes, test.edition.standard, 0, read.Out()));
    // Reading has to undo the move of the bits, so 0x601 in an ISO 1.0 file becomes 0xC01 again.
    EXPECT_EQ(KInt32(Face(read)->person.properties), test.properties);
    EXPECT_EQ(Face(read)->person.eyeColor, test.eyes);
  }
}

TEST(FCRecordTest, RefusesWhatAnEditionLacks) {
  using enum BdifFaceExpression;
  const KRef<FCRecord> old = Record(editions[0]), ansi = Record(editions[1]), recent = Record(editions[2]);
  const KRef<FcrFaceImage> face = AddFace(old), ansiFace = AddFace(ansi), recentFace = AddFace(recent);
  const BdifQualityBlock block{{70, 7, 8}};
  K_FAILS("-6 Current field is supported only in FcrFaceImage version 3.0.",
          FcrFaceImageSetSubjectHeight(face, 1));
  K_FAILS("-6 Current field is supported only in FcrFaceImage version 3.0.",
          FcrFaceImageAddQualityBlock(face, &block));
  K_FAILS("-6 Current field is supported only in FcrFaceImage version 1.0.",
          FcrFaceImageSetQuality(recentFace, 0));
  // Eye colours differ between the standards even at the same version: Hazel is known to ANSI
  // only, Black is refused by ANSI.
  K_FAILS("-10 value is invalid (value)", FcrFaceImageSetEyeColor(face, BdifEyeColor::Hazel));
  K_FAILS("-10 value is invalid (value)", FcrFaceImageSetEyeColor(ansiFace, BdifEyeColor::Black));
  K_FAILS("-12 value is out of range (value)", FcrFaceImageSetPoseAngleYaw(face, 182));
  K_FAILS("-12 value is out of range (value)", FcrFaceImageSetFaceImageType(face, FcrFaceImageType::Other));
  K_OK(FcrFaceImageSetFaceImageType(ansiFace, FcrFaceImageType::Other));
  // Bit 0x200 does not exist in ISO 1.0 but does in ISO 3.0, and 0x1000 is beyond what ANSI has.
  K_FAILS("-10 value is invalid (value)", FcrFaceImageSetProperties(face, BdifFaceProperties(0x201)));
  K_OK(FcrFaceImageSetProperties(recentFace, BdifFaceProperties(0x201)));
  K_FAILS("-10 value is invalid (value)", FcrFaceImageSetProperties(ansiFace, BdifFaceProperties(0x1001)));

  K_FAILS("-10 Not usable face expression is set for given version",
          FcrFaceImageSetExpression(recentFace, Smile, Bits(0), 0));
  K_FAILS("-12 vendorValue is out of range (vendorValue)",
          FcrFaceImageSetExpression(face, Vendor, Bits(0), 7));
  // Only Smile is passed in, and the setter adds the Specified bit itself.
  K_OK(FcrFaceImageSetExpression(recentFace, Unspecified, Bits::Smile, 0));
  EXPECT_EQ(recentFace->person.expression.bitMask, Bits::Smile | Bits::Specified);

  // Each point breaks one rule of a 1.0 face: a code that is not valid, an x of 240 where the last
  // column is 239, and a type that 1.0 lacks. The third is then taken by the 3.0 face.
  const BdifFaceFeaturePoint points[] = {{Points::Point2D, 0xC5, 1, 1},
                                         {Points::Point2D, 0xC1, 240, 1},
                                         {Points::Anthropometric2DLandmark, 0x15, 1, 1}};
  for (const BdifFaceFeaturePoint& point : points)
    K_FAILS("-10 Value pValue points to is invalid (pValue)", FcrFaceImageAddFeaturePoint(face, &point));
  K_OK(FcrFaceImageAddFeaturePoint(recentFace, &points[2]));

  K_FAILS("-12 valueInMilliseconds is out of range (valueInMilliseconds)",
          FCRecordSetTemporalSemantics(recent, BdifFaceTemporalSemantics::NumberOfMilliseconds, 3));
  K_FAILS("-7 FcrFaceImage already has an owner", Record(editions[0])->Attach(face));
}

TEST(FCRecordTest, SavesOnlyWhatCanBeRead) {
  const KRef<FCRecord> record = Record(editions[2]);
  KRef<KBuffer> buffer;
  const auto save = [&] { return KObjectSaveToMemoryN(record, 0, buffer.Out()); };
  K_FAILS("-7 FCRecord must have at least one face image", save());
  const KRef<FcrFaceImage> face = AddFace(record, FcrFaceImageType::FullFrontal);
  // The setter takes 4, since the clash with the face type is judged only when the record is
  // saved. The type can thus be set before or after the angle.
  K_OK(FcrFaceImageSetPoseAngleYaw(face, 4));
  K_FAILS("-10 PoseAngle and faceImageType values are incompatible", save());
  K_OK(FcrFaceImageSetPoseAngleYaw(face, 178));
  // The value 7 goes with FullFrontal, while PoseCorrected does not and calls for
  // PostProcessedFrontal, which in turn needs a cross reference.
  K_OK(FcrFaceImageSetPostAcquisitionProcessing(face, BdifFacePostAcquisitionProcessing(7)));
  K_OK(save());
  K_OK(FcrFaceImageSetPostAcquisitionProcessing(face, BdifFacePostAcquisitionProcessing::PoseCorrected));
  K_FAILS("-10 Post-acquisition processing and faceImageType values are incompatible", save());
  K_OK(FcrFaceImageSetFaceImageType(face, FcrFaceImageType::PostProcessedFrontal));
  K_FAILS("-10 With post-processed frontal face type, cross reference value shall not be zero", save());
  // References count from 1, so 1 names this very face and is refused. The 2 set next becomes
  // valid once AddFace has given the record a second face.
  K_OK(FcrFaceImageSetCrossReference(face, 1));
  K_FAILS("-10 Cross reference value is invalid", save());
  K_OK(FcrFaceImageSetCrossReference(face, 2));
  AddFace(record);
  K_OK(save());
  KRef<FCRecord> read;
  K_OK(FCRecordCreateFromBuffer(buffer, 0, Iso, nullptr, read.Out()));
  EXPECT_EQ(Face(read)->picture.type, FcrFaceImageType::PostProcessedFrontal);
  K_OK(FCRecordSetTemporalSemantics(record, BdifFaceTemporalSemantics::OneRepresentationIsPresent, 0));
  K_FAILS("-1 Termporal semantics must be set when more than one representation is present", save());
  K_OK(FCRecordSetTemporalSemantics(record, BdifFaceTemporalSemantics::NumberOfMilliseconds, 40));
  KRef<KBuffer> empty;
  K_OK(KBufferCreate(0, empty.Out()));
  // A buffer of no bytes and no buffer at all are refused alike.
  for (const HKBuffer hNoData : {HKBuffer(empty), HKBuffer(nullptr)}) {
    K_OK(FcrFaceImageSetImageData(Face(record), hNoData));
    K_FAILS("-9 FcrFaceImage desn't have image data", save());
  }

  const KRef<FCRecord> old = Record(editions[0]);
  Fill(AddFace(old));
  // Columns now run from 0 to 99. The check goes by this field, although the stored JPEG is still
  // 240 wide, and it is passed over when the points are left out of the save.
  K_OK(FcrFaceImageSetWidth(Face(old), 100));  // the point is at 100
  K_FAILS("-10 featurePoints is invalid (featurePoints)", KObjectSaveToMemoryN(old, 0, buffer.Out()));
  K_OK(KObjectSaveToMemoryN(old, FCR_SKIP_FEATURE_POINTS, buffer.Out()));
}

TEST(FCRecordTest, SaysWhatIsWrongWithARecord) {
  const KRef<FCRecord> old = Record(editions[0]), recent = Record(editions[2]);
  // This face gets no Fill: with no feature points the image fields begin at byte 34, and the
  // offsets in the table rely on that.
  AddFace(old, FcrFaceImageType::FullFrontal);
  Fill(AddFace(recent));
  const Bytes oldBytes = Saved(old), recentBytes = Saved(recent);
  const struct {
    const Bytes& bytes;
    // Offsets from the start of the file, with numbers stored high byte first. In 1.0 the face
    // starts at 14: its length is at 14, the count of points at 18, gender at 20, the
    // uncertainties at 31, the image type at 34, the width at 36 and the colour space at 40. So
    // 255 at 18 claims 65280 points, and 100 at 37 makes the width 100. In 3.0 the face starts at
    // 17, and the month of its capture date is 6 bytes further.
    KSizeType at;
    KUInt8 value;
    const char* error;
  } cases[] = {
      {oldBytes, 0, 'f', "-29 Invalid FCRecord format identifier"},
      {oldBytes, 5, 'A', "-29 Invalid FCRecord version"},
      {oldBytes, 5, '2', "-6 FCRecord version is not supported"},
      {oldBytes, 13, 0, "-29 FCRecord with zero face image count"},
      {oldBytes, 18, 255, "-29 FcrFaceImage saved length is less than expected to read landmark points"},
      {oldBytes, 20, 3, "-29 FcrFaceImage saved Gender value is invalid"},
      {oldBytes, 21, 8, "-29 FcrFaceImage saved ISO EyeColor value is invalid"},
      {oldBytes, 31, 1,
       "-10 FcrFaceImage saved PoseAngleUncertainty neither all three value yaw, pitch and roll are "
       "zero nor neither of them is zero"},
      {oldBytes, 34, 3, "-29 FcrFaceImage saved FaceImageType value is invalid"},
      {oldBytes, 37, 100,
       "-29 FcrFaceImage saved Width or Height value is invalid for the saved FaceImageType"},
      {oldBytes, 40, 0, "-29 FcrFaceImage saved ImageColorSpace value is invalid"},
      {recentBytes, 17 + 6, 13, "-29 FcrFaceView saved capture dateTime value is not valid"},
  };
  KRef<FCRecord> read;
  for (const auto& test : cases) {
    // A fresh copy for each case keeps the damage to one byte, so an earlier case cannot cause the
    // error.
    Bytes bytes = test.bytes;
    bytes[test.at] = test.value;
    K_FAILS(test.error, Read(bytes, Iso, 0, read.Out()));
  }
  Bytes cut = recentBytes;  // in its quality block
  // The four bytes at 17 are the length of the face. All the data stays in place; the shortened
  // length alone makes the reader stop.
  std::ranges::copy(Bytes{0, 0, 0, 21}, cut.begin() + 17);
  K_FAILS("-29 FcrFaceImage saved length is less than expected to read quality blocks",
          Read(cut, Iso, 0, read.Out()));
  Bytes open = oldBytes;  // as in a passport: frontal, but without a colour space
  // The strict read of the same byte is refused in the table above. The lenient one goes on and
  // supplies a colour space.
  open[40] = 0;
  K_OK(Read(open, Iso, BDIF_LENIENT_READ, read.Out()));
  EXPECT_EQ(Face(read)->picture.colorSpace, FcrImageColorSpace::RGB_24_Bit);
}

TEST(FCRecordTest, TakesImagesThatItCanTellOf) {
  using enum FcrImageDataType;
  const struct {
    BdifEdition edition;
    FcrImageDataType dataType;
    // What the image decodes to after the round trip. ISO 1.0 brings 16-bit grey down to 8 bits,
    // JPEG does so in 3.0 as well and loses the alpha channel, while lossless JPEG 2000 and PNG in
    // 3.0 keep 16 bits.
    KPixelFormat format, stored;
  } cases[] = {
      {editions[0], JPEG_2000, kpfGrayscale16U, kpfGrayscale8U},
      {editions[0], JPEG, kpfRgbA8U, kpfRgb8U},
      {editions[2], JPEG_2000_Lossless, kpfGrayscale16U, kpfGrayscale16U},
      {editions[2], PNG, kpfRgb16U, kpfRgb16U},
      {editions[2], JPEG, kpfGrayscale16U, kpfGrayscale8U},
  };
  for (const auto& test : cases) {
    KRef<FCRecord> record, read;
    KRef<KImage> image;
    K_OK(FCRecordCreateFromImage(Image(test.format), FcrFaceImageType::TokenFrontal, test.dataType, 0,
                                 test.edition.standard, test.edition.version, record.Out()));
    K_OK(Read(Saved(record), test.edition.standard, 0, read.Out()));
    K_OK(FcrFaceImageToKImage(Face(read), 0, image.Out()));
    EXPECT_EQ(image->pixelFormat, test.stored);
  }

  const KRef<FCRecord> record = Record(editions[0]);
  KRef<FcrFaceImage> face;
  const auto add = [&](HKImage hImage) {
    return FCRecordAddFaceImageFromImage(record, FcrFaceImageType::TokenFrontal, JPEG, hImage, 0, face.Out());
  };
  K_FAILS("-10 Specified hImage width or height is invalid for the specified faceImageType",
          add(Image(kpfRgb8U, 240, 300)));
  K_FAILS("-10 Specified hImage pixel format is not supported", add(Image(kpfGrayscale1U)));
  const KRef<KImage> stretched = Image(kpfRgb8U);
  // Changing one of the two resolutions is enough to make the pixels no longer square.
  stretched->horzResolution = 500;
  K_FAILS("-10 Specified hImage pixel aspect ratio is not one for specified frontal faceImageType",
          add(stretched));
  // A refused image must leave nothing behind in the record.
  EXPECT_EQ(record->views.count, 0);
}

TEST(FCRecordTest, EveryEditionLeadsToEveryOther) {
  for (const BdifEdition& from : editions)
    for (const BdifEdition& to : editions) {
      const KRef<FCRecord> source = Record(from);
      KRef<FCRecord> record, read;
      Fill(AddFace(source, FcrFaceImageType::FullFrontal));
      K_OK(FCRecordConvert(source, 0, to.standard, to.version, record.Out()));
      K_OK(Read(Saved(record), to.standard, 0, read.Out()));
      const FcrFaceImage &was = *Face(source), &is = *Face(read);
      EXPECT_EQ(is.person.hairColor, BdifHairColor::White);
      EXPECT_EQ(is.person.properties, was.person.properties);
      // Only the first point is compared, because the second one of a 3.0 face does not reach a
      // 1.0 record.
      EXPECT_EQ(is.featurePoints[0], was.featurePoints[0]);
      // Conversion hands the encoded image over byte for byte and does not compress it again.
      EXPECT_TRUE(std::ranges::equal(KBufferBytes(is.imageData), KBufferBytes(was.imageData)));
    }
}

TEST(FCRecordTest, FindsTheNearestThatAnEditionHas) {
  const KRef<FCRecord> ansi = Record(editions[1]), recent = Record(editions[2]);
  KRef<FCRecord> record;
  const KRef<FcrFaceImage> face = AddFace(ansi, FcrFaceImageType::Other);
  K_OK(FcrFaceImageSetHairColor(face, BdifHairColor::Sandy));
  K_OK(FcrFaceImageSetEyeColor(face, BdifEyeColor::Hazel));
  K_OK(FcrFaceImageSetProperties(face, BdifFaceProperties(0x201)));
  K_OK(FCRecordConvert(ansi, 0, Iso, fcr30, record.Out()));
  const FcrFaceImage& converted = *Face(record);
  EXPECT_EQ(converted.person.hairColor, BdifHairColor::Blonde);
  EXPECT_EQ(converted.person.eyeColor, BdifEyeColor::Brown);
  // ISO 3.0 takes 0x201 from its own setter, yet the conversion does not carry this bit over from
  // ANSI. No property remains, so the value as a whole becomes NotSpecified.
  EXPECT_EQ(converted.person.properties, BdifFaceProperties::NotSpecified);
  EXPECT_EQ(converted.picture.type, FcrFaceImageType::Basic);
  K_FAILS("-5 Ansi standard is not supported in version 3.0.",
          FCRecordConvert(ansi, 0, Ansi, fcr30, record.Out()));

  Fill(AddFace(recent));
  K_OK(FCRecordConvert(recent, 0, Ansi, fcr10, record.Out()));
  EXPECT_EQ(Face(record)->featurePoints.count, 1);
  EXPECT_EQ(Face(record)->person.expression.expression, BdifFaceExpression::Smile);
  // One face that cannot be expressed is enough to refuse the whole conversion, even though the
  // first face converted well a moment ago.
  AddFace(recent, FcrFaceImageType::Basic, FcrImageDataType::PNG);
  K_FAILS("-1 Image data type is not supprted in given version",
          FCRecordConvert(recent, 0, Iso, fcr10, record.Out()));
}

TEST(FCRecordTest, SurvivesDamage) {
  for (const BdifEdition& edition : editions) {
    const KRef<FCRecord> record = Record(edition);
    for (KInt32 i = 0; i < 2; i++) {
      const KRef<FcrFaceImage> face = AddFace(record);
      Fill(face);
      K_OK(KBufferCreate(20, face->imageData.Out()));  // most damage shall hit what is about it
    }
    const Bytes bytes = Saved(record);
    KTestDamage damage(bytes);
    for (KInt32 i = 0; i < 5000; i++) {
      KRef<FCRecord> read;
      // Odd rounds read leniently and even ones strictly, 2500 each per edition. A refusal is a
      // fine outcome, and so are the results ignored below: the test asks that no call crash.
      if (Read(damage.Next(), edition.standard, i % 2 ? BDIF_LENIENT_READ : 0, read.Out()) < 0) continue;
      KRef<KBuffer> buffer;  // what can be read can be saved, or is refused
      KRef<KImage> image;
      (void)KObjectSaveToMemoryN(read, 0, buffer.Out());
      (void)FcrFaceImageToKImage(Face(read), 0, image.Out());
    }
  }
}
