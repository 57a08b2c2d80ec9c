#include "core/services/text/KStreamReader.h"

#include <cstring>

#include "core/object/KSharedObject.h"

namespace {

constexpr KSizeType longestPreamble = 4;

constexpr KMember properties[] = {
    KPropertyOf<KStreamReaderGetNull>(u"Null"),
    KPropertyOf<KStreamReaderGetCurrentEncoding>(u"CurrentEncoding"),
    KPropertyOf<KStreamReaderGetBaseStream>(u"BaseStream"),
    KPropertyOf<KStreamReaderGetEndOfStream>(u"IsEndOfStream"),
};

constexpr KMethod constructors[] = {
    KMethodOf<KStreamReaderCreate>(u"KStreamReaderCreate"),
    KMethodOf<KStreamReaderCreateWithEncoding>(u"KStreamReaderCreateWithEncoding"),
};

}  // namespace

K_OBJECT_TYPE(KStreamReader, KTextReader, .constructors = constructors, .properties = properties,
              .initialize = KSharedObject<KNullStreamReader>::Create,
              .finalize = KSharedObject<KNullStreamReader>::Release)
K_OBJECT_TYPE(KNullStreamReader, KStreamReader)

KResult KStreamReader::Init() { return KStreamGetNull(stream.Out()); }

KResult KNullStreamReader::IsAtEnd(KBoolean* pValue) {
  *pValue = true;
  return 0;
}

KResult KStreamReader::ReadMore() {
  std::memmove(bytes, bytes + firstByte, endByte - firstByte);
  endByte -= std::exchange(firstByte, 0);
  KSizeType read;
  K_TRY(stream->Read(bytes + endByte, bufferSize - endByte, &read));
  endByte += read;
  isStreamAtEnd = read == 0;
  return 0;
}

// The mark that tells an encoding at the start of a stream.
KResult KStreamReader::SkipPreamble() {
  const auto mayGoOn = [&] {  // no text begins like a mark
    return endByte > 0 && endByte < longestPreamble && std::memchr("\xEF\xFE\xFF\0", bytes[0], 4);
  };
  while (mayGoOn() && !isStreamAtEnd) K_TRY(ReadMore());
  isPreambleSkipped = true;
  if (detectsEncoding) {
    KInt32 length;
    KEncoding detected;
    K_TRY(KEncodingDetectFromPreamble(bytes, endByte, &length, &detected));
    if (length > 0) {
      encoding = detected;
      firstByte = KSizeType(length);
      return 0;
    }
  }
  KAChar preamble[longestPreamble];
  const KResult length = KEncodingGetPreamble(encoding, preamble, sizeof preamble);
  K_TRY(length);
  const std::string_view start(reinterpret_cast<KAChar*>(bytes), endByte);
  if (start.starts_with({preamble, KSizeType(length.code)})) firstByte = KSizeType(length.code);
  return 0;
}

KResult KStreamReader::ReadBytes() {
  while (!hasNewBytes) {
    K_TRY(ReadMore());
    if (!isPreambleSkipped) K_TRY(SkipPreamble());
    hasNewBytes = firstByte < endByte;
    if (isStreamAtEnd) break;
  }
  return 0;
}

// What a character lacks of its bytes comes with the next ones. Where the bytes are the characters, they stay
// where they are and are only checked.
template <auto getChars, class C>
KResult KStreamReader::Decode(C* arChars, std::basic_string_view<C>* pChars) {
  KInt32 made = 0;
  while (made == 0) {
    K_TRY(ReadBytes());
    if (firstByte == endByte) break;
    hasNewBytes = false;
    const bool areCharacters = KCharModeOf<C> == KCharMode::Ansi && encoding <= KEncoding::Ascii;
    KSizeType used;
    K_TRY(getChars(encoding, bytes + firstByte, endByte - firstByte, isStreamAtEnd * kefLast, &used,
                   areCharacters ? nullptr : arChars, KInt32(sizeof narrow / sizeof(C)), &made));
    *pChars = {areCharacters ? reinterpret_cast<C*>(bytes + firstByte) : arChars, KSizeType(made)};
    firstByte += used;
    hasNewBytes = made > 0 && firstByte < endByte;
  }
  return 0;
}

KResult KStreamReader::Fill(std::string_view* pChars) { return Decode<KEncodingGetCharsA>(narrow, pChars); }
KResult KStreamReader::Fill(std::u16string_view* pChars) { return Decode<KEncodingGetCharsW>(wide, pChars); }

KResult KStreamReaderGetNull(HKStreamReader* phValue) {
  return KSharedObject<KNullStreamReader>::Get(phValue);
}

KResult KStreamReaderCreate(HKStream hStream, HKStreamReader* phReader) {
  return KStreamReaderCreateWithEncoding(hStream, KEncoding::Utf8, true, phReader);
}

KResult KStreamReaderCreateWithEncoding(HKStream hStream, KEncoding encoding, KBoolean detectEncoding,
                                        HKStreamReader* phReader) {
  K_NOT_NULL(hStream);
  K_VALID_ENUM(encoding);
  K_NOT_NULL(phReader);
  if (!hStream->canRead)
    return KErrorReportW(keArgument, u"The specified stream does not support reading", u"hStream");
  KRef<KStreamReader> reader;
  K_TRY(KCreate(reader.Out()));
  reader->stream = hStream;
  reader->encoding = encoding;
  reader->detectsEncoding = detectEncoding;
  *phReader = reader.Detach();
  return 0;
}

KResult KStreamReaderGetCurrentEncoding(HKStreamReader hReader, KEncoding* pValue) {
  K_GET(hReader, encoding, pValue);
}
KResult KStreamReaderGetBaseStream(HKStreamReader hReader, HKStream* phValue) {
  K_GET(hReader, stream, phValue);
}

KResult KStreamReaderGetEndOfStream(HKStreamReader hReader, KBoolean* pValue) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pValue);
  return hReader->IsAtEnd(pValue);
}
