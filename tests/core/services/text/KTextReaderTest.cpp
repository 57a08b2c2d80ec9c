#include "core/services/text/KTextReader.h"

#include <algorithm>

#include "core/services/text/KStreamReader.h"
#include "core/services/text/KStringReader.h"
#include "tests/KTest.h"

namespace {

struct SlowStream final : KStream {  // gives a few bytes at a time
  std::string data;
  KSizeType step;

  SlowStream(std::string d, KSizeType s) : data(std::move(d)), step(s) { canRead = true; }
  KResult Read(void* pBuffer, KSizeType bufferSize, KSizeType* pSizeRead) override {
    *pSizeRead = data.copy(static_cast<char*>(pBuffer), std::min(bufferSize, step));
    data.erase(0, *pSizeRead);
    return 0;
  }
};

std::string Encoded(KEncoding encoding, std::u16string_view text) {
  std::string bytes(4 * text.size(), '\0');
  KSizeType size = 0;
  EXPECT_EQ(KEncodingGetBytesW(encoding, text.data(), KInt32(text.size()), kefLast, nullptr, bytes.data(),
                               bytes.size(), &size),
            0);
  return bytes.substr(0, size);
}

std::string Preamble(KEncoding encoding) {
  char preamble[4];
  return {preamble, KSizeType(KEncodingGetPreamble(encoding, preamble, sizeof preamble).code)};
}

// All lines, each with a "|" behind it, or the error that ended the reading.
std::string Lines(HKTextReader hReader) {
  std::string lines;
  for (;;) {
    KRef<KString> line;
    if (KTextReaderReadLine(hReader, line.Out()) < 0) return lines + KTestLastError();
    if (!line) return lines;
    lines += KTestText(line) + "|";
  }
}

KRef<KStreamReader> ReaderOf(HKStream hStream, KEncoding encoding = KEncoding::Utf8, bool detects = true) {
  KRef<KStreamReader> reader;
  EXPECT_EQ(KStreamReaderCreateWithEncoding(hStream, encoding, detects, reader.Out()), 0);
  return reader;
}

KRef<KStringReader> ReaderOf(const KText& text) {
  KRef<KStringReader> reader;
  EXPECT_EQ(KStringReaderCreate(text, reader.Out()), 0);
  return reader;
}

}  // namespace

TEST(KTextReaderTest, LinesAndCharactersCrossTheBordersOfTheBuffer) {
  const std::u16string longText(3000, u'ž');
  const std::u16string text = u"Zürich\r\n\r\rgrün €\n😀\n" + longText + u"\r\nend";
  const std::string lines = "Zürich|||grün €|😀|" + KToNarrow(longText) + "|end|";
  for (const KEncoding encoding : {KEncoding::Utf8, KEncoding::Utf16, KEncoding::Utf16BigEndian,
                                   KEncoding::Utf32, KEncoding::Utf32BigEndian})
    for (const KSizeType step : {1, 2, 3, 5, 1000, 1023, 5000})
      for (const bool isMarked : {false, true})
        for (const bool isNarrow : {false, true}) {
          SlowStream stream((isMarked ? Preamble(encoding) : "") + Encoded(encoding, text), step);
          const auto reader = ReaderOf(&stream, isMarked ? KEncoding::Utf8 : encoding);
          KInt32 first;
          K_OK(isNarrow ? reader->PeekCharA(&first) : reader->PeekCharW(&first));
          EXPECT_EQ(first, 'Z');
          EXPECT_EQ(Lines(reader), lines) << KInt32(encoding) << " in steps of " << step;
        }
}

TEST(KTextReaderTest, AMarkIsNoText) {
  const struct {
    std::string bytes;
    KEncoding encoding;
    bool detects;
    std::string lines;
    KEncoding found;
  } cases[] = {
      {"\xEF\xBB\xBFmark", KEncoding::Utf8, false, "mark|", KEncoding::Utf8},
      {"\xEF\xBB\xBFmark", KEncoding::Utf16, true, "mark|", KEncoding::Utf8},
      {"\xEF\xBB\xBF", KEncoding::Utf8, true, "", KEncoding::Utf8},
      {std::string("\xFF\xFE"
                   "a\0",
                   4),
       KEncoding::Utf16, false, "a|", KEncoding::Utf16},
      {"a", KEncoding::Ascii, true, "a|", KEncoding::Ascii},
      {"", KEncoding::Utf8, true, "", KEncoding::Utf8},
  };
  for (const auto& c : cases) {
    SlowStream stream(c.bytes, 1);
    const auto reader = ReaderOf(&stream, c.encoding, c.detects);
    KBoolean isAtEnd;
    K_OK(KStreamReaderGetEndOfStream(reader, &isAtEnd));
    EXPECT_EQ(isAtEnd, c.lines.empty());
    EXPECT_EQ(Lines(reader), c.lines);
    K_OK(KStreamReaderGetEndOfStream(reader, &isAtEnd));
    EXPECT_TRUE(isAtEnd);
    KEncoding encoding;
    K_OK(KStreamReaderGetCurrentEncoding(reader, &encoding));
    EXPECT_EQ(encoding, c.found);
  }
}

TEST(KTextReaderTest, BytesThatAreNoCharacterAreAnError) {
  const std::string error = "-13 pData holds bytes that are no character (pData)";
  for (const std::string bytes : {"good\nbad\xFF", "good\nbroken off \xE2\x82"}) {
    K_OK(KCoreInit());
    SlowStream stream(bytes, 4);
    const auto reader = ReaderOf(&stream);
    EXPECT_EQ(Lines(reader), "good|" + error);
    EXPECT_EQ(Lines(reader), error);  // it is no end
  }
}

TEST(KTextReaderTest, TheFirstCallDecidesForNarrowOrWide) {
  SlowStream stream("öh", 10);
  const KRef<KTextReader> readers[] = {ReaderOf(&stream), ReaderOf("öh")};
  for (const auto& reader : readers) {
    KInt32 c;
    K_OK(reader->ReadCharA(&c));
    EXPECT_EQ(c, 0xC3);
    K_FAILS("-7 Reading has already started in ansi char format", reader->ReadCharW(&c));
    KAChar chars[9];
    KInt32 count;
    K_OK(reader->ReadCharsA(chars, 9, &count));
    EXPECT_EQ(std::string(chars, KSizeType(count)), "\xB6h");
    K_OK(reader->PeekCharA(&c));
    EXPECT_EQ(c, -1);
    K_OK(reader->ReadCharsA(chars, 9, &count));
    EXPECT_EQ(count, 0);
    K_FAILS("-12 count is less than zero (count)", reader->ReadCharsA(chars, -1, &count));
    KRef<KString> rest;
    K_OK(reader->ReadToEnd(rest.Out()));
    EXPECT_EQ(rest, nullptr);
  }
}

TEST(KTextReaderTest, LinesLeaveTheChoiceOpen) {
  SlowStream stream("a\r\nüb\nc", 100);
  const KRef<KTextReader> readers[] = {ReaderOf(&stream), ReaderOf(u"a\r\nüb\nc")};
  for (const auto& reader : readers) {
    KRef<KString> line;
    K_OK(KTextReaderReadLine(reader, line.Out()));
    KInt32 c;
    K_OK(reader == readers[0] ? reader->ReadCharW(&c) : reader->ReadCharA(&c));
    EXPECT_EQ(c, reader == readers[0] ? 0xFC : 0xC3);
    K_OK(reader == readers[0] ? reader->ReadCharW(&c) : reader->ReadCharA(&c));
    EXPECT_EQ(c, reader == readers[0] ? 'b' : 0xBC);
    EXPECT_EQ(Lines(reader), reader == readers[0] ? "|c|" : "b|c|");
  }
  KInt32 c;
  K_FAILS("-7 Reading has already started in wide char format", readers[0]->PeekCharA(&c));
}

TEST(KTextReaderTest, ASynchronisedReaderPassesOn) {
  const auto inner = ReaderOf(u"ab\ncd");
  KRef<KTextReader> reader, again;
  K_OK(KTextReaderSynchronized(inner, reader.Out()));
  K_OK(KTextReaderSynchronized(reader, again.Out()));
  EXPECT_EQ(static_cast<HKTextReader>(reader), static_cast<HKTextReader>(again));
  KWChar chars[2];
  KInt32 count;
  K_FAILS("-12 count is less than one (count)", reader->ReadCharsW(chars, -1, &count));
  K_OK(reader->ReadCharsW(chars, 0, &count));
  K_OK(reader->ReadCharsW(chars, 1, &count));
  EXPECT_EQ(Lines(reader), "b|cd|");
  K_FAILS("-11 hReader is NULL (hReader)", KTextReaderReadLine(nullptr, nullptr));
}

TEST(KTextReaderTest, NullReadersHaveNothing) {
  KRef<KTextReader> textReader;
  K_OK(KTextReaderGetNull(textReader.Out()));
  KRef<KStreamReader> streamReader;
  K_OK(KStreamReaderGetNull(streamReader.Out()));
  for (const HKTextReader hReader : {HKTextReader(textReader), HKTextReader(streamReader)}) {
    KInt32 a = 7, w = 7, count = 7;
    K_OK(hReader->ReadCharA(&a));
    K_OK(hReader->ReadCharW(&w));
    EXPECT_EQ(a + w, -2);
    KWChar c;
    K_OK(hReader->ReadCharsW(&c, 1, &count));
    EXPECT_EQ(count, 0);
    EXPECT_EQ(Lines(hReader), "");
  }
  KBoolean isAtEnd;
  K_OK(KStreamReaderGetEndOfStream(streamReader, &isAtEnd));
  EXPECT_TRUE(isAtEnd);
  KRef<KStreamReader> made;  // without a stream
  K_OK(KCreate(made.Out()));
  EXPECT_EQ(Lines(made), "");
}
