// File formats of images. To add one: write its info, reader and writer types in a folder of its own under
// media/formats, with a KImageFormatCreate... that declares it, and give it a line in the list below. Put a
// small file of it into tests/media/formats/samples: a test damages it in many ways.

#pragma once

#include "core/object/KObject.h"

struct KBuffer;
struct KImage;
struct KImageInfo;
struct KImageReader;
struct KImageWriter;
struct KStream;

struct KImageSignature {
  KInt64 offset = 0;  // from where the image begins; when negative, from the end of the stream
  std::string_view bytes;
  std::string_view mask = {};  // the bits that count; empty: all
};

struct KImageFormatDeclaration {  // texts and tables live as long as the program
  KTypeOfProc infoTypeOf = nullptr;
  KTypeOfProc readerTypeOf = nullptr, writerTypeOf = nullptr;  // NULL: it can't be read, or written
  const KWChar *name = nullptr, *defaultFileExtension = nullptr, *defaultInternetMediaType = nullptr,
               *fileFilter = nullptr, *internetMediaType = nullptr;  // lists are separated by ";"
  std::span<const KImageSignature> signatures = {};
  bool hasManyImages = false;  // in one file
};

struct KImageFormat final : KObject {
  KImageFormatDeclaration declaration;
};
using HKImageFormat = KImageFormat*;
K_DECLARE_TYPE(KImageFormat);

// The formats that the system knows, in the order in which their signatures are tried.
#define K_IMAGE_FORMATS(FORMAT) \
  FORMAT(Tiff)                  \
  FORMAT(Jpeg)                  \
  FORMAT(Png)                   \
  FORMAT(Bmp)                   \
  FORMAT(WebP)                  \
  FORMAT(Wsq)                   \
  FORMAT(Jpeg2K)                \
  FORMAT(IHead)

// KImageFormatCreatePng makes the format, once; everybody else has it from KImageFormatGetPng.
#define K_DECLARE_IMAGE_FORMAT(Name)                              \
  KResult KImageFormatCreate##Name(HKImageFormat* phImageFormat); \
  KResult KImageFormatGet##Name(HKImageFormat* phImageFormat);
K_IMAGE_FORMATS(K_DECLARE_IMAGE_FORMAT)

KResult KImageFormatCreate(const KImageFormatDeclaration& declaration, HKImageFormat* phImageFormat);
KResult KImageFormatGetFormatCount(KInt32* pValue);
KResult KImageFormatGetFormatEx(KInt32 index, HKImageFormat* phValue);

KResult KImageFormatGetName(HKImageFormat hImageFormat, HKString* phValue);
KResult KImageFormatGetDefaultFileExtension(HKImageFormat hImageFormat, HKString* phValue);
KResult KImageFormatGetDefaultInternetMediaType(HKImageFormat hImageFormat, HKString* phValue);
KResult KImageFormatGetFileFilter(HKImageFormat hImageFormat, HKString* phValue);
KResult KImageFormatGetInternetMediaType(HKImageFormat hImageFormat, HKString* phValue);
KResult KImageFormatGetCanRead(HKImageFormat hImageFormat, KBoolean* pValue);
KResult KImageFormatGetCanWrite(HKImageFormat hImageFormat, KBoolean* pValue);
KResult KImageFormatGetCanWriteMultiple(HKImageFormat hImageFormat, KBoolean* pValue);

// What a file of the format is written with; the image's own settings where it has some.
KResult KImageFormatCreateInfo(HKImageFormat hImageFormat, KImage* hImage, KUInt32 flags,
                               KImageInfo** phInfo);

// Without a format, that of the data is found; when no format knows them, the reader is NULL.
KResult KImageFormatCreateReader(HKImageFormat hImageFormat, KStream* hStream, KUInt32 flags,
                                 KImageReader** phReader);
KResult KImageFormatCreateReaderFromFile(HKImageFormat hImageFormat, const KText& fileName, KUInt32 flags,
                                         KImageReader** phReader);
KResult KImageFormatCreateReaderFromMemory(HKImageFormat hImageFormat, const void* pData, KSizeType size,
                                           KUInt32 flags, KImageReader** phReader);
KResult KImageFormatCreateReaderFromBuffer(HKImageFormat hImageFormat, KBuffer* hBuffer, KUInt32 flags,
                                           KImageReader** phReader);
KResult KImageFormatFindReader(KStream* hStream, KUInt32 flags, KImageReader** phReader);

KResult KImageFormatCreateWriter(HKImageFormat hImageFormat, KStream* hStream, KUInt32 flags,
                                 KImageWriter** phWriter);
KResult KImageFormatCreateWriterToFile(HKImageFormat hImageFormat, const KText& fileName, KUInt32 flags,
                                       KImageWriter** phWriter);
KResult KImageFormatCreateWriterToMemory(HKImageFormat hImageFormat, KUInt32 flags, KImageWriter** phWriter);
