#include "core/services/text/KTextWriter.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/services/streams/KFileStream.h"
#include "core/services/streams/KMemoryStream.h"
#include "core/services/text/KConsole.h"
#include "core/services/text/KStreamReader.h"
#include "core/services/text/KStreamWriter.h"
#include "core/services/text/KStringWriter.h"
#include "platform/Thread.h"
#include "tests/KTest.h"

namespace {

KRef<KMemoryStream> NewStream() {
  KRef<KMemoryStream> stream;
  EXPECT_EQ(KMemoryStreamCreate(stream.Out()), 0);
  return stream;
}

std::string Bytes(HKMemoryStream hStream) {
  std::string bytes(KSizeType(hStream->length), '\0');
  KSizeType read;
  EXPECT_EQ(KStreamSetPosition(hStream, 0), 0);
  EXPECT_EQ(KStreamRead(hStream, bytes.data(), bytes.size(), &read), 0);
  return bytes;
}

struct Disk final : KStream {  // that may be full
  std::string content;
  bool isFull = false;

  Disk() { canWrite = true; }
  KResult Flush() override { return 0; }
  KResult Write(const void* pBuffer, KSizeType bufferSize) override {
    if (isFull) return KErrorReportW(keIO);
    content.append(static_cast<const char*>(pBuffer), bufferSize);
    return 0;
  }
};

}  // namespace

TEST(KTextWriterTest, WritesWhateverPrints) {
  KRef<KStringWriter> writer;
  K_OK(KStringWriterCreate(writer.Out()));
  K_OK(KTextWriterWriteInt32(writer, 7));
  K_OK(KTextWriterWriteLine(writer));
  K_OK(KTextWriterSetNewLineW(writer, u"|"));
  K_OK(KTextWriterWriteLineInt32(writer, -5));
  K_OK(KTextWriterWriteLineUInt64(writer, 1ull << 63));
  K_OK(KTextWriterWriteLineDouble(writer, 1.5));
  K_OK(KTextWriterWriteLineBoolean(writer, true));
  K_OK(KTextWriterWriteLineResult(writer, keIO));
  K_OK(KTextWriterWriteLineCharW(writer, u'ß'));
  K_OK(KTextWriterWriteLineFormat(writer, u"{I} of {NS}", 3, u"four"));
  const KEncoding encoding = KEncoding::Utf16;
  K_OK(KTextWriterWriteLineValue(writer, KEncodingTypeOf, &encoding, sizeof encoding));
  K_OK(KTextWriterWriteLineObject(writer, writer));
  K_OK(KTextWriterSetNewLine(writer, u""));
  KRef<KString> newLine, text;
  K_OK(KTextWriterGetNewLine(writer, newLine.Out()));
  EXPECT_EQ(KTestText(newLine), "\r\n");
  K_OK(KObjectToStringN(writer, nullptr, text.Out()));
  const std::string first = "7\r\n-5|9223372036854775808|1.5|True|-14|ß|3 of four|Utf16|";
  EXPECT_EQ(KTestText(text), first + first + "|");
}

TEST(KTextWriterTest, TheFirstCallDecidesForNarrowOrWide) {
  const auto stream = NewStream();
  KRef<KStringWriter> stringWriter;
  K_OK(KStringWriterCreate(stringWriter.Out()));
  KRef<KStreamWriter> streamWriter;
  K_OK(KStreamWriterCreateWithEncoding(stream, KEncoding::Utf16BigEndian, streamWriter.Out()));
  for (const HKTextWriter hWriter : {HKTextWriter(stringWriter), HKTextWriter(streamWriter)}) {
    for (const KAChar part : std::string("€")) K_OK(KTextWriterWriteCharA(hWriter, part));
    K_OK(KTextWriterWriteString(hWriter, u"ü"));
    K_FAILS("-7 Writer has already started in ansi char format", KTextWriterWriteCharW(hWriter, u'x'));
    K_FAILS("-12 valueLength is less than zero (valueLength)", KTextWriterWriteCharsA(hWriter, "x", -1));
  }
  KEncoding encoding;
  K_OK(KTextWriterGetEncoding(stringWriter, &encoding));
  EXPECT_EQ(encoding, KEncoding::Default);
  KRef<KString> text;
  K_OK(KObjectToStringN(stringWriter, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "€ü");
  K_OK(streamWriter.Release());
  EXPECT_EQ(Bytes(stream), std::string("\xFE\xFF\x20\xAC\0\xFC", 6));
}

TEST(KTextWriterTest, WhatIsWrittenReadsBackInEachEncoding) {
  std::u16string text;
  for (KInt32 i = 0; i < 3000; i++) text += u"aé€😀\n"[i % 6];
  for (const KEncoding encoding : {KEncoding::Utf8, KEncoding::Utf16, KEncoding::Utf16BigEndian,
                                   KEncoding::Utf32, KEncoding::Utf32BigEndian})
    for (const KInt32 step : {1, 7, 3000}) {
      const auto stream = NewStream();
      KRef<KStreamWriter> writer;
      K_OK(KStreamWriterCreateWithEncoding(stream, encoding, writer.Out()));
      K_OK(KStreamWriterSetAutoFlush(writer, step == 7));
      for (KInt32 i = 0; i < 3000; i += step)
        K_OK(KTextWriterWriteCharsW(writer, text.data() + i, std::min(step, 3000 - i)));
      K_OK(writer.Release());
      K_OK(KStreamSetPosition(stream, 0));
      KRef<KStreamReader> reader;
      K_OK(KStreamReaderCreate(stream, reader.Out()));
      KRef<KString> read;
      K_OK(reader->ReadToEnd(read.Out()));
      EXPECT_EQ(KStringViewW(read), text) << KInt32(encoding) << " in steps of " << step;
    }
}

TEST(KTextWriterTest, TheMarkGoesOnlyToTheStartOfAStream) {
  const auto stream = NewStream();
  for (const char* text : {"one", "two"}) {
    KRef<KStreamWriter> writer;
    K_OK(KStreamWriterCreate(stream, writer.Out()));
    K_OK(KTextWriterWriteN(writer, text));
  }
  EXPECT_EQ(Bytes(stream), "\xEF\xBB\xBFonetwo");
}

TEST(KTextWriterTest, KeepsWhatTheStreamDidNotTake) {
  char memory[8];
  KRef<KMemoryStream> stream;
  K_OK(KMemoryStreamCreateFromMemory(memory, sizeof memory, KFileAccess::Write, false, stream.Out()));
  KRef<KStreamWriter> writer;
  K_OK(KStreamWriterCreate(stream, writer.Out()));
  K_OK(KTextWriterWriteN(writer, "123456"));  // too long, with the mark before it
  EXPECT_LT(KTextWriterFlush(writer), 0);
  EXPECT_LT(writer.Release(), 0);
  K_FAILS("-10 The specified stream does not support reading (hStream)",
          KStreamReaderCreate(stream, KRef<KStreamReader>().Out()));
}

TEST(KTextWriterTest, NothingOfARefusedLineStays) {
  Disk disk;
  KRef<KStreamWriter> writer;
  K_OK(KStreamWriterCreateWithoutPreamble(&disk, KEncoding::Utf8, writer.Out()));
  std::string expected;
  for (int i = 0; i < 3000; i += 7) {
    const std::string line = std::to_string(i) + std::string(i == 0 ? 2500 : 0, '.');
    disk.isFull = true;  // which tells only now and then
    if (KTextWriterWriteLineN(writer, line) < 0) {
      disk.isFull = false;
      K_OK(KTextWriterWriteLineN(writer, line));
    }
    expected += line + "\r\n";
  }
  disk.isFull = false;
  K_OK(writer.Release());
  EXPECT_EQ(disk.content, expected);
}

TEST(KTextWriterTest, WritesFiles) {
  const std::string path = std::filesystem::temp_directory_path() /
                           ("k-text-writer" + std::to_string(platform::CurrentProcessId()));
  KRef<KStreamWriter> writer;
  K_FAILS("-16 encondig is an invalid enum value (encondig)",
          KStreamWriterCreateFromFile(path, KEncoding(9), writer.Out()));
  K_OK(KStreamWriterCreateFromFile(path, KEncoding::Ascii, writer.Out()));
  K_OK(KTextWriterWriteLineN(writer, u"naïve"));
  K_OK(writer.Release());
  std::ifstream file(path);
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "na?ve\r\n");
  std::filesystem::remove(path);
}

TEST(KTextWriterTest, LinesOfSeveralThreadsStayWhole) {
  KRef<KStringWriter> inner;
  K_OK(KStringWriterCreate(inner.Out()));
  KRef<KTextWriter> writer, again;
  K_OK(KTextWriterSynchronized(inner, writer.Out()));
  K_OK(KTextWriterSynchronized(writer, again.Out()));
  EXPECT_EQ(static_cast<HKTextWriter>(writer), static_cast<HKTextWriter>(again));
  K_OK(KTextWriterSetNewLineW(writer, u"\n"));
  constexpr KInt32 lineCount = 500;
  const auto write = [&] {
    for (KInt32 i = 0; i < lineCount; i++) EXPECT_EQ(KTextWriterWriteLineN(writer, "one line"), 0);
  };
  std::thread other(write);
  write();
  other.join();
  KRef<KString> text;
  K_OK(KObjectToStringN(inner, nullptr, text.Out()));
  std::string expected;
  for (KInt32 i = 0; i < 2 * lineCount; i++) expected += "one line\n";
  EXPECT_EQ(KTestText(text), expected);
}

TEST(KTextWriterTest, NullWritersTakeAll) {
  KRef<KTextWriter> textWriter;
  K_OK(KTextWriterGetNull(textWriter.Out()));
  KRef<KStreamWriter> streamWriter;
  K_OK(KStreamWriterGetNull(streamWriter.Out()));
  KRef<KStreamWriter> made;  // without a stream
  K_OK(KCreate(made.Out()));
  K_OK(KTextWriterWriteLineInt32(made, 1));
  K_OK(KTextWriterFlush(made));
  for (const HKTextWriter hWriter : {HKTextWriter(textWriter), HKTextWriter(streamWriter)}) {
    K_OK(KTextWriterWriteCharA(hWriter, 'a'));
    K_OK(KTextWriterWriteLineCharW(hWriter, u'a'));
    K_OK(KTextWriterFlush(hWriter));
  }
}

TEST(KConsoleTest, WritesTextAtOnceAndWithoutAMark) {
  testing::internal::CaptureStdout();  // in a file
  KRef<KTextWriter> out;
  K_OK(KConsoleGetOut(out.Out()));
  K_OK(KTextWriterWriteLineN(out, u"Grüße"));
  std::printf("von anderen\n");
  std::fflush(stdout);
  K_OK(KTextWriterWriteLineN(out, u"und mir"));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Grüße\r\nvon anderen\nund mir\r\n");
}
