// Writes images to a file. A file format derives from this and overrides WriteFrame.

#pragma once

#include "core/services/streams/KMemoryStream.h"
#include "media/image/KImage.h"
#include "media/image/KImageFormat.h"

struct KImageWriter : KObject {
  KRef<KImageFormat> format;
  KUInt32 flags = 0;
  KRef<KString> fileName;  // the file is saved whole, with each image that is written
  KRef<KStream> stream;
  KRef<KMemoryStream> memory;  // the same stream, when the writer made it for itself
  KInt64 startPosition = 0;    // of a stream that can seek
  bool hasWritten = false;
  bool isInfoGiven = false;  // by the caller, for the image that is being written

  virtual KResult CanWriteMoreFrames(KBoolean* pValue);
  virtual KResult Begin(KUInt32 flags);                                            // before the first image
  virtual KResult PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags);  // can it be written?
  virtual KResult WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags);
};
using HKImageWriter = KImageWriter*;
K_DECLARE_TYPE(KImageWriter);

KResult KImageWriterCreate(HKImageFormat hFormat, HKStream hStream, KUInt32 flags, HKImageWriter* phWriter);
KResult KImageWriterCreateToFile(HKImageFormat hFormat, const KText& fileName, KUInt32 flags,
                                 HKImageWriter* phWriter);
KResult KImageWriterCreateToMemory(HKImageFormat hFormat, KUInt32 flags, HKImageWriter* phWriter);
KResult KImageWriterGetFormat(HKImageWriter hWriter, HKImageFormat* phValue);
KResult KImageWriterGetBuffer(HKImageWriter hWriter, HKBuffer* phValue);  // NULL unless it writes to memory

// Upright, as the info's transform says. Without an info, the image's own.
KResult KImageWriterWrite(HKImageWriter hWriter, HKImage hImage, HKImageInfo hInfo, KUInt32 flags);

// A file in memory. Without a format, that of the info, else the one that the image came in, else PNG.
KResult KImageSaveToMemory(HKImage hImage, HKImageFormat hImageFormat, HKImageInfo hInfo, KUInt32 flags,
                           HKBuffer* phBuffer);
