#include "standards/iso/fingers/FirImages.h"

#include <bit>

#include "media/formats/KResolution.h"
#include "standards/iso/common/BdifImageCoding.h"
#include "standards/iso/common/BdifRawPixels.h"

namespace {

using enum FirImageCompressionAlgorithm;

constexpr KUInt16 maxNumber = 0xFFFF;  // that a view has room for

KResult Refuse(const KWChar* message) { return KErrorReportW(keArgument, message); }

// ---- How images are stored ----

struct Coding {
  FirImageCompressionAlgorithm compression;
  BdifImageCoding files;
};
constexpr Coding codings[] = {
    {WSQ, {KImageFormatGetWsq}},
    {JPEG, {KImageFormatGetJpeg, 95}},
    {JPEG_2000, {KImageFormatGetJpeg2K, 0, Jpeg2KProfile::Fingerprint_1000_PPI}},
    {PNG, {KImageFormatGetPng}},
    {JPEG_2000_Lossless, {KImageFormatGetJpeg2K, 0, Jpeg2KProfile::FingerprintLossless}},  // in 2.0 only
};

const BdifImageCoding* FindCoding(KVersion version, FirImageCompressionAlgorithm compression) {
  const auto coding = std::ranges::find(codings, compression, &Coding::compression);
  const bool isKnown = coding != std::end(codings) && (compression != JPEG_2000_Lossless || version == fir20);
  return isKnown ? &coding->files : nullptr;
}

bool IsRaw(const FirImageSettings& settings) {
  return settings.compression == NotBitPacked || settings.compression == BitPacked;
}
BdifRawFormat RawFormatOf(const FirImageSettings& settings) {
  return {settings.pixelDepth, settings.compression == BitPacked};
}

KResult GetRawSize(const BdifRawFormat& format, KUInt32 width, KUInt32 height, const KWChar* tooLarge,
                   KSizeType* pSize) {
  const KInt32 depth = format.depth;
  K_IN_RANGE(depth, 1, 16);
  const KUInt64 size = format.Stride(width) * height;
  *pSize = KSizeType(size);
  return size <= K_UINT_MAX ? KResult(0) : KErrorReportW(keOverflow, tooLarge);
}

KResult PackPixels(const FirImageSettings& settings, KInt32 bitsPerPixel, const void* pPixels,
                   KSizeType stride, KUInt32 width, KUInt32 height, HKBuffer* phData) {
  const BdifRawFormat format = RawFormatOf(settings);
  KSizeType size = 0;
  K_TRY(GetRawSize(format, width, height, u"FirFingerView image data length is greater than K_SIZE_TYPE_MAX",
                   &size));
  K_TRY(KBufferCreate(size, phData));
  BdifRawPixelsWrite(format, KBufferBytes(*phData).data(), bitsPerPixel, static_cast<const KUInt8*>(pPixels),
                     stride, width, height);
  return 0;
}

KResult Encode(const KImage& image, KVersion version, const FirImageSettings& settings, HKBuffer* phData) {
  if (IsRaw(settings))
    return PackPixels(settings, KPixelFormatGetBitsPerPlanePixel(image.pixelFormat), image.Row(0),
                      image.stride, image.width, image.height, phData);
  const BdifImageCoding* const pCoding = FindCoding(version, settings.compression);
  if (!pCoding)
    return KErrorReportW(keNotImplemented,
                         u"FirFingerView creation from KImage to the specified image "
                         u"compression algorithm is not implemented");
  return BdifImageEncode(const_cast<HKImage>(&image), *pCoding, phData);
}

// ---- Whether an image fits its view ----

// In the units of the settings; false when no record can say it.
bool TakeResolution(const KImage& image, FirImageSettings& settings) {
  const KDouble unit = settings.IsPerCentimeter() ? 2.54 : 1, horz = image.horzResolution / unit,
                vert = image.vertResolution / unit;
  settings.horzImageResolution = KUInt16(KRoundResolution(horz, maxNumber));
  settings.vertImageResolution = KUInt16(KRoundResolution(vert, maxNumber));
  return std::max(horz, vert) <= maxNumber;
}

KResult CheckResolution(HFirFingerView hFingerView, const FirImageSettings& settings,
                        const FirImageSettings& taken) {
  constexpr FirResolutionMessages messages{
      u"KImage horzImageResolution is greater than FirFingerView horzScanResolution",
      u"vertImageResolution is greater than vertScanResolution",
      u"KImage pixel aspect ratio specified by horzImageResolution and vertImageResolution is invalid"};
  const bool isHorzSame = taken.horzImageResolution == settings.horzImageResolution,
             isVertSame = taken.vertImageResolution == settings.vertImageResolution;
  if (hFingerView->edition.version == fir10)
    return isHorzSame && isVertSame
               ? KResult(0)
               : Refuse(u"Specified hImage resolution is not equal to FIRecord image resolution");
  const bool isHorzSet = settings.horzImageResolution != 0, isVertSet = settings.vertImageResolution != 0;
  if ((isHorzSet && !isHorzSame) || (isVertSet && !isVertSame))
    return Refuse(u"Specified hImage resolution is not equal to FirFingerView resolution");
  if (isHorzSet && isVertSet) return 0;
  K_TRY(FirCheckResolutions(taken, messages));
  K_TRY(FirCheckImageResolution(hFingerView, taken.horzImageResolution));
  return FirCheckImageResolution(hFingerView, taken.vertImageResolution);
}

KResult GetGray(HKImage hImage, const FirImageSettings& settings, HKImage* phGray) {
  const KInt32 bits = settings.compression == WSQ ? 8 : KSampleFormatGetBitsPerChannel(hImage->pixelFormat);
  KPixelFormat format;
  K_TRY(BdifImageGetPixelFormat(KPixelType::Grayscale, std::min(bits, 16), &format));
  return BdifImageGetPlain(hImage, format, phGray);
}

KResult CheckPixels(HKImage hImage, KVersion version, const FirImageSettings& settings) {
  const KInt32 bits = KPixelFormatGetBitsPerPlanePixel(hImage->pixelFormat), depth = settings.pixelDepth;
  if ((IsRaw(settings) && bits != KInt32(std::bit_ceil(KUInt32(depth)))) ||
      (FindCoding(version, settings.compression) && bits != depth))
    return Refuse(version == fir10
                      ? u"Specified hImage pixel format is not compatible with FIRecord settings"
                      : u"Specified hImage pixel format is not compatible with FirFingerView settings");
  return BdifImageCheckRange(hImage);
}

// The view changes when all has gone well.
KResult SetImage(HFirFingerView hFingerView, const FIRecord* hRecord, HKImage hImage) {
  const KVersion version = hFingerView->edition.version;
  const FirImageSettings settings = FirFingerViewGetImageSettings(*hFingerView, hRecord);
  FirImageSettings taken = settings;
  KRef<KImage> upright, gray;
  KRef<KBuffer> data;
  K_TRY(BdifImageGetUpright(hImage, upright.Out()));
  if (upright->resolutionIsAspectRatio)
    return Refuse(
        u"hImage which has resolution specified as aspect ratio is not allowed for this record type");
  if (!TakeResolution(*upright, taken))
    return Refuse(u"Specified hImage resolution is more than K_USHORT_MAX");
  K_TRY(CheckResolution(hFingerView, settings, taken));
  K_TRY(GetGray(upright, settings, gray.Out()));
  K_TRY(CheckPixels(gray, version, settings));
  K_TRY(Encode(*gray, version, settings, data.Out()));

  if (version != fir10) {
    K_TRY(FirFingerViewSetHorzImageResolution(hFingerView, taken.horzImageResolution));
    K_TRY(FirFingerViewSetVertImageResolution(hFingerView, taken.vertImageResolution));
  }
  K_TRY(FirFingerViewSetHorzLineLength(hFingerView, KUInt16(gray->width)));
  K_TRY(FirFingerViewSetVertLineLength(hFingerView, KUInt16(gray->height)));
  return FirFingerViewSetImageData(hFingerView, data);
}

KResult PutSettings(HFirFingerView hFingerView, const FirImageSettings& settings) {
  if (hFingerView->edition.version == fir10) return 0;  // the record has them
  K_TRY(FirFingerViewSetScaleUnits(hFingerView, settings.scaleUnits));
  K_TRY(FirFingerViewSetHorzScanResolution(hFingerView, settings.horzScanResolution));
  K_TRY(FirFingerViewSetVertScanResolution(hFingerView, settings.vertScanResolution));
  K_TRY(FirFingerViewSetPixelDepth(hFingerView, settings.pixelDepth));
  return hFingerView->edition.version == fir20
             ? FirFingerViewSetImageCompressionAlgorithm(hFingerView, settings.compression)
             : KResult(0);
}

KResult AddView(HFIRecord hRecord, BdifFPPosition position, const FirImageSettings& settings, HKImage hImage,
                KInt32* pIndex) {
  KRef<FirFingerView> view;
  K_TRY(FirFingerViewCreate(hRecord->edition.standard, hRecord->edition.version, hRecord->flags, view.Out()));
  K_TRY(FirFingerViewSetPosition(view, position));
  K_TRY(PutSettings(view, settings));
  K_TRY(SetImage(view, hRecord, hImage));
  return hRecord->Attach(view, pIndex);
}

KResult CheckAgreement(const FIRecord& record, const FirImageSettings& settings) {
  const FirImageSettings& own = record.image;
  if (record.edition.version == fir20) return 0;
  if (record.edition.version == fir25)
    return settings.compression == own.compression
               ? KResult(0)
               : Refuse(
                     u"Specified image compression algorithm is not equal to FIRecord compression "
                     u"algorithm in version 2.5");
  if (settings.scaleUnits != own.scaleUnits)
    return Refuse(u"Specified scale units is not equal to FIRecord scale units in version 1.0");
  if (settings.horzScanResolution != own.horzScanResolution ||
      settings.vertScanResolution != own.vertScanResolution)
    return Refuse(
        u"Specified scanning resolution is not equal to FIRecord scanning resolution in version 1.0");
  if (settings.horzImageResolution != own.horzImageResolution ||
      settings.vertImageResolution != own.vertImageResolution || settings.pixelDepth != own.pixelDepth)
    return Refuse(u"Specified image resolution is not equal to FIRecord resolution in version 1.0");
  if (settings.compression != own.compression)
    return Refuse(
        u"Specified image compression algorithm is not equal to FIRecord compression algorithm in version "
        u"1.0");
  return FirCheckDepthCompatible(settings);
}

KResult CheckLevel(const FIRecord& record) {  // where the record has one
  if (record.edition.version == fir10) K_TRY(FirCheckResolutionCompatible(record.edition, record.image));
  return FirIsLevelValid(record.edition.standard, record.imageAcquisitionLevel)
             ? FirCheckLevel(record.Images(), record.edition.standard, record.imageAcquisitionLevel)
             : KResult(0);
}

}  // namespace

// ---- Views ----

KResult FirFingerViewSetImage(HFirFingerView hFingerView, KUInt32, HKImage hImage) {
  K_NOT_NULL(hImage);
  if (!hFingerView) return KErrorReportW(keNullReference);
  const KRef<FIRecord> record = BdifViewRecord<FIRecord>(*hFingerView);
  if (!record && hFingerView->edition.version != fir20)
    return Refuse(u"FirFingerView must have FIRecord in versions 1.0. and 2.5.");
  return SetImage(hFingerView, record, hImage);
}

KResult FirFingerViewSetPixels(HFirFingerView hFingerView, KInt32 bitsPerPixel, const void* pixels,
                               KSizeType stride) {
  K_NOT_NULL(hFingerView);
  K_NOT_NULL(pixels);
  K_VALID(bitsPerPixel >= 1 && bitsPerPixel <= 16 && std::has_single_bit(KUInt32(bitsPerPixel)),
          bitsPerPixel);
  const KRef<FIRecord> record = BdifViewRecord<FIRecord>(*hFingerView);
  if (!record && hFingerView->edition.version != fir20)
    return Refuse(u"FirFingerView must have FIRecord in version 1.0.");
  KRef<KBuffer> data;
  K_TRY(PackPixels(FirFingerViewGetImageSettings(*hFingerView, record), bitsPerPixel, pixels, stride,
                   hFingerView->horzLineLength, hFingerView->vertLineLength, data.Out()));
  return FirFingerViewSetImageData(hFingerView, data);
}

KResult FirFingerViewToKImage(HFirFingerView hFingerView, KUInt32 flags, HKImage* phImage) {
  K_NOT_NULL(hFingerView);
  K_NOT_NULL(phImage);
  const KRef<FIRecord> record = BdifViewRecord<FIRecord>(*hFingerView);
  if (!record) return KErrorReportW(keNullReference);
  const FirImageSettings settings = FirFingerViewGetImageSettings(*hFingerView, record);
  const auto perInch = [&](KUInt16 value) {
    return settings.IsPerCentimeter() ? KSingle(KRoundResolution(value * 2.54)) : KSingle(value);
  };
  const KSingle horzResolution = perInch(settings.horzImageResolution),
                vertResolution = perInch(settings.vertImageResolution);
  if (IsRaw(settings))
    return FirFingerViewRawToKImage(settings.pixelDepth, settings.compression == BitPacked, horzResolution,
                                    vertResolution, hFingerView->horzLineLength, hFingerView->vertLineLength,
                                    hFingerView->imageData, phImage);
  const BdifImageCoding* const pCoding = FindCoding(hFingerView->edition.version, settings.compression);
  if (!pCoding)
    return KErrorReportW(keNotImplemented,
                         u"FirFingerView conversion to KImage from the specified image "
                         u"compression algorithm is not implemented");
  KRef<KImage> image;
  K_TRY(BdifImageDecode(hFingerView->imageData, *pCoding, flags, image.Out()));
  K_TRY(KImageSetHorzResolution(image, horzResolution));
  K_TRY(KImageSetVertResolution(image, vertResolution));
  K_TRY(KImageSetResolutionIsAspectRatio(image, false));
  *phImage = image.Detach();
  return 0;
}

KResult FirFingerViewRawToKImage(KInt32 depth, KBoolean bitPacked, KSingle horzResolution,
                                 KSingle vertResolution, KUInt32 width, KUInt32 height, HKBuffer hImageData,
                                 HKImage* phImage) {
  const BdifRawFormat format{depth, bool(bitPacked)};
  KSizeType size = 0;
  K_TRY(GetRawSize(format, width, height,
                   u"FirFingerView expected image data length is greater than K_SIZE_TYPE_MAX", &size));
  const auto data = KBufferBytes(hImageData);
  if (data.size() != size)
    return KErrorReportW(keFormat,
                         u"FirFingerView stored and expected uncompressed image data length do not match");
  K_NOT_NULL(phImage);
  const KInt32 bits = KInt32(std::bit_ceil(KUInt32(depth)));
  KPixelFormat pixelFormat;
  KRef<KImage> image;
  K_TRY(BdifImageGetPixelFormat(KPixelType::Grayscale, bits, &pixelFormat));
  K_TRY(KImageCreate(pixelFormat, std::max(width, 1u), std::max(height, 1u), 0, 0, image.Out()));
  K_TRY(KImageSetHorzResolution(image, horzResolution));
  K_TRY(KImageSetVertResolution(image, vertResolution));
  if (size > 0) BdifRawPixelsRead(format, data.data(), bits, image->Row(0), image->stride, width, height);
  *phImage = image.Detach();
  return 0;
}

// ---- Records ----

KResult FIRecordAddFingerViewFromKImage(HFIRecord hRecord, BdifFPPosition position, HKImage hImage,
                                        HFirFingerView* phFingerView) {
  K_NOT_NULL(hRecord);
  if (hRecord->edition.version != fir10)
    return KErrorReportW(keNotSupported, u"Current function is supported only in FIRecord version 1.0.");
  K_NOT_NULL(hImage);
  K_NOT_NULL(phFingerView);
  KInt32 index;
  K_TRY(AddView(hRecord, position, hRecord->image, hImage, &index));
  return FIRecordGetFingerView(hRecord, index, phFingerView);
}

KResult FIRecordAddFingerViewFromKImageEx(HFIRecord hRecord, BdifFPPosition position,
                                          BdifScaleUnits scaleUnits, KUInt16 horzScanResolution,
                                          KUInt16 vertScanResolution, KUInt8 pixelDepth,
                                          FirImageCompressionAlgorithm imageCompressionAlgorithm,
                                          HKImage hImage, HFirFingerView* phFingerView) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hImage);
  K_NOT_NULL(phFingerView);
  FirImageSettings settings{scaleUnits, horzScanResolution, vertScanResolution,       0,
                            0,          pixelDepth,         imageCompressionAlgorithm};
  (void)TakeResolution(*hImage, settings);  // the view's check says what is wrong with it
  KInt32 index;
  K_TRY(CheckAgreement(*hRecord, settings));
  K_TRY(AddView(hRecord, position, settings, hImage, &index));
  const KResult result = CheckLevel(*hRecord);
  if (result < 0) {
    K_TRY(hRecord->Detach(index));
    return result;
  }
  return FIRecordGetFingerView(hRecord, index, phFingerView);
}

KResult FIRecordCreateFromKImage(HKImage hImage, KUInt16 imageAcquisitionLevel, BdifScaleUnits scaleUnits,
                                 KUInt16 horzScanResolution, KUInt16 vertScanResolution, KUInt8 pixelDepth,
                                 FirImageCompressionAlgorithm imageCompressionAlgorithm,
                                 BdifFPPosition position, KUInt32 flags, BdifStandard standard,
                                 KVersion version, HFIRecord* phRecord) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phRecord);
  K_VALID(FirIsScaleUnitsValid(scaleUnits), scaleUnits);
  FirImageSettings settings{scaleUnits, horzScanResolution, vertScanResolution,       0,
                            0,          pixelDepth,         imageCompressionAlgorithm};
  if (!TakeResolution(*hImage, settings) || !FirIsAspectRatioValid(settings))
    return Refuse(
        u"Specified hImage pixel aspect ratio specified by its HorzResolution and VertResolution "
        u"is invalid");
  K_TRY(FirCheckResolutions(settings));
  K_VALID(FirIsPixelDepthValid(pixelDepth), pixelDepth);
  K_VALID(FirIsCompressionValid(version, imageCompressionAlgorithm), imageCompressionAlgorithm);
  K_TRY(FirCheckDepthCompatible(settings));

  KRef<FIRecord> record;
  KRef<FirFingerView> view;
  K_TRY(FIRecordCreate(standard, version, flags, record.Out()));
  if (version == fir10) {
    K_TRY(FIRecordSetScaleUnits(record, scaleUnits));
    K_TRY(FIRecordSetHorzScanResolution(record, horzScanResolution));
    K_TRY(FIRecordSetVertScanResolution(record, vertScanResolution));
    K_TRY(FIRecordSetHorzImageResolution(record, settings.horzImageResolution));
    K_TRY(FIRecordSetVertImageResolution(record, settings.vertImageResolution));
    K_TRY(FIRecordSetPixelDepth(record, pixelDepth));
  }
  if (version != fir20) {
    K_TRY(FIRecordSetImageAcquisitionLevel(record, imageAcquisitionLevel));
    K_TRY(FIRecordSetImageCompressionAlgorithm(record, imageCompressionAlgorithm));
  }
  K_TRY(FIRecordAddFingerViewFromKImageEx(record, position, scaleUnits, horzScanResolution,
                                          vertScanResolution, pixelDepth, imageCompressionAlgorithm, hImage,
                                          view.Out()));
  *phRecord = record.Detach();
  return 0;
}
