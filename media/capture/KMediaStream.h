// One stream of pictures or sound, decoded as it is read: RGB24, blue first, in rows of whole 4 bytes; or PCM
// of 16 bits with one or two channels. Whoever wants pictures and sound of a file opens it twice, so that
// neither waits for the other.

#pragma once

#include <memory>

#include "core/object/KBuffer.h"
#include "core/object/KTimeSpan.h"
#include "media/capture/KMediaFormat.h"

struct KMediaSample {
  KRef<KBuffer> data;  // NULL: there is none
  KTimeSpan timeStamp = -1, duration = 0;
};

struct KMediaStream {
  KRef<KMediaFormat> format;
  KTimeSpan length = -1;  // not known

  virtual ~KMediaStream() = default;
  virtual KResult Read(KMediaSample* pSample) = 0;  // without data at the end
  virtual KResult Seek(KTimeSpan position) = 0;     // to the sample that is shown or heard then
};

KResult KMediaStreamOpenFile(const KText& fileName, KMediaType mediaType,
                             std::unique_ptr<KMediaStream>* pStream);  // NULL: the file has none of the type

// Decodes what a network brings: "H264" as units that begin with 00 00 01, in pieces of any size; "JPEG";
// "MP4V-ES".
struct KMediaDecoder {
  virtual ~KMediaDecoder() = default;
  virtual KResult Put(std::span<const KUInt8> data, KTimeSpan timeStamp) = 0;  // no data: that was all
  virtual KResult Take(KMediaSample* pSample) = 0;                             // without data: it needs more
  virtual KResult GetFormat(HKMediaFormat* phFormat) = 0;                      // NULL before the first sample
};
KResult KMediaDecoderCreate(const KText& codecName, std::unique_ptr<KMediaDecoder>* pDecoder);
