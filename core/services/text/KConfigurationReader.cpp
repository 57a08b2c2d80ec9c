#include "core/services/text/KConfigurationReader.h"

#include "core/object/KBuffer.h"
#include "core/services/streams/KBinaryReader.h"
#include "core/services/streams/KFileStream.h"
#include "core/services/text/KStringReader.h"

static std::u16string_view Trim(std::u16string_view text) {
  constexpr std::u16string_view spaces = u" \t";
  text.remove_prefix(std::min(text.find_first_not_of(spaces), text.size()));
  return text.substr(0, text.find_last_not_of(spaces) + 1);
}

// A comment in an older encoding costs some of its letters, not the settings behind it.
static KResult Decode(std::string_view bytes, HKStringReader* phReader) {
  KInt32 markLength;
  KEncoding encoding;
  KRef<KString> text;
  K_TRY(KEncodingDetectFromPreamble(bytes.data(), bytes.size(), &markLength, &encoding));
  if (markLength == 0) return KStringReaderCreate(KToWide(bytes), phReader);
  bytes.remove_prefix(KSizeType(markLength));
  K_TRY(KEncodingGetString(encoding, bytes.data(), bytes.size(), text.Out()));
  return KStringReaderCreate(text, phReader);
}

KResult KConfigurationReader::Open(const KText& fileName) {
  KRef<KFileStream> stream;
  K_TRY(KFileStreamCreate(fileName, KFileMode::Open, stream.Out()));
  constexpr KInt64 maxLength = 1 << 20;  // nobody writes more settings: it is another file, or damaged
  KInt64 length;
  K_TRY(stream->GetLength(&length));
  if (length > maxLength) return KErrorReportW(keOverflow);
  KRef<KBinaryReader> file;
  KRef<KBuffer> bytes;
  KRef<KStringReader> text;
  K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, file.Out()));
  K_TRY(KBinaryReaderReadNewBuffer(file, KSizeType(length), false, bytes.Out()));
  K_TRY(Decode({static_cast<const KAChar*>(bytes->ptr), bytes->size}, text.Out()));
  reader = text;
  return 0;
}

KResult KConfigurationReader::Read(KConfigurationItem* pItem) {
  while (!hasNextSection) {
    KRef<KString> line;
    K_TRY(KTextReaderReadLine(reader, line.Out()));
    const std::u16string_view text = Trim(KStringViewW(line));
    if (!line) {
      *pItem = std::exchange(isInSection, false) ? KConfigurationItem::SectionEnd : KConfigurationItem::End;
      return 0;
    }
    if (text.empty() || text[0] == u'#' || text[0] == u';') continue;
    if (text[0] != u'[') {
      const KSizeType equals = std::min(text.find(u'='), text.size());
      key = Trim(text.substr(0, equals));
      value = Trim(text.substr(std::min(equals + 1, text.size())));
      *pItem = KConfigurationItem::KeyValue;
      return 0;
    }
    nextSection = Trim(text.substr(1, text.find(u']') - 1));
    hasNextSection = true;
  }
  if (std::exchange(isInSection, false)) {
    *pItem = KConfigurationItem::SectionEnd;
    return 0;
  }
  hasNextSection = false;
  isInSection = true;
  section = nextSection;
  *pItem = KConfigurationItem::SectionStart;
  return 0;
}
