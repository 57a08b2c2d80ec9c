/*
 * Builds iris records in three editions, saves them to bytes, reads them back and compares bytes,
 * fields and pixels; other tests pin the exact error text for what must be refused. Record,
 * AddImage and Fill make the input, Saved and Read carry it through memory, and ImageOf reaches
 * one image of the result. An image has to join its record before it gets a picture, because
 * version 1.0 keeps format, depth and size in the record and checks the picture against them. Some
 * tests write fields directly, which bypasses the checks of the setters.
 */
#include "standards/iso/irises/IIRecord.h"

#include "core/services/streams/KObjectSaving.h"
#include "media/image/KImageCopy.h"
#include "standards/iso/irises/IirImages.h"
#include "tests/KTest.h"
#include "tests/standards/KTestDamage.h"

namespace {

using enum BdifStandard;
using enum IirImageFormat;
using Bytes = std::vector<KUInt8>;

constexpr BdifEdition editions[] = {{Iso, iir10}, {Ansi, iir10}, {Iso, iir20}};
constexpr KUInt32 width = 60, height = 40;

// In version 1.0 the format, depth and raw size belong to the record, so they are set here. In
// version 2.0 each image carries its own, so the format and depth arguments have no effect. EXPECT
// is used because gtest's fatal assertions do not compile in a function that returns a value.
KRef<IIRecord> Record(const BdifEdition& edition, IirImageFormat format = Mono_Raw, KUInt8 depth = 8) {
  KRef<IIRecord> record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, IIRecordCreate(edition.standard, edition.version, 0, record.Out()));
  if (edition.version == iir20) return record;
  EXPECT_PRED_FORMAT1(KTestSucceeded, IIRecordSetImageFormat(record, format));
  EXPECT_PRED_FORMAT1(KTestSucceeded, IIRecordSetIntensityDepth(record, depth));
  record->rawImageWidth = width;
  record->rawImageHeight = height;
  return record;
}

// Fills each row up to its stride, padding included, with x * 3 + y cut to 8 bits; byte 10 of row
// 7 is 37. Neighbouring bytes differ along and across rows, so a shifted picture shows up in a
// comparison.
KRef<KImage> Image(KPixelFormat format = kpfGrayscale8U) {
  KRef<KImage> image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageCreate(format, width, height, 0, 0, image.Out()));
  for (KUInt32 y = 0; y < height; y++)
    for (KSizeType x = 0; x < image->stride; x++) image->Row(y)[x] = KUInt8(x * 3 + y);
  return image;
}

// The order of the steps matters: a version 2.0 image needs its own format before the picture, and
// a version 1.0 image must already be in the record, whose format it takes. For version 1.0 the
// format argument is ignored, so Record has to be given the same one.
KRef<IirIrisImage> AddImage(HIIRecord hRecord, BdifEyePosition position = BdifEyePosition::Unknown,
                            IirImageFormat format = Mono_Raw, KPixelFormat pixelFormat = kpfGrayscale8U) {
  KRef<IirIrisImage> image;
  const auto& [standard, version] = hRecord->edition;
  EXPECT_PRED_FORMAT1(KTestSucceeded, IirIrisImageCreate(standard, version, 0, image.Out()));
  if (version == iir20) EXPECT_PRED_FORMAT1(KTestSucceeded, IirIrisImageSetImageFormat(image, format));
  EXPECT_PRED_FORMAT1(KTestSucceeded, IIRecordAddIrisImage(hRecord, image));
  EXPECT_PRED_FORMAT1(KTestSucceeded, IirIrisImageSetPosition(image, position));
  EXPECT_PRED_FORMAT1(KTestSucceeded, IirIrisImageSetImage(image, 0, Image(pixelFormat)));
  return image;
}

// Three images of two eyes, with something of everything that the edition has.
void Fill(HIIRecord hRecord) {
  AddImage(hRecord, BdifEyePosition::Left);
  // The right eye is added between two left ones, yet the tests find it at index 2: the record
  // keeps the images of one eye together.
  const KRef<IirIrisImage> image = AddImage(hRecord, BdifEyePosition::Right);
  AddImage(hRecord, BdifEyePosition::Left);
  K_OK(IirIrisImageSetRotationAngle(image, 0x1234));
  if (hRecord->edition.version == iir10) {
    K_OK(IirIrisImageSetQuality(image, 77));
    K_OK(IIRecordSetIrisVertOrientation(hRecord, BdifIrisOrientation::Flipped));
    K_OK(IIRecordSetIrisScanType(hRecord, BdifIrisScanType::InterlaceField));
    K_OK(IIRecordSetIrisBoundaryExtraction(hRecord, IirIrisBoundary::Processed));
    K_OK(IIRecordSetIrisDiameter(hRecord, 150));
    K_OK(IIRecordSetDeviceUniqueIdentifier(hRecord, u"M0012"));
    K_OK(IIRecordSetGuid(hRecord, {0x11223344, 5, 6, 7, 8}));
    return;
  }
  // Only version 2.0 gets here. The first score is the same 77 as the version 1.0 quality above,
  // and the conversion test counts on the first block being the one that corresponds to it.
  const BdifQualityBlock blocks[] = {{{77, 7, 8}}, {{90, 7, 9}}};
  for (const BdifQualityBlock& block : blocks) K_OK(IirIrisImageAddQualityBlock(image, &block));
  K_OK(IirIrisImageSetCaptureDateAndTime(image, {2026, 12, 31, 23, 59, 58, 999}));
  K_OK(IirIrisImageSetPreviousCompression(image, IirPreviousCompression::Lossy));
  K_OK(IirIrisImageSetRange(image, 300));
}

// Copies the bytes out of the buffer, so that tests can compare them with == and change single
// ones.
Bytes Saved(HIIRecord hRecord) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hRecord, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

// The result goes back unchecked, because some callers expect a failure. The number of bytes read
// is dropped.
KResult Read(const Bytes& bytes, BdifStandard standard, KUInt32 flags, HIIRecord* phRecord) {
  KSizeType size;
  return IIRecordCreateFromMemory(bytes.data(), bytes.size(), flags, standard, &size, phRecord);
}

// The handle does not own the image, so the record must stay alive and keep the image while it is
// used. The index is not checked here and follows the record's order, not the order of adding.
HIirIrisImage ImageOf(HIIRecord hRecord, KInt32 index = 0) {
  return static_cast<HIirIrisImage>(&*hRecord->views[index]);
}

}  // namespace

TEST(IIRecordTest, ComesBackAsItWasInEveryEdition) {
  // One picture takes 60 * 40 = 2400 bytes. Version 1.0 has a header of 45 bytes, or 65 for ANSI,
  // then 3 bytes for each of two eyes and 11 before each picture, which makes 7284 and 7304.
  // Version 2.0 has 16, then 52 before each picture and two quality blocks of 5, which makes 7382.
  const KSizeType sizes[] = {45 + 2 * 3 + 3 * (11 + 2400), 65 + 2 * 3 + 3 * (11 + 2400),
                             16 + 3 * (52 + 2400) + 2 * 5};
  for (KSizeType i = 0; i < std::size(editions); i++) {
    SCOPED_TRACE(i);
    const KRef<IIRecord> record = Record(editions[i]);
    Fill(record);
    const Bytes bytes = Saved(record);
    EXPECT_EQ(bytes.size(), sizes[i]);
    KRef<IIRecord> read;
    KRef<KObject> clone;
    K_OK(Read(bytes, editions[i].standard, 0, read.Out()));
    // A field that is written but not read back changes these bytes, even if no check below names
    // it.
    EXPECT_EQ(Saved(read), bytes);
    K_OK(KObjectClone(record, clone.Out()));
    EXPECT_EQ(Saved(static_cast<HIIRecord>(&*clone)), bytes);

    KInt32 number;
    K_OK(IirIrisImageGetImageNumber(ImageOf(read, 2), &number));
    // Version 1.0 numbers the images of each eye from 1, so the only right one has 1; version 2.0
    // counts through the whole record, so it has 3.
    EXPECT_EQ(number, editions[i].version == iir10 ? 1 : 3);
    const IirIrisImage& right = *ImageOf(read, 2);
    EXPECT_EQ(right.position, BdifEyePosition::Right);
    EXPECT_EQ(right.picture.rotationAngle, 0x1234);
    EXPECT_EQ(right.picture.width, width);
    EXPECT_EQ(read->irisScanType, record->irisScanType);
    EXPECT_EQ(read->guid, record->guid);
    EXPECT_EQ(right.capture.dateAndTime, ImageOf(record, 2)->capture.dateAndTime);
  }
}

TEST(IIRecordTest, HoldsPicturesInItsFormats) {
  const struct {
    BdifEdition edition;
    IirImageFormat format;
    // The depth expected after reading. It depends on the format too: kpfRgb8U has 8 as RGB_Raw
    // but 24 as RGB_JPEG_2000.
    KUInt8 depth;
    KPixelFormat given, stored;
  } cases[] = {
      {editions[0], Mono_Raw, 8, kpfGrayscale8U, kpfGrayscale8U},
      {editions[0], Mono_Raw, 16, kpfGrayscale16U, kpfGrayscale16U},
      {editions[0], RGB_Raw, 8, kpfRgb8U, kpfRgb8U},
      {editions[1], Mono_JPEG_2000, 8, kpfGrayscale8U, kpfGrayscale8U},
      {editions[1], RGB_JPEG_2000, 24, kpfRgb8U, kpfRgb8U},
      {editions[2], Mono_JPEG_2000, 16, kpfGrayscale16U, kpfGrayscale16U},
      {editions[2], Mono_PNG, 8, kpfGrayscale8U, kpfGrayscale8U},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(KInt32(test.format));
    // Version 2.0 drops the depth given here, so in those cases the depth read back has to come
    // from the picture itself.
    const KRef<IIRecord> record = Record(test.edition, test.format, test.depth);
    AddImage(record, BdifEyePosition::Left, test.format, test.given);
    KRef<IIRecord> read;
    KRef<KImage> image;
    K_OK(Read(Saved(record), test.edition.standard, 0, read.Out()));
    EXPECT_EQ(ImageOf(read)->picture.depth, test.depth);
    K_OK(IirIrisImageToKImage(ImageOf(read), 0, image.Out()));
    KPixelFormat format;
    K_OK(KPixelFormatGetUnseparatedFormat(image->pixelFormat, &format));
    EXPECT_EQ(format, test.stored);
    // A decoder may return the colours in separate planes, whose rows hold other bytes than the
    // interleaved source. Such a picture is checked by its format only. Otherwise the first 60
    // bytes of row 7 must be identical, which is 60 pixels in 8 bit gray, 30 in 16 bit gray and 20
    // in RGB.
    if (format == image->pixelFormat)
      EXPECT_EQ(std::memcmp(image->Row(7), Image(test.given)->Row(7), width), 0);
  }

  const KRef<IIRecord> record = Record(editions[0], Mono_JPEG_LS), recent = Record(editions[2]);
  // This image is added without a picture, and the same one serves for each of the version 1.0
  // refusals below.
  KRef<IirIrisImage> image;
  K_OK(IirIrisImageCreate(Iso, iir10, 0, image.Out()));
  K_OK(IIRecordAddIrisImage(record, image));
  K_FAILS("-6 JPEG-LS image compression is not supported", IirIrisImageSetImage(image, 0, Image()));
  K_OK(IIRecordSetImageFormat(record, Mono_JPEG));
  K_OK(IIRecordSetRawImageWidth(record, 61));
  K_FAILS("-13 Image dimensions inconsistent width IIRecord raw image dimensions.",
          IirIrisImageSetImage(image, 0, Image()));
  // The right width is put back first, so that the depth is the only thing that disagrees with the
  // record.
  K_OK(IIRecordSetRawImageWidth(record, width));
  K_OK(IIRecordSetIntensityDepth(record, 16));
  K_FAILS("-13 Inconsistent IirIrisImage and IIRecord intensityDepth values.",
          IirIrisImageSetImage(image, 0, Image()));
  // AddImage stores an 8 bit picture without trouble; the second call is refused for its 16 bits.
  // The cases above show that 16 bits do work raw in version 1.0 and as JPEG 2000 in version 2.0.
  K_FAILS("-10 Uncompressed raw images shall have an 8 bit pixel depth in version 2.0",
          IirIrisImageSetImage(AddImage(recent), 0, Image(kpfGrayscale16U)));
}

TEST(IIRecordTest, RefusesWhatAnEditionLacks) {
  const KRef<IIRecord> old = Record(editions[0]), ansi = Record(editions[1]), recent = Record(editions[2]);
  const KRef<IirIrisImage> image = AddImage(old), ansiImage = AddImage(ansi), recentImage = AddImage(recent);
  K_FAILS("-6 Current field is supported only in IirIrisImage version 2.0.", IirIrisImageSetRange(image, 1));
  K_FAILS("-6 Current field is supported only in IirIrisImage version 1.0.",
          IirIrisImageSetQuality(recentImage, 1));
  K_FAILS("-6 Current field is supported only in IIRecord version 1.0.", IIRecordSetIrisDiameter(recent, 1));
  K_FAILS("-10 value is invalid (value)", IirIrisImageSetQuality(ansiImage, 25));
  K_FAILS("-10 imageFormat is invalid (imageFormat)", IirIrisImageSetImageFormat(recentImage, Mono_JPEG));
  // The version 1.0 record was made with Mono_Raw, and an image in it cannot have another format.
  K_FAILS("-13 Inconsistent IirIrisImage and IIRecord imageFormat values.",
          IirIrisImageSetImageFormat(image, Mono_JPEG));
  K_FAILS("-7 Can not set imageWidth after imageData was set.", IirIrisImageSetImageWidth(image, 1));
  // Setting the width that the data already has is accepted, so the refusal above is about a
  // change and not about the call.
  K_OK(IirIrisImageSetImageWidth(image, width));
  K_FAILS("-13 hValue format is invalid (hValue)", IIRecordSetDeviceUniqueIdentifier(old, u"X1"));
  // An image belongs to one record at most, and adding it again to the same record is refused as
  // well.
  K_FAILS("-7 IirIrisImage already has an owner", IIRecordAddIrisImage(old, image));
  const BdifQualityBlock block{{101, 7, 8}};
  K_FAILS("-10 pValue->qualityScore is invalid (pValue)", IirIrisImageAddQualityBlock(recentImage, &block));
  K_FAILS("-8 No more than 255 quality blocks are allowed",
          IirIrisImageSetQualityBlockCapacity(recentImage, 256));
}

TEST(IIRecordTest, SavesOnlyWhatCanBeRead) {
  KRef<KBuffer> buffer;
  const auto save = [&](HIIRecord hRecord) { return KObjectSaveToMemoryN(hRecord, 0, buffer.Out()); };
  const KRef<IIRecord> old = Record(editions[0]), recent = Record(editions[2]);
  K_FAILS("-7 IIRecord must have at least one iris", save(old));
  K_FAILS("-13 Representation count must be at least 1", save(recent));
  // Both records now hold one image of an unknown eye and one of the left eye, a mix that neither
  // version can save. Adding the images succeeds; the mix is noticed only on saving.
  for (const KRef<IIRecord>& record : {old, recent}) {
    AddImage(record);
    AddImage(record, BdifEyePosition::Left);
  }
  K_FAILS("-7 Two Positions of IirIrises in IIRecord must be not-bepUnknown and must not be equal",
          save(old));
  K_FAILS(
      "-12 IIRecord must have all IirIrisImages either with defined eye labels (right or left) either with "
      "undefined eye labels",
      save(recent));
  K_OK(IirIrisImageSetPosition(ImageOf(old), BdifEyePosition::Right));
  K_OK(save(old));
  K_OK(IirIrisImageSetImageData(ImageOf(old), nullptr));
  K_FAILS("-9 IirIrisimage desn't have image data", save(old));
  // The record can be saved again once the image without data is gone and another one stands for
  // the right eye.
  AddImage(old, BdifEyePosition::Right);
  K_OK(IIRecordRemoveIrisImageAt(old, 0));
  K_OK(IIRecordSetIrisScanType(old, BdifIrisScanType::Undefined));  // files have no code for it
  KRef<IIRecord> read;
  K_OK(Read(Saved(old), Iso, 0, read.Out()));
  // Undefined comes back as Corrected, so this value does not survive saving and reading.
  EXPECT_EQ(read->irisScanType, BdifIrisScanType::Corrected);
  old->imageFormat = Mono_PNG;  // lenient reading takes any
  K_FAILS("-12 imageFormat is out of range (imageFormat)", save(old));
  // The format has to be valid again, or saving would stop at it before the width is looked at.
  old->imageFormat = Mono_Raw;
  old->rawImageWidth = 0;
  K_FAILS("-12 rawImageWidth is zero (rawImageWidth)", save(old));
}

TEST(IIRecordTest, SaysWhatIsWrongWithARecord) {
  const KRef<IIRecord> old = Record(editions[0]), recent = Record(editions[2]);
  Fill(old);
  Fill(recent);
  const Bytes oldBytes = Saved(old), recentBytes = Saved(recent);
  const struct {
    const Bytes& bytes;
    // Offset of the one byte that is changed. In version 1.0 the header takes bytes 0 to 44, so 45
    // is the position of the first eye, and after its 3 byte header 49 is the low byte of the
    // first image number. In version 2.0 byte 15 ends the header and 19 is the low byte of the
    // first image's length, 2452 or 0x0994.
    KSizeType at;
    KUInt8 value;
    const char* error;
  } cases[] = {
      {oldBytes, 3, 'x', "-29 Invalid IIRecord format identifier"},
      {oldBytes, 5, 'a', "-29 IIRecord version[1] is not a digit"},
      {oldBytes, 5, '3', "-6 IIRecord version is not supported"},
      {oldBytes, 14, 3, "-29 IIRecord with more than two irises"},
      {oldBytes, 16, 46, "-29 IIRecord saved header size value is invalid"},
      {oldBytes, 17, 2, "-29 IIRecord saved IrisImageProperties value is invalid"},
      {oldBytes, 22, 3, "-29 IIRecord saved ImageFormat value is invalid"},
      {oldBytes, 27, 9, "-6 IIRecord saved IntensityDepth other than 8 or 16 is not supported"},
      {oldBytes, 44, 'M', "-29 IIRecord saved DeviceUniqueIdentifier value has non-NULL chars after the end"},
      {oldBytes, 45, 0, "-29 IirIris saved Position value is bepUnknown in IIRecord with two IirIrises"},
      {oldBytes, 49, 0, "-29 IirIrisImage saved ImageNumber value is zero"},
      {recentBytes, 15, 1, "-29 Eye label inconsistent with number of eyes represented."},
      {recentBytes, 19, 1, "-29 IirIrisImage saved length is not equal to expected"},
  };
  KRef<IIRecord> read;
  for (const auto& test : cases) {
    // Works on a copy, so each case has a single wrong byte and the error can come from nothing
    // else.
    Bytes bytes = test.bytes;
    bytes[test.at] = test.value;
    K_FAILS(test.error, Read(bytes, Iso, 0, read.Out()));
  }
  Bytes foreign = recentBytes;
  foreign[19] = 1;  // a wrong length, and a date in decimal digits
  // Each byte holds two decimal digits: 0x20, 0x15 is the year 2015 and 0x12 the month 12. Taken
  // as binary, the month would be 18. The last two bytes give no milliseconds.
  const KUInt8 date[] = {0x20, 0x15, 0x12, 0x31, 0x23, 0x59, 0x58, 0xFF, 0xFF};
  std::ranges::copy(date, foreign.begin() + 20);
  K_OK(Read(foreign, Iso, BDIF_LENIENT_READ, read.Out()));
  EXPECT_EQ(ImageOf(read)->capture.dateAndTime, (BdifCaptureDateTime{2015, 12, 31, 23, 59, 58}));
}

TEST(IIRecordTest, EveryEditionLeadsToEveryOther) {
  // Nine pairs, among them each edition to itself. The result is saved and read again, so a
  // conversion that leaves an unsavable record fails too.
  for (const BdifEdition& from : editions)
    for (const BdifEdition& to : editions) {
      const KRef<IIRecord> source = Record(from);
      KRef<IIRecord> record, read;
      KRef<KImage> image;
      Fill(source);
      K_OK(IIRecordCreateFromIIRecord(source, 0, to.standard, to.version, record.Out()));
      K_OK(Read(Saved(record), to.standard, 0, read.Out()));
      const IirIrisImage& right = *ImageOf(read, 2);
      EXPECT_EQ(right.position, BdifEyePosition::Right);
      EXPECT_EQ(right.picture.rotationAngle, 0x1234);
      // Quality is a single number in version 1.0 and a list of blocks in version 2.0. The 77 has
      // to survive in both directions.
      EXPECT_EQ(to.version == iir10 ? right.quality : right.qualityBlocks[0].score, 77);
      K_OK(IirIrisImageToKImage(ImageOf(read, 2), 0, image.Out()));
      EXPECT_EQ(std::memcmp(image->Row(7), Image()->Row(7), width), 0);
    }
}

TEST(IIRecordTest, KeepsPicturesThatAnotherEditionHasNoFormatFor) {
  const struct {
    BdifEdition from, to;
    // What the target falls back to. In version 2.0 a colour picture ends up as Mono_JPEG_2000,
    // and only its depth of 24 tells that it has colours.
    IirImageFormat format, expected;
    KPixelFormat pixelFormat;
    KUInt8 depth;
  } cases[] = {
      {editions[0], editions[2], RGB_Raw, Mono_JPEG_2000, kpfRgb8U, 24},
      {editions[0], editions[2], Mono_JPEG, Mono_JPEG_2000, kpfGrayscale8U, 8},
      {editions[2], editions[1], Mono_PNG, RGB_JPEG_2000, kpfRgb8U, 24},
      {editions[2], editions[0], Mono_PNG, Mono_JPEG_2000, kpfGrayscale16U, 16},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(KInt32(test.format));
    const KRef<IIRecord> source = Record(test.from, test.format);
    KRef<IIRecord> record, read;
    KRef<KImage> images[2];
    AddImage(source, BdifEyePosition::Left, test.format, test.pixelFormat);
    K_OK(IIRecordCreateFromIIRecord(source, 0, test.to.standard, test.to.version, record.Out()));
    K_OK(Read(Saved(record), test.to.standard, 0, read.Out()));
    EXPECT_EQ(ImageOf(read)->picture.format, test.expected);
    EXPECT_EQ(ImageOf(read)->picture.depth, test.depth);
    // The reference is the source as decoded, not the picture it was made from, because JPEG has
    // already changed the pixels by then.
    K_OK(IirIrisImageToKImage(ImageOf(source), 0, images[0].Out()));
    K_OK(IirIrisImageToKImage(ImageOf(read), 0, images[1].Out()));
    for (KRef<KImage>& image : images) {
      KRef<KImage> plain;
      // Both pictures are brought to one pixel format first, since different decoders may lay out
      // the colours differently and the bytes could not be compared.
      K_OK(KImageCreateFromImage(test.pixelFormat, 0, image, 0, plain.Out()));
      image = plain;
    }
    EXPECT_EQ(std::memcmp(images[0]->Row(7), images[1]->Row(7), width), 0);
  }
}

TEST(IIRecordTest, SaysWhatStandsAgainstAnotherEdition) {
  const KRef<IIRecord> old = Record(editions[0], Mono_JPEG_LS), recent = Record(editions[2]);
  KRef<IIRecord> record;
  KRef<IirIrisImage> image;
  K_OK(IirIrisImageCreate(Iso, iir10, 0, image.Out()));
  K_OK(IIRecordAddIrisImage(old, image));
  // The data is put in place directly, because setting a picture fails for JPEG-LS. Conversion
  // then has something to decompress, and has to refuse.
  K_OK(KBufferCreate(100, image->imageData.Out()));
  K_FAILS("-6 JPEG-LS image decompression is not supported",
          IIRecordCreateFromIIRecord(old, 0, Iso, iir20, record.Out()));
  K_FAILS("-5 Ansi standard is not supported in version 2.0.",
          IIRecordCreateFromIIRecord(old, 0, Ansi, iir20, record.Out()));
  const KRef<IIRecord> foreign = Record(editions[0]);
  AddImage(foreign)->quality = 150;  // as lenient reading may find it
  K_OK(IIRecordCreateFromIIRecord(foreign, 0, Iso, iir20, record.Out()));
  // A quality of 150 is no possible score, so the conversion leaves the block out instead of
  // failing.
  EXPECT_EQ(ImageOf(record)->qualityBlocks.count, 0);
  K_OK(IIRecordCreateFromIIRecord(recent, 0, Iso, iir10, record.Out()));  // one without images says nothing
  AddImage(recent);
  // Version 1.0 has one iris diameter for the whole record. The first image keeps its default and
  // the second gets 7, so there is no single value to take over.
  K_OK(IirIrisImageSetIrisDiameterLargest(AddImage(recent), 7));
  K_FAILS("-13 IirIrisImage headers contain different irisDiameterLargest values.",
          IIRecordCreateFromIIRecord(recent, 0, Iso, iir10, record.Out()));
}

TEST(IIRecordTest, SurvivesDamage) {
  for (const BdifEdition& edition : editions) {
    const KRef<IIRecord> record = Record(edition);
    Fill(record);
    for (const KRef<BdifView>& view : record->views)  // most damage shall hit what is about the data
      K_OK(KBufferCreate(20, static_cast<IirIrisImage&>(*view).imageData.Out()));
    const Bytes bytes = Saved(record);
    KTestDamage damage(bytes);
    for (KInt32 i = 0; i < 5000; i++) {
      KRef<IIRecord> read;
      // Odd rounds read leniently and even ones strictly. A refusal is a good outcome here; only
      // records that were read go on.
      if (Read(damage.Next(), edition.standard, i % 2 ? BDIF_LENIENT_READ : 0, read.Out()) < 0) continue;
      KRef<KBuffer> buffer;  // what can be read can be saved, or is refused
      KRef<KImage> image;
      (void)KObjectSaveToMemoryN(read, 0, buffer.Out());
      (void)IirIrisImageToKImage(ImageOf(read), 0, image.Out());
    }
  }
}
