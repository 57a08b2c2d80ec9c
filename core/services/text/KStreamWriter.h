// Text to a stream, in any encoding. What it holds goes to the stream when it is flushed, when it is full,
// and at its end.

#pragma once

#include "core/services/streams/KStream.h"
#include "core/services/text/KCharWriter.h"

struct KStreamWriter : KCharWriter {
  KRef<KStream> stream;  // one that takes all for a writer that only its type has made
  KEncoding encoding = KEncoding::Utf8;
  KBoolean autoFlush = false;   // after each text
  bool writesPreamble = false;  // before the first bytes

  KResult Init() override;
  KResult Close() override;
  KResult GetEncoding(KEncoding* pValue) override;
  KResult Flush() override;

 protected:
  KResult Append(std::string_view text) override;
  KResult Append(std::u16string_view text) override;
  KResult EndWriting() override;

 private:
  template <class C>
  KResult Hold(C* arChars, std::basic_string_view<C> text);
  KResult Encode(KUInt32 flags);

  static constexpr KSizeType bufferSize = 1024;
  KSizeType charCount = 0;
  union {
    KAChar narrow[bufferSize];
    KWChar wide[bufferSize];
  };
};
using HKStreamWriter = KStreamWriter*;
K_DECLARE_TYPE(KStreamWriter);

using KNullStreamWriter = KNullWriterOf<KStreamWriter>;
K_DECLARE_TYPE(KNullStreamWriter);

KResult KStreamWriterGetNull(HKStreamWriter* phValue);  // the one of the process

// The encoding's mark goes first, unless the stream stands beyond its start.
KResult KStreamWriterCreate(HKStream hStream, HKStreamWriter* phWriter);  // UTF-8
KResult KStreamWriterCreateWithEncoding(HKStream hStream, KEncoding encoding, HKStreamWriter* phWriter);
KResult KStreamWriterCreateWithoutPreamble(HKStream hStream, KEncoding encoding, HKStreamWriter* phWriter);
KResult KStreamWriterCreateFromFile(const KText& fileName, KEncoding encoding, HKStreamWriter* phWriter);

KResult KStreamWriterGetBaseStream(HKStreamWriter hWriter, HKStream* phValue);
KResult KStreamWriterGetAutoFlush(HKStreamWriter hWriter, KBoolean* pValue);
KResult KStreamWriterSetAutoFlush(HKStreamWriter hWriter, KBoolean value);
