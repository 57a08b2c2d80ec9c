// Reads the images of a file, one after the other. A file format derives from this and overrides ReadFrame.

#pragma once

#include "core/services/streams/KStream.h"
#include "media/image/KImage.h"
#include "media/image/KImageFormat.h"

enum : KUInt32 {          // of reading
  krfAnyPixelType = 0x1,  // also pixels of which nobody knows what their channels mean
};

struct KImageReader : KObject {
  KRef<KImageFormat> format;
  KRef<KStream> stream;
  KInt64 startPosition = 0;  // of a stream that can seek
  bool hasRead = false;

  virtual KResult CanReadMoreFrames(KBoolean* pValue);
  virtual KResult Open(KUInt32 flags);  // once, when the reader is complete
  // Without phImage only the header is read. *pRead stays false when the file has no more images.
  virtual KResult ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead);
};
using HKImageReader = KImageReader*;
K_DECLARE_TYPE(KImageReader);

KResult KImageReaderCreate(HKImageFormat hFormat, HKStream hStream, KUInt32 flags, HKImageReader* phReader);
KResult KImageReaderGetFormat(HKImageReader hReader, HKImageFormat* phValue);
KResult KImageReaderGetSize(HKImageReader hReader, KSizeType* pSize);  // of what has been read

// The next image, with or without its info; NULL when there is none.
KResult KImageReaderRead(HKImageReader hReader, KUInt32 flags, HKImageInfo* phInfo, HKImage* phImage);
KResult KImageReaderReadInfo(HKImageReader hReader, KUInt32 flags, HKImageInfo* phInfo);

// The first image of a file in memory. Without a format, that of the data is found.
KResult KImageCreateFromMemory(const void* pData, KSizeType size, HKImageFormat hImageFormat, KUInt32 flags,
                               HKImageInfo* phInfo, HKImage* phImage);
KResult KImageCreateFromMemoryEx(const void* pData, KSizeType size, HKImageFormat hImageFormat, KUInt32 flags,
                                 HKImageInfo* phInfo, HKImage* phImage, KSizeType* pSizeRead);
