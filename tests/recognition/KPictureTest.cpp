// Pictures go many ways before somebody is enrolled from them, and who is in them stays the same.

#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"
#include "media/image/KImageResample.h"
#include "media/image/KImageWriter.h"
#include "standards/ansinist/faces/ANType10Record.h"
#include "standards/ansinist/pictures/ANImageData.h"
#include "standards/ansinist/pictures/ANType14Record.h"
#include "standards/iso/faces/FcrImages.h"
#include "standards/iso/fingers/FirImages.h"
#include "tests/biometrics/fingers/enrolment/KFTestExtraction.h"
#include "tests/recognition/Ways.h"

namespace {

template <auto getFormat>
KResult SaveAs(HKImage hImage, HKImage* phBack) {
  KRef<KImageFormat> format;
  KRef<KBuffer> file;
  K_TRY(getFormat(format.Out()));
  K_TRY(KImageSaveToMemory(hImage, format, nullptr, 0, file.Out()));
  return KImageCreateFromMemory(file->ptr, file->size, nullptr, 0, nullptr, phBack);
}

// As a scanner of 250 pixels per inch gives it: many files count by the metre, and whole pixels.
template <auto getFormat>
KResult SaveHalf(HKImage hImage, HKImage* phBack) {
  KRef<KImage> half;
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  K_TRY(KImageResample(hImage, 0, 0, width, height, width / 2, height / 2, kimAverage, half.Out()));
  half->horzResolution = half->vertResolution = 249.99f;
  return SaveAs<getFormat>(half, phBack);
}

KResult PutOnPage(HKImage hImage, HKImage* phBack) {
  constexpr KUInt32 margin = 750;
  return KCopyOut(
      KFTestOnPaper(*hImage, hImage->width + 2 * margin, hImage->height + 2 * margin, margin, margin),
      phBack);
}

template <BdifStandard standard, const KVersion& version, FirImageCompressionAlgorithm compression>
KResult ExchangePrint(HKImage hImage, HKImage* phBack) {
  KRef<FIRecord> record, read;
  KRef<FirFingerView> view;
  KRef<KBuffer> file;
  K_TRY(FIRecordCreateFromKImage(hImage, 30, BdifScaleUnits::PixelsPerInch, 500, 500, 8, compression,
                                 BdifFPPosition::LeftThumb, 0, standard, version, record.Out()));
  K_TRY(KObjectSaveToMemoryN(record, 0, file.Out()));
  K_TRY(FIRecordCreateFromKBuffer(file, 0, standard, nullptr, read.Out()));
  K_TRY(FIRecordGetFingerView(read, 0, view.Out()));
  return FirFingerViewToKImage(view, 0, phBack);
}

template <BdifStandard standard, const KVersion& version, FcrImageDataType dataType>
KResult ExchangeFace(HKImage hImage, HKImage* phBack) {
  KRef<FCRecord> record, read;
  KRef<FcrFaceImage> face;
  KRef<KBuffer> file;
  K_TRY(
      FCRecordCreateFromImage(hImage, FcrFaceImageType::Basic, dataType, 0, standard, version, record.Out()));
  K_TRY(KObjectSaveToMemoryN(record, 0, file.Out()));
  K_TRY(FCRecordCreateFromBuffer(file, 0, standard, nullptr, read.Out()));
  K_TRY(FCRecordGetFaceImage(read, 0, face.Out()));
  return FcrFaceImageToKImage(face, 0, phBack);
}

KResult Describe(HANType14Record hRecord) {
  K_TRY(ANFPImageAsciiBinaryRecordSetImpressionType(hRecord, BdifFPImpressionType::LiveScanPlain));
  return ANFPImageAsciiBinaryRecordAddPositionEx(hRecord, BdifFPPosition::LeftThumb);
}
KResult Describe(HANType10Record hRecord) {
  K_TRY(ANType10RecordSetImageType(hRecord, ANImageType::Face));
  return ANType10RecordSetSubjectAcquisitionProfile(hRecord, 1);
}

template <class Record, auto getType, const KVersion& version, ANImageCompressionAlgorithm compression>
KResult SendPicture(HKImage hImage, HKImage* phBack) {
  KRef<ANRecordType> type;
  KRef<ANRecord> created;
  KRef<ANTemplate> transaction, read;
  KRef<KBuffer> file;
  KDateTime date;
  K_TRY(CreateTransaction(version, transaction.Out()));
  K_TRY(ANType1RecordGetDate(static_cast<HANType1Record>(HANRecord(transaction->records[0])), &date));
  K_TRY(getType(type.Out()));
  K_TRY(ANImageRecordCreate(type, version, -1, KInt32(compression), 0, created.Out()));
  const auto hRecord = static_cast<Record*>(&*created);
  K_TRY(ANAsciiBinaryRecordSetSourceAgency(hRecord, u"ORIGINATOR"));
  K_TRY(ANAsciiBinaryRecordSetDate(hRecord, date));
  K_TRY(ANImageAsciiBinaryRecordSetScaleUnits(hRecord, BdifScaleUnits::PixelsPerCentimeter));
  K_TRY(ANImageAsciiBinaryRecordSetImage(hRecord, hImage, 0));
  K_TRY(Describe(hRecord));
  K_TRY(ANTemplateAddRecord(transaction, hRecord));
  K_TRY(KObjectSaveToMemoryN(transaction, 0, file.Out()));
  K_TRY(ANTemplateCreateFromMemory(file, ANValidationLevel::Standard, ANEncodingType::Traditional, 0, nullptr,
                                   read.Out()));
  return ANImageAsciiBinaryRecordToImage(static_cast<Record*>(&*read->records[1]), 0, phBack);
}

enum Kind { ofPrints = 1, ofFaces = 2, ofEyes = 4, ofAll = 7 };
using enum BdifStandard;
using enum ANImageCompressionAlgorithm;
constexpr struct {
  const char* name;
  KResult (*go)(HKImage hImage, HKImage* phBack);
  KInt32 kinds = ofAll;
} pictureWays[] = {
    {"PNG", SaveAs<KImageFormatGetPng>},
    {"JPEG", SaveAs<KImageFormatGetJpeg>},
    {"BMP", SaveAs<KImageFormatGetBmp>},
    {"WebP", SaveAs<KImageFormatGetWebP>},
    {"WSQ", SaveAs<KImageFormatGetWsq>},
    {"JPEG 2000", SaveAs<KImageFormatGetJpeg2K>},
    {"IHead", SaveAs<KImageFormatGetIHead>},
    {"half a PNG", SaveHalf<KImageFormatGetPng>, ofPrints},
    {"half a BMP", SaveHalf<KImageFormatGetBmp>, ofPrints},
    {"a white page", PutOnPage, ofPrints},
    {"ISO 1.0", ExchangePrint<Iso, fir10, FirImageCompressionAlgorithm::WSQ>, ofPrints},
    {"ISO 2.0", ExchangePrint<Iso, fir20, FirImageCompressionAlgorithm::JPEG_2000>, ofPrints},
    {"ANSI 1.0", ExchangePrint<Ansi, fir10, FirImageCompressionAlgorithm::PNG>, ofPrints},
    {"ANSI 2.5", ExchangePrint<Ansi, fir25, FirImageCompressionAlgorithm::BitPacked>, ofPrints},
    {"ISO 1.0", ExchangeFace<Iso, fcr10, FcrImageDataType::JPEG>, ofFaces},
    {"ISO 3.0", ExchangeFace<Iso, fcr30, FcrImageDataType::PNG>, ofFaces},
    {"ANSI 1.0", ExchangeFace<Ansi, fcr10, FcrImageDataType::JPEG_2000>, ofFaces},
    {"Type-14 of 4.0", SendPicture<ANType14Record, ANRecordTypeGetType14, an40, WSQ_20>, ofPrints},
    {"Type-14 of 5.2", SendPicture<ANType14Record, ANRecordTypeGetType14, an52, PNG>, ofPrints},
    {"Type-10 of 4.0", SendPicture<ANType10Record, ANRecordTypeGetType10, an40, JPEG_B>, ofFaces},
    {"Type-10 of 5.2", SendPicture<ANType10Record, ANRecordTypeGetType10, an52, JP2>, ofFaces},
};

KRef<KImage> ShowFinger(Shown shown) { return ImageOf(10 * shown.person.fingers, shown.time + 1); }
KRef<KImage> ShowFace(Shown shown) {
  KDrawnHead head;
  K_EXPECT_OK(KDrawHead({.yaw = 4. * double(shown.time), .seed = shown.time}, &head));
  head.image->horzResolution = head.image->vertResolution = 300;  // police files ask for it
  return head.image;
}
KRef<KImage> ShowEye(Shown shown) {
  KEyeImage eye;
  K_EXPECT_OK(KEyeImageCreate(KDrawEye(shown.person.eye, shown.time + 1), &eye));
  return eye.image;
}

template <class T, KResult (*enrol)(HKImage, T**)>
Template Enrol(HKImage hImage) {
  KRef<T> found;
  K_EXPECT_OK(enrol(hImage, found.Out()));
  return found ? Save(found) : Template();
}

KResult QuicklyFromAny(HKImage hImage, HKFRecord* phPrint) {  // it takes grey images only
  KRef<KImage> image;
  K_TRY(KPrintImageFromImage(hImage, image.Out()));
  return Quickly(image, phPrint);
}

constexpr struct {
  const char* name;
  Kind kind;
  KRef<KImage> (*show)(Shown shown);
  Template (*enrol)(HKImage hImage);
} sitters[] = {
    {"a finger", ofPrints, ShowFinger, Enrol<KFRecord, QuicklyFromAny>},
    {"the engine's finger", ofPrints, ShowFinger, Enrol<KFRecord, ByEngine>},
    {"a face", ofFaces, ShowFace, Enrol<KLTemplate, EnrolFace>},
    {"an eye", ofEyes, ShowEye, Enrol<KERecord, EnrolEye>},
};

}  // namespace

TEST(KPictureTest, WhoeverIsEnrolledFromAPictureThatCameBackIsKnown) {
  for (const auto& sitter : sitters) {
    const Template known = sitter.enrol(sitter.show({somebody, 0}));
    const KRef<KImage> picture = sitter.show({somebody, 1});
    for (const auto& way : pictureWays) {
      if (!(way.kinds & sitter.kind)) continue;
      SCOPED_TRACE(std::string(sitter.name) + " > " + way.name);
      KRef<KImage> back;
      KInt32 score = -1;
      K_EXPECT_OK(way.go(picture, back.Out()));
      const Template shown = back ? sitter.enrol(back) : Template();
      if (!shown.empty()) K_EXPECT_OK(Identify(known, shown, &score));
      EXPECT_GE(score, 48);
    }
  }
}
