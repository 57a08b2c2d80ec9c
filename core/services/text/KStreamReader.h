// Text from a stream, in any encoding. It reads ahead: the stream's own position tells nothing meanwhile.

#pragma once

#include "core/services/streams/KStream.h"
#include "core/services/text/KCharReader.h"

struct KStreamReader : KCharReader {
  KRef<KStream> stream;  // an empty one for a reader that only its type has made
  KEncoding encoding = KEncoding::Utf8;
  bool detectsEncoding = false;

  KResult Init() override;

 protected:
  KResult Fill(std::string_view* pChars) override;
  KResult Fill(std::u16string_view* pChars) override;

 private:
  KResult ReadMore();
  KResult ReadBytes();
  KResult SkipPreamble();
  template <auto getChars, class C>
  KResult Decode(C* arChars, std::basic_string_view<C>* pChars);

  static constexpr KSizeType bufferSize = 32768, decodedSize = 8192;
  KUInt8 bytes[bufferSize];
  KSizeType firstByte = 0, endByte = 0;  // what is not decoded yet
  bool hasNewBytes = false;              // among them, since the last attempt to decode
  bool isStreamAtEnd = false;
  bool isPreambleSkipped = false;
  union {
    KAChar narrow[decodedSize];
    KWChar wide[decodedSize / sizeof(KWChar)];
  };
};
using HKStreamReader = KStreamReader*;
K_DECLARE_TYPE(KStreamReader);

struct KNullStreamReader final : KNullReaderOf<KStreamReader> {
  KResult IsAtEnd(KBoolean* pValue) override;
};
K_DECLARE_TYPE(KNullStreamReader);

KResult KStreamReaderGetNull(HKStreamReader* phValue);                    // the one of the process
KResult KStreamReaderCreate(HKStream hStream, HKStreamReader* phReader);  // UTF-8, or what a mark tells
KResult KStreamReaderCreateWithEncoding(HKStream hStream, KEncoding encoding, KBoolean detectEncoding,
                                        HKStreamReader* phReader);
KResult KStreamReaderGetCurrentEncoding(HKStreamReader hReader, KEncoding* pValue);
KResult KStreamReaderGetBaseStream(HKStreamReader hReader, HKStream* phValue);
KResult KStreamReaderGetEndOfStream(HKStreamReader hReader, KBoolean* pValue);
