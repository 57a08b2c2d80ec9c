#include "media/formats/KHuffmanTable.h"

#include <random>

#include "core/services/streams/KMemoryStream.h"
#include "media/formats/KBitReader.h"
#include "media/formats/KBitWriter.h"
#include "tests/KTest.h"

namespace {

using Bytes = std::vector<KUInt8>;

KRef<KMemoryStream> StreamOf(const Bytes& bytes, bool canSeek = true) {
  KRef<KMemoryStream> stream;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KMemoryStreamCreate(stream.Out()));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KStreamWrite(stream, bytes.data(), bytes.size()));
  stream->position = 0;
  stream->canSeek = canSeek;
  return stream;
}

std::vector<int> Lengths(const KHuffmanTable& table, int symbolCount) {
  std::vector<int> lengths;
  for (int i = 0; i < symbolCount; i++) lengths.push_back(table.Codes()[i].length);
  return lengths;
}

}  // namespace

TEST(KHuffmanTableTest, GivesFrequentSymbolsShortCodes) {
  const std::pair<std::vector<KUInt32>, std::vector<int>> cases[] = {
      {{}, {}},
      {{0, 0, 0}, {0, 0, 0}},
      {{0, 5, 0}, {0, 1, 0}},
      {{1, 1, 1, 1}, {2, 2, 2, 3}},  // of equal ones the last is the least
      {{1, 2, 4, 8, 16}, {5, 4, 3, 2, 1}},
      {{10, 0, 10, 10, 10}, {2, 0, 2, 2, 3}},
  };
  for (const auto& [frequencies, lengths] : cases)
    EXPECT_EQ(Lengths(KHuffmanTableFromFrequencies(frequencies), int(lengths.size())), lengths);
}

TEST(KHuffmanTableTest, MakesNoCodeLongerThan16Bits) {
  std::vector<KUInt32> frequencies{1, 1};
  while (frequencies.size() < 40) frequencies.push_back(frequencies.end()[-1] + frequencies.end()[-2]);
  const KHuffmanTable table = KHuffmanTableFromFrequencies(frequencies);
  EXPECT_EQ(table.SymbolCount(), 40);
  KInt32 used = 0;  // of all 65536 beginnings
  for (const int length : Lengths(table, 40)) {
    ASSERT_GE(length, 1);
    ASSERT_LE(length, 16);
    used += 1 << (16 - length);
  }
  EXPECT_EQ(used, 65535);  // all but that of ones
}

TEST(KHuffmanTableTest, BringsSymbolsAndBitsThroughAStream) {
  std::mt19937 random(1);
  std::geometric_distribution<int> symbolOf(0.08);
  std::vector<KInt32> symbols;
  std::vector<KUInt32> frequencies(256);
  for (int i = 0; i < 60000; i++) frequencies[symbols.emplace_back(std::min(symbolOf(random), 255))]++;
  const KHuffmanTable table = KHuffmanTableFromFrequencies(frequencies);

  for (const bool canSeek : {true, false}) {
    const KRef<KMemoryStream> stream = StreamOf({});
    KBitWriter writer(stream);
    const auto codes = table.Codes();
    for (const KInt32 symbol : symbols) {
      writer.Write(codes[symbol]);
      writer.Write(0xFFFF >> (16 - symbol % 17), symbol % 17);
    }
    K_OK(writer.Finish());
    K_OK(KStreamWrite(stream,
                      "\xFF\xFF\xA3"
                      "Rest of the stream",
                      21));
    K_OK(KStreamSetPosition(stream, 0));

    stream->canSeek = canSeek;
    KBitReader reader(stream, true);
    const KHuffmanDecoder decoder(table);
    for (const KInt32 symbol : symbols) {
      ASSERT_EQ(reader.ReadSymbol(decoder), symbol);
      ASSERT_EQ(reader.Read(symbol % 17), 0xFFFF >> (16 - symbol % 17));
    }
    EXPECT_LT(reader.Read(8), 0);
    EXPECT_TRUE(reader.IsAtEnd());
    KUInt8 marker;
    K_OK(reader.NextMarker(&marker));
    EXPECT_EQ(marker, 0xA3);
    K_OK(reader.Finish());
    KInt32 next;
    K_OK(KStreamReadByte(stream, &next));
    EXPECT_EQ(next, 'R');
  }
}

TEST(KHuffmanTableTest, TellsBitsWithoutMeaningFromTheirEnd) {
  KHuffmanTable table;
  table.counts = {1, 1};  // 0 and 10
  table.symbols = {7, 8};
  const KHuffmanDecoder decoder(table);
  const KRef<KMemoryStream> stream = StreamOf({0b01011111, 0xFF, 0x00, 0xFF});
  KBitReader reader(stream, true);
  EXPECT_EQ(reader.ReadSymbol(decoder), 7);
  EXPECT_EQ(reader.ReadSymbol(decoder), 8);
  EXPECT_LT(reader.ReadSymbol(decoder), 0);
  KUInt8 marker;
  K_FAILS("-15 Unexpected end of stream", reader.NextMarker(&marker));
}
