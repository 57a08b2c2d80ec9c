#include "media/image/KImageReader.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {KPropertyOf<KImageReaderGetFormat>(u"Format")};

K_OBJECT_TYPE(KImageReader, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties)

KResult KImageReader::CanReadMoreFrames(KBoolean* pValue) {
  *pValue = false;
  return 0;
}
KResult KImageReader::Open(KUInt32) { return 0; }
KResult KImageReader::ReadFrame(KUInt32, HKImageInfo, HKImage*, KBoolean*) {
  return KErrorReportW(keNotImplemented);
}

KResult KImageReaderCreate(HKImageFormat hFormat, HKStream hStream, KUInt32 flags, HKImageReader* phReader) {
  K_NOT_NULL(hFormat);
  K_NOT_NULL(hStream);
  if (!hFormat->declaration.readerTypeOf)
    return KErrorReportW(keNotSupported, u"The image format does not support reading");
  K_NOT_NULL(phReader);
  KRef<KImageReader> reader;
  K_TRY(KCreateAs(hFormat->declaration.readerTypeOf, reader.Out()));
  reader->format = hFormat;
  reader->stream = hStream;
  if (hStream->canSeek) K_TRY(KStreamGetPosition(hStream, &reader->startPosition));
  K_TRY(reader->Open(flags));
  *phReader = reader.Detach();
  return 0;
}

KResult KImageReaderGetFormat(HKImageReader hReader, HKImageFormat* phValue) {
  K_GET(hReader, format, phValue);
}

KResult KImageReaderGetSize(HKImageReader hReader, KSizeType* pSize) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pSize);
  return KStreamGetDistanceFrom(hReader->stream, hReader->startPosition, pSize);
}

KResult KImageReaderRead(HKImageReader hReader, KUInt32 flags, HKImageInfo* phInfo, HKImage* phImage) {
  if (!phInfo) K_NOT_NULL(phImage);
  K_NOT_NULL(hReader);
  KRef<KImageInfo> info;
  KRef<KImage> image;
  KBoolean isThere = true;
  if (hReader->hasRead) K_TRY(hReader->CanReadMoreFrames(&isThere));
  if (isThere) {
    K_TRY(KImageInfoCreateForFormat(hReader->format, info.Out()));
    hReader->hasRead = true;
    isThere = false;
    K_TRY(hReader->ReadFrame(flags, info, phImage ? image.Out() : nullptr, &isThere));
  }
  if (!isThere) info = nullptr, image = nullptr;
  if (image) image->info = info;
  if (phInfo) *phInfo = info.Detach();
  if (phImage) *phImage = image.Detach();
  return 0;
}

KResult KImageReaderReadInfo(HKImageReader hReader, KUInt32 flags, HKImageInfo* phInfo) {
  K_NOT_NULL(phInfo);
  return KImageReaderRead(hReader, flags, phInfo, nullptr);
}

KResult KImageCreateFromMemory(const void* pData, KSizeType size, HKImageFormat hImageFormat, KUInt32 flags,
                               HKImageInfo* phInfo, HKImage* phImage) {
  KSizeType sizeRead;
  return KImageCreateFromMemoryEx(pData, size, hImageFormat, flags, phInfo, phImage, &sizeRead);
}

KResult KImageCreateFromMemoryEx(const void* pData, KSizeType size, HKImageFormat hImageFormat, KUInt32 flags,
                                 HKImageInfo* phInfo, HKImage* phImage, KSizeType* pSizeRead) {
  K_NOT_NULL(phImage);
  K_NOT_NULL(pSizeRead);
  KRef<KImageReader> reader;
  K_TRY(KImageFormatCreateReaderFromMemory(hImageFormat, pData, size, flags, reader.Out()));
  if (!reader)
    return KErrorReportW(keNotSupported, u"No image format found that supports the specified stream");
  KRef<KImageInfo> info;
  KRef<KImage> image;
  K_TRY(KImageReaderRead(reader, flags, info.Out(), image.Out()));
  K_TRY(KImageReaderGetSize(reader, pSizeRead));
  if (phInfo) *phInfo = info.Detach();
  *phImage = image.Detach();
  return 0;
}
