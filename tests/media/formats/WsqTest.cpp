#include "media/formats/wsq/WsqInfo.h"

#include <cmath>

#include "core/object/KProperty.h"
#include "core/services/streams/KMemoryStream.h"
#include "media/formats/KBitWriter.h"
#include "media/formats/wsq/WsqCoding.h"
#include "media/formats/wsq/WsqWavelet.h"
#include "tests/media/formats/FormatTest.h"

namespace {

KRef<KImageFormat> Wsq() {
  KRef<KImageFormat> format;
  EXPECT_EQ(KImageFormatGetWsq(format.Out()), 0);
  return format;
}

KRef<KImage> Waves(KUInt32 width, KUInt32 height) {  // as in waves.wsq
  const KRef<KImage> image = NoiseImage(kpfGrayscale8U, width, height);
  for (KUInt32 y = 0; y < height; y++)
    for (KUInt32 x = 0; x < width; x++)
      image->Row(y)[x] = KUInt8(128 + 70 * std::cos(x * 0.6 + y * 0.3 + x * y * 0.003) + x / 4. - y / 8.);
  return image;
}

double MeanDifference(HKImage hImage1, HKImage hImage2) {
  const Bytes pixels1 = PixelsOf(hImage1), pixels2 = PixelsOf(hImage2);
  if (pixels1.size() != pixels2.size()) return 255;
  double sum = 0;
  for (KSizeType i = 0; i < pixels1.size(); i++) sum += std::abs(pixels1[i] - pixels2[i]);
  return sum / double(pixels1.size());
}

HWsqInfo InfoOf(HKImage hImage) { return static_cast<HWsqInfo>(HKImageInfo(hImage->info)); }

KRef<WsqInfo> InfoFor(HKImage hImage, KSingle bitRate = 0.75f) {
  KRef<KImageInfo> info;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageFormatCreateInfo(Wsq(), hImage, 0, info.Out()));
  KRef<WsqInfo> wsqInfo(static_cast<HWsqInfo>(HKImageInfo(info)));
  EXPECT_EQ(KWsqInfoSetBitRate(wsqInfo, bitRate), 0);
  return wsqInfo;
}

struct Segment {
  KUInt8 marker;
  Bytes content;  // of blocks with the pixels behind it
};

struct File {
  std::vector<Segment> segments;

  explicit File(HKImage hImage, HWsqInfo hInfo = nullptr, KUInt32 flags = 0) {
    KRef<KBuffer> buffer;
    EXPECT_PRED_FORMAT1(KTestSucceeded, KImageSaveToMemory(hImage, Wsq(), hInfo, flags, buffer.Out()));
    const auto bytes = KBufferBytes(buffer);
    for (KSizeType start = 0, end; start + 2 <= bytes.size(); start = end) {
      Segment segment{bytes[start + 1], {}};
      const bool isBare = segment.marker <= wmEndOfImage;
      const KSizeType length = isBare ? 0 : bytes[start + 2] * 256 + bytes[start + 3];
      end = start + 2 + length;
      while (segment.marker == wmStartOfBlock && !(bytes[end] == 0xFF && bytes[end + 1] != 0)) end++;
      segment.content.assign(bytes.begin() + start + (isBare ? 2 : 4), bytes.begin() + end);
      segments.push_back(segment);
    }
  }

  std::string Markers() const {
    std::string markers;
    for (const Segment& segment : segments)
      markers += std::string(markers.empty() ? "" : " ") + "0123456789ABCDEF"[segment.marker % 16];
    return markers;
  }

  KInt32 Find(KUInt8 marker, KInt32 number = 0) const {
    for (KInt32 i = 0; i < KInt32(segments.size()); i++)
      if (segments[i].marker == marker && number-- == 0) return i;
    ADD_FAILURE() << "no segment " << int(marker);
    return 0;
  }
  Bytes& operator[](KUInt8 marker) { return segments[Find(marker)].content; }
  void Remove(KUInt8 marker) { segments.erase(segments.begin() + Find(marker)); }

  Bytes Make() const {
    Bytes bytes;
    for (const auto& [marker, content] : segments) {
      bytes.insert(bytes.end(), {0xFF, marker});
      const KSizeType length = 2 + (marker == wmStartOfBlock ? 1 : content.size());
      if (marker > wmEndOfImage) bytes.insert(bytes.end(), {KUInt8(length / 256), KUInt8(length)});
      bytes.insert(bytes.end(), content.begin(), content.end());
    }
    return bytes;
  }
};

KResult Read(const Bytes& file, KRef<KImage>& image, KUInt32 flags = 0) {
  return KImageCreateFromMemory(file.data(), file.size(), Wsq(), flags, nullptr, image.Out());
}

Bytes TextOf(const std::string& text) { return {text.begin(), text.end()}; }

}  // namespace

TEST(WsqTest, ReadsAKnownPicture) {
  KRef<KImageReader> reader;
  KRef<KImage> image;
  K_OK(KImageFormatCreateReaderFromFile(nullptr, K_SAMPLES "waves.wsq", 0, reader.Out()));
  K_OK(KImageReaderRead(reader, 0, nullptr, image.Out()));
  EXPECT_LT(MeanDifference(image, Waves(97, 131)), 3);
  EXPECT_EQ(image->horzResolution, 500);
  EXPECT_EQ(image->vertResolution, 500);
  EXPECT_EQ(InfoOf(image)->encoderAlgorithm, 2);
}

TEST(WsqTest, KeepsPicturesOfAnySize) {
  for (const auto& [width, height] : {std::pair{96u, 96u}, {97u, 98u}, {151u, 128u}, {99u, 140u}}) {
    const KRef<KImage> image = Waves(width, height);
    for (const auto& [bitRate, difference] : {std::pair{0.75f, 4.}, {2.25f, 2.}, {8.f, 1.5}}) {
      const KRef<KImage> read = KTestSavedAndRead(image, Wsq(), InfoFor(image, bitRate));
      EXPECT_LT(MeanDifference(read, image), difference) << width << " x " << height << ", " << bitRate;
      EXPECT_EQ(InfoOf(read)->bitRate, bitRate);
    }
  }
}

TEST(WsqTest, KeepsPicturesOfOneColour) {
  for (const KUInt8 gray : {0, 77, 255}) {
    const KRef<KImage> image = ImageOf(kpfGrayscale8U, 100, 100, Bytes(10000, gray));
    EXPECT_EQ(MeanDifference(KTestSavedAndRead(image, Wsq()), image), 0);
  }
}

TEST(WsqTest, WritesRegularPatterns) {  // whose low frequencies are nothing but rounding errors
  for (const KUInt32 height : {96, 128, 256}) {
    const KRef<KImage> stripes = NoiseImage(kpfGrayscale8U, 128, height);
    for (KUInt32 y = 0; y < height; y++)
      for (KUInt32 x = 0; x < 128; x++) stripes->Row(y)[x] = x % 2 * 255;
    EXPECT_NE(KTestSavedAndRead(stripes, Wsq()), nullptr);
  }
}

TEST(WsqTest, TurnsColoursIntoGray) {
  const KRef<KImage> image = Waves(96, 96);
  KRef<KImage> colours;
  K_OK(KImageCreateFromImage(kpfRgb8U, 0, image, 0, colours.Out()));
  EXPECT_EQ(PixelsOf(KTestSavedAndRead(colours, Wsq())), PixelsOf(KTestSavedAndRead(image, Wsq())));
}

TEST(WsqTest, RefusesPicturesThatDontFit) {
  constexpr KPixelFormat twoChannels8U{0x00302000};
  const std::tuple<KPixelFormat, KUInt32, KUInt32, const char*> cases[] = {
      {kpfGrayscale8U, 95, 400, "-10 One of image dimensions is too small for WSQ format"},
      {kpfGrayscale8U, 65536, 100,
       "-6 WSQ format does not support images with dimensions greater than 65535"},
      {twoChannels8U, 100, 100, "-6 WSQ format does not support images with undefined pixel type"},
  };
  for (const auto& [pixelFormat, width, height, failure] : cases) {
    KRef<KImage> image;
    KRef<KBuffer> file;
    K_OK(KImageCreate(pixelFormat, width, height, 0, 0, image.Out()));
    K_FAILS(failure, KImageSaveToMemory(image, Wsq(), nullptr, 0, file.Out()));
  }
  KRef<WsqInfo> info;
  K_OK(KCreate(info.Out()));
  K_FAILS("-12 value is out of range (value)", KWsqInfoSetBitRate(info, 0));
  K_FAILS("-12 value is out of range (value)", KWsqInfoSetBitRate(info, 8.0001f));
}

TEST(WsqTest, WritesACommentOfThePicture) {
  const std::pair<KSingle, const char*> resolutions[] = {
      {0, "500"}, {0.3f, "500"}, {508.7f, "509"}, {1000, "1000"}, {70000, "500"}};
  for (const auto& [resolution, text] : resolutions) {
    const KRef<KImage> image = Waves(96, 100);
    image->horzResolution = resolution;
    const KRef<WsqInfo> info = InfoFor(image, 2.25f);
    K_OK(NistComAddValueN(info->nistCom, u"PPI", u"333"));
    K_OK(NistComAddValueN(info->nistCom, u"SEX", u"m"));
    File file(image, info);
    EXPECT_EQ(file[wmComment],
              TextOf("NIST_COM 10\nPIX_WIDTH 96\nPIX_HEIGHT 100\nPIX_DEPTH 8\nPPI " + std::string(text) +
                     "\nLOSSY 1\nCOLORSPACE GRAY\nCOMPRESSION WSQ\nWSQ_BITRATE 2.250000\nSEX m\n"));
    EXPECT_EQ(info->nistCom->items.count, 3);
  }
}

TEST(WsqTest, ReadsWhatCommentsTell) {
  struct Case {
    std::vector<std::string> comments;
    KSingle resolution, bitRate;
    bool hasNistCom;
  };
  const Case cases[] = {
      {{}, 0, 0.75f, false},
      {{"by hand"}, 0, 0.75f, false},
      {{"by hand", "NIST_COM 3\nPPI 1000\nWSQ_BITRATE 2,25", "NIST_COM 2\nPPI 7"}, 1000, 2.25f, true},
      {{"NIST_COM 3\nPPI many\nWSQ_BITRATE 9"}, 500, 0.75f, true},
      {{"NIST_COM 3\nNAME M\xFCller\nPPI 508" + std::string(1, '\0')}, 508, 0.75f, true},
      {{"NIST_COM what"}, 0, 0.75f, false},
  };
  const KRef<KImage> image = Waves(96, 96);
  for (const Case& c : cases) {
    File file(image);
    file.Remove(wmComment);
    for (KSizeType i = 0; i < c.comments.size(); i++)
      file.segments.insert(file.segments.begin() + 1 + i, {wmComment, TextOf(c.comments[i])});
    KRef<KImage> read;
    K_OK(Read(file.Make(), read));
    EXPECT_EQ(read->horzResolution, c.resolution) << &c - cases;
    EXPECT_EQ(InfoOf(read)->bitRate, c.bitRate) << &c - cases;
    EXPECT_EQ(bool(InfoOf(read)->hasNistCom), c.hasNistCom) << &c - cases;
    ASSERT_NE(InfoOf(read)->nistCom, nullptr);
  }
}

TEST(WsqTest, TellsOfPicturesThatItDoesNotRead) {
  const Bytes file = File(Waves(96, 100)).Make();
  KRef<KImageReader> reader;
  KRef<KImageInfo> info;
  K_OK(KImageFormatCreateReaderFromMemory(nullptr, file.data(), file.size(), 0, reader.Out()));
  K_OK(KImageReaderReadInfo(reader, 0, info.Out()));
  EXPECT_EQ(info->height, 100u);
  KSingle resolution;
  KInt32 algorithm;
  K_OK(KObjectGetProperty(info, u"VertResolution", &resolution));
  K_OK(KObjectGetProperty(info, u"CompressionAlgorithm", &algorithm));
  EXPECT_EQ(resolution, 500);
  EXPECT_EQ(algorithm, 1);
}

TEST(WsqTest, TakesTablesAndPixelsFromDifferentFiles) {
  const KRef<KImage> image = Waves(96, 96);
  const File tables(image, nullptr, kwsqOmitImage), pixels(image, nullptr, kwsqOmitTables);
  EXPECT_EQ(tables.Markers(), "0 8 4 5 6 6 1");
  EXPECT_EQ(pixels.Markers(), "0 2 3 3 3 1");
  KRef<KBuffer> buffer;
  K_FAILS("-10 flags is invalid (flags)",
          KImageSaveToMemory(image, Wsq(), nullptr, kwsqOmitTables | kwsqOmitImage, buffer.Out()));

  KRef<WsqInfo> info;
  K_OK(KCreate(info.Out()));
  KRef<KImage> read;
  for (const File* pFile : {&tables, &pixels}) {
    const Bytes bytes = pFile->Make();
    KRef<KImageReader> reader;
    KBoolean isThere;
    K_OK(KImageFormatCreateReaderFromMemory(Wsq(), bytes.data(), bytes.size(), 0, reader.Out()));
    K_OK(reader->ReadFrame(kwsqTablesOnly, info, pFile == &pixels ? read.Out() : nullptr, &isThere));
  }
  EXPECT_EQ(PixelsOf(read), PixelsOf(KTestSavedAndRead(image, Wsq())));
  KRef<KImage> lacksTables;
  K_FAILS("-29 WSQ Huffman table undefined", Read(pixels.Make(), lacksTables));
}

TEST(WsqTest, ReadsWhatIsThereOfAPicture) {
  const KRef<KImage> image = Waves(96, 96);
  File file(image);
  const KRef<KImage> whole = KTestSavedAndRead(image, Wsq());
  const KInt32 secondBlock = file.Find(wmStartOfBlock, 1);
  File firstBlock = file;
  firstBlock.segments.erase(firstBlock.segments.begin() + secondBlock - 1, firstBlock.segments.end() - 1);
  KRef<KImage> coarse, truncated;
  K_OK(Read(firstBlock.Make(), coarse));
  EXPECT_GT(MeanDifference(coarse, whole), 1);

  file.segments.resize(secondBlock);  // without an end
  K_FAILS("-15 Unexpected end of stream", Read(file.Make(), truncated));
  K_OK(Read(file.Make(), truncated, kwsqAllowTruncated));
  EXPECT_EQ(PixelsOf(truncated), PixelsOf(coarse));
}

TEST(WsqTest, UsesTheFirstCodeWhereOneIsMissing) {
  const KRef<KImage> image = Waves(96, 96);
  File file(image);
  file[wmStartOfBlock][0] = 5;
  KRef<KImage> read;
  K_OK(Read(file.Make(), read));
  EXPECT_EQ(PixelsOf(read), PixelsOf(KTestSavedAndRead(image, Wsq())));
}

TEST(WsqTest, FillsUpBlankFilters) {
  const KRef<KImage> image = Waves(96, 96);
  File file(image);
  Bytes& filters = file[wmTransform];
  EXPECT_EQ(filters.size(), 56u);
  std::fill(filters.begin() + 2, filters.end(), 0);
  KRef<KImage> read;
  K_OK(Read(file.Make(), read));
  EXPECT_EQ(PixelsOf(read), PixelsOf(KTestSavedAndRead(image, Wsq())));
}

TEST(WsqTest, RefusesDamagedSegments) {
  struct Case {
    const char* failure;
    KUInt8 marker;
    Bytes content;
  };
  const Case cases[] = {
      {"-29 WSQ transform table length is less than expected", wmTransform, {9}},
      {"-29 WSQ transform table coefficients length is less than expected", wmTransform, {9, 7, 0}},
      {"-29 WSQ transform table length is greater than expected", wmTransform, Bytes(57, 1)},
      {"-29 File or stream format is invalid", wmTransform, {0, 0}},
      {"-29 WSQ segment length is not equal to expected value", wmQuantization, {0}},
      {"-29 Invalid WSQ Huffman table id", wmHuffmanTables, Bytes(17, 8)},
      {"-29 WSQ Huffman table values length is less than expected", wmHuffmanTables, Bytes(17, 1)},
      {"-29 WSQ Huffman table length is less than expected", wmHuffmanTables, Bytes(22, 0)},
      {"-29 File or stream format is invalid", wmHuffmanTables, Bytes(17 + 16 * 17, 17)},
      {"-29 WSQ segment length is not equal to expected value", wmRestartInterval, {0}},
      {"-29 WSQ SOF marker not found", wmFirstRestart, {}},
      {"-29 Invalid WSQ marker", 0xA9, {}},
  };
  for (const Case& c : cases) {
    File file(Waves(96, 96));
    Bytes content = c.content;
    if (content.size() == 17 + 16 * 17) content[0] = 0;  // a table with more values than there are
    file.segments.insert(file.segments.begin() + 1, {c.marker, content});
    KRef<KImage> image;
    K_FAILS(c.failure, Read(file.Make(), image));
    EXPECT_EQ(image, nullptr);
  }
}

TEST(WsqTest, TakesNoMemoryForHeadersAlone) {
  const std::tuple<KUInt32, KUInt32, const char*> cases[] = {
      {65535, 65535, "-4 Out of memory"},
      {10900, 10900, "-15 Unexpected end of stream"},
      {0, 200, "-29 File or stream format is invalid"},
      {80, 200, "-6 One of WSQ image dimensions is too small"},
  };
  for (const auto& [width, height, failure] : cases) {
    File file(Waves(96, 96));
    Bytes& frame = file[wmStartOfFrame];
    frame[2] = KUInt8(height / 256), frame[3] = KUInt8(height);
    frame[4] = KUInt8(width / 256), frame[5] = KUInt8(width);
    KRef<KImage> image;
    K_FAILS(failure, Read(file.Make(), image));
  }
}

namespace {

// Reads the blocks that `write` makes, as they stand behind a file's header.
std::vector<KInt16> ReadBlocks(const KHuffmanTable& table, KSizeType valueCount, KUInt16 restartInterval,
                               const std::function<void(HKStream)>& write) {
  KRef<WsqInfo> info;
  KRef<KMemoryStream> stream;
  KRef<KBinaryReader> reader;
  EXPECT_GE(KCreate(info.Out()), 0);
  EXPECT_GE(KMemoryStreamCreate(stream.Out()), 0);
  EXPECT_GE(KBinaryReaderCreate(stream, KByteOrder::BigEndian, reader.Out()), 0);
  info->tables.huffmanTables[0] = table;
  info->definedFields = kwsqHuffmanTable0;
  info->restartInterval = restartInterval;
  EXPECT_GE(KStreamWrite(stream, "\xFF\xA3\0\3\0", 5), 0);
  write(stream);
  EXPECT_GE(KStreamWrite(stream, "\xFF\xA1", 2), 0);
  stream->position = 0;
  std::vector<KInt16> values(valueCount);
  EXPECT_PRED_FORMAT1(KTestSucceeded, WsqReadValues(reader, info, values));
  EXPECT_EQ(stream->position, stream->length);
  return values;
}

}  // namespace

TEST(WsqTest, CodesAnyValues) {
  std::vector<KInt16> values;
  for (const KInt32 run : {1, 100, 101, 255, 256, 65535, 65536, 70000}) {
    values.resize(values.size() + run);
    values.push_back(1);
  }
  for (const KInt32 value : {73, 74, 75, 255, 256, 32767}) {
    values.push_back(KInt16(value));
    values.push_back(KInt16(-value));
  }
  values.push_back(-32768);
  values.resize(values.size() + 5);
  WsqFrequencies frequencies = {};
  WsqCountSymbols(values, frequencies);
  EXPECT_EQ(frequencies[106], 5u);  // the last run takes two
  const KHuffmanTable table = KHuffmanTableFromFrequencies(frequencies);
  EXPECT_EQ(ReadBlocks(table, values.size(), 0,
                       [&](HKStream hStream) { K_OK(WsqWriteValues(hStream, table, values)); }),
            values);
}

TEST(WsqTest, FindsItsPlaceAfterLostSegments) {
  KHuffmanTable table;
  table.counts = {1, 1};  // 0: a run of 5 zeros, 10: the value 1
  table.symbols = {5, 181};
  const auto values = ReadBlocks(table, 40, 4, [](HKStream hStream) {
    for (const KUInt8 marker : {0xB0, 0xB1, 0xB3, 0xB4, 0xB5, 0xB6, 0xB7, 0xB0, 0}) {  // 0xB2 is missing
      KBitWriter bits(hStream);
      bits.Write(0b100, 3);  // the run is longer than the segment
      K_OK(bits.Finish());
      const KUInt8 bytes[] = {0xFF, marker};
      if (marker > 0) K_OK(KStreamWrite(hStream, bytes, 2));
    }
  });
  for (KSizeType i = 0; i < values.size(); i++) EXPECT_EQ(values[i], i % 4 == 0 && i != 12) << i;
}

namespace {

// What even filters make of a line, straight from their definition.
void AnalyzeEvenly(const WsqFilters& filters, KDouble* pLine, KInt32 length, KSizeType step,
                   bool isHighFirst) {
  const auto at = [&](KInt32 i) {  // beyond the ends as in a mirror
    while (i < 0 || i >= length) i = i < 0 ? -1 - i : 2 * length - 1 - i;
    return pLine[i * step];
  };
  std::vector<KDouble> low, high;
  for (KInt32 i = 0; i < length; i += 2) {
    KDouble sums[2] = {};
    for (KInt32 tap = 0; tap < filters.low.TapCount(); tap++)
      sums[0] += filters.low.taps[tap] * (at(i - tap) + at(i + 1 + tap));
    for (KInt32 tap = 0; tap < filters.high.TapCount(); tap++)
      sums[1] += filters.high.taps[tap] * (at(i - tap) - at(i + 1 + tap));
    low.push_back(sums[0]);
    if (i + 1 < length) high.push_back(sums[1]);
  }
  std::vector<KDouble>& first = isHighFirst ? high : low;
  const std::vector<KDouble>& second = isHighFirst ? low : high;
  first.insert(first.end(), second.begin(), second.end());
  for (KInt32 i = 0; i < length; i++) pLine[i * step] = first[i];
}

}  // namespace

TEST(WsqTest, UndoesFiltersOfAnyLength) {
  const KDouble half = std::sqrt(0.5);
  const WsqFilters evenFilters[] = {{{2, {half}}, {2, {half}}},
                                    {{6, {half, half / 8, -half / 8}}, {2, {half}}}};
  for (const auto& [width, height] : {std::pair{96, 97}, {101, 130}}) {
    const WsqSubbands subbands(width, height);
    std::vector<KDouble> picture(width * height);
    for (KSizeType i = 0; i < picture.size(); i++) picture[i] = KDouble(i * i % 251);
    const auto expectPicture = [&](std::vector<KDouble>& plane, const WsqFilters& filters) {
      WsqSynthesize(subbands, filters, plane.data());
      for (KSizeType i = 0; i < plane.size(); i++)
        ASSERT_NEAR(plane[i], picture[i], 1e-6) << i << ", " << filters.low.length;
    };
    std::vector<KDouble> plane = picture;
    WsqAnalyze(subbands, WsqFilters::Usual(), plane.data());
    expectPicture(plane, WsqFilters::Usual());
    for (const WsqFilters& filters : evenFilters) {
      plane = picture;
      for (const WsqArea& area : subbands.splits) {
        KDouble* pArea = &plane[area.y * width + area.x];
        for (KInt32 y = 0; y < area.height; y++)
          AnalyzeEvenly(filters, pArea + y * width, area.width, 1, area.isRight);
        for (KInt32 x = 0; x < area.width; x++)
          AnalyzeEvenly(filters, pArea + x, area.height, width, area.isBelow);
      }
      expectPicture(plane, filters);
    }
  }
}
