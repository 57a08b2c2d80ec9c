#include "standards/iso/faces/FcrImages.h"

#include <cmath>

#include "standards/iso/common/BdifImageCoding.h"

namespace {

constexpr BdifImageCoding jpeg{KImageFormatGetJpeg, 100},
    jpeg2K{KImageFormatGetJpeg2K, 0, Jpeg2KProfile::FaceLossless}, png{KImageFormatGetPng};

const BdifImageCoding& CodingOf(FcrImageDataType type) {
  return type == FcrImageDataType::JPEG ? jpeg : type == FcrImageDataType::PNG ? png : jpeg2K;
}

constexpr struct {
  KPixelFormat format;
  FcrImageColorSpace colorSpace;
} colorSpaces[] = {
    {kpfGrayscale8U, FcrImageColorSpace::Grayscale8Bit},
    {kpfRgb8U, FcrImageColorSpace::RGB_24_Bit},
    {kpfGrayscale16U, fcrGrayscale16Bit},
    {kpfRgb16U, fcrRgb48Bit},
};

KResult CheckFrontal(FcrFaceImageType type, const KImage& image) {
  if (!FcrIsSizeValid(type, image.width, image.height))
    return KErrorReportW(keArgument,
                         u"Specified hImage width or height is invalid for the specified faceImageType");
  constexpr KSingle epsilon = std::numeric_limits<KSingle>::epsilon();
  if (FcrIsFrontal(type) && std::abs(image.horzResolution - image.vertResolution) >= epsilon)
    return KErrorReportW(
        keArgument, u"Specified hImage pixel aspect ratio is not one for specified frontal faceImageType");
  return 0;
}

// At most 16 bits a channel; JPEG files and the first edition have 8.
KResult GetStorable(HKImage hImage, const FcrFaceImage& face, HKImage* phStorable) {
  const bool hasDepth = face.edition.version == fcr30 && face.picture.dataType != FcrImageDataType::JPEG;
  const KInt32 bits = std::min(KSampleFormatGetBitsPerChannel(hImage->pixelFormat), hasDepth ? 16 : 8);
  KPixelFormat format;
  K_TRY(BdifImageGetPixelFormat(KPixelFormatGetPixelType(hImage->pixelFormat), bits, &format));
  return BdifImageGetPlain(hImage, format, phStorable);
}

}  // namespace

KResult FcrFaceImageSetImage(HFcrFaceImage hFaceImage, KUInt32, HKImage hImage) {
  K_NOT_NULL(hFaceImage);
  K_NOT_NULL(hImage);
  const FcrPicture& picture = hFaceImage->picture;
  K_VALID_AS(FcrIsFaceImageTypeValid(hFaceImage->edition, picture.type), u"faceImageType");
  K_VALID_AS(FcrIsImageDataTypeValid(hFaceImage->edition.version, picture.dataType), u"imageDataType");
  KRef<KImage> upright, storable;
  KRef<KBuffer> data;
  K_TRY(BdifImageGetUpright(hImage, upright.Out()));
  K_TRY(CheckFrontal(picture.type, *upright));
  K_TRY(GetStorable(upright, *hFaceImage, storable.Out()));
  K_TRY(BdifImageCheckRange(storable));
  const auto row =
      std::ranges::find_if(colorSpaces, [&](auto& r) { return r.format == storable->pixelFormat; });
  if (row == std::end(colorSpaces))
    return KErrorReportW(keArgument, u"Specified hImage pixel format is not supported");
  K_TRY(BdifImageEncode(storable, CodingOf(picture.dataType), data.Out()));

  K_TRY(FcrFaceImageSetWidth(hFaceImage, KUInt16(storable->width)));
  K_TRY(FcrFaceImageSetHeight(hFaceImage, KUInt16(storable->height)));
  K_TRY(KSet(hFaceImage, hFaceImage->picture.colorSpace, row->colorSpace, u"ImageColorSpace"));
  return FcrFaceImageSetImageData(hFaceImage, data);
}

KResult FcrFaceImageToKImage(HFcrFaceImage hFaceImage, KUInt32 flags, HKImage* phImage) {
  K_NOT_NULL(hFaceImage);
  const KResult result =
      BdifImageDecode(hFaceImage->imageData, CodingOf(hFaceImage->picture.dataType), flags, phImage);
  if (result >= 0) return result;
  return BdifImageDecode(hFaceImage->imageData, {}, flags, phImage);  // some records name another format
}

KResult FCRecordAddFaceImageFromImage(HFCRecord hRecord, FcrFaceImageType faceImageType,
                                      FcrImageDataType imageDataType, HKImage hImage, KUInt32 flags,
                                      HFcrFaceImage* phFaceImage) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFaceImage);
  KRef<FcrFaceImage> face;
  K_TRY(FcrFaceImageCreate(hRecord->edition.standard, hRecord->edition.version, flags | hRecord->flags,
                           face.Out()));
  K_TRY(FcrFaceImageSetImageDataType(face, imageDataType));
  K_TRY(FcrFaceImageSetFaceImageType(face, faceImageType));
  K_TRY(FcrFaceImageSetImage(face, flags, hImage));
  K_TRY(hRecord->Attach(face));
  *phFaceImage = face.Detach();
  return 0;
}

KResult FCRecordCreateFromImage(HKImage hImage, FcrFaceImageType faceImageType,
                                FcrImageDataType imageDataType, KUInt32 flags, BdifStandard standard,
                                KVersion version, HFCRecord* phRecord) {
  K_NOT_NULL(phRecord);
  KRef<FCRecord> record;
  KRef<FcrFaceImage> face;
  K_TRY(FCRecordCreate(standard, version, flags, record.Out()));
  K_TRY(FCRecordAddFaceImageFromImage(record, faceImageType, imageDataType, hImage, flags, face.Out()));
  *phRecord = record.Detach();
  return 0;
}
