/*
 * Codes the quantiser's values as Huffman symbols and reads them back. Decoder alternates between
 * tables and blocks until the end of the image, with position running on through the blocks. For
 * writing, ForEachSymbol splits the values into symbols, and both counting and writing go through
 * it, so a table built from the counts has codes for what is written. Counting therefore comes
 * first, over the same values.
 */
#include "media/formats/wsq/WsqCoding.h"

#include <algorithm>

#include "media/formats/KBitReader.h"
#include "media/formats/KBitWriter.h"

namespace {

// A small value is coded as itself plus 180: -73 becomes 107, just past the last escape, and 74
// becomes 254.
constexpr KInt32 longestPlainRun = 100, valueZero = 180, leastPlainValue = -73, greatestPlainValue = 74;

enum Escape : KUInt8 {  // symbols with 8 or 16 bits behind them; the others are runs or values themselves
  esPositive8 = 101,
  esNegative8 = 102,
  esPositive16 = 103,
  esNegative16 = 104,
  esRun8 = 105,
  esRun16 = 106,
};

class Decoder {
 public:
  Decoder(HKBinaryReader hReader, HWsqInfo hInfo, std::span<KInt16> values)
      : hReader(hReader), hInfo(hInfo), values(values) {}

  KResult Decode() {
    KUInt8 marker;
    K_TRY(WsqReadMarker(hReader, &marker));
    for (;;) {
      // The marker is handed on: the one that ended a block is where the search for tables
      // resumes.
      K_TRY(WsqReadTables(hReader, hInfo, &marker));
      if (marker == wmEndOfImage) return 0;
      if (marker != wmStartOfBlock) return KErrorReportW(keFormat, u"WSQ SOB marker not found");
      const KHuffmanTable* pTable;
      K_TRY(WsqReadBlock(hReader, *hInfo, &pTable));
      KBitReader bits(hReader->stream, true);
      K_TRY(DecodeBlock(KHuffmanDecoder(*pTable), bits, &marker));
      K_TRY(bits.Finish());
    }
  }

 private:
  KResult DecodeBlock(const KHuffmanDecoder& decoder, KBitReader& bits, KUInt8* pMarker) {
    // Restart numbers begin anew with each block, while the values go on from where the last block
    // stopped.
    lastRestart = -1;
    StartSegment(position);
    for (;;) {
      const KInt32 symbol = bits.ReadSymbol(decoder);
      if (symbol < 0 && bits.IsAtEnd()) {
        K_TRY(bits.NextMarker(pMarker));
        K_TRY(WsqCheckMarker(*pMarker));
        if (*pMarker < wmFirstRestart) return 0;
        K_TRY(Restart(*pMarker - wmFirstRestart));
      } else if (symbol < 0 || position == segmentEnd) {
        *pMarker = wmEndOfImage;  // whatever follows
        // Reached by an invalid code or by symbols beyond the end of the segment. Both are
        // forgiven once the values are complete.
        return position == values.size() ? KResult(0) : KErrorReportW(keFormat);
      } else {
        K_TRY(Put(symbol, bits));
      }
    }
  }

  void StartSegment(KSizeType start) {
    const KSizeType rest = values.size() - start;
    position = segmentStart = start;
    segmentEnd =
        start + (hInfo->restartInterval > 0 ? std::min<KSizeType>(hInfo->restartInterval, rest) : rest);
  }

  KResult Restart(KInt32 number) {  // numbers that are left out stand for segments that were lost
    // Numbers go round from 7 to 0. After 6, a 1 gives -5 + 8 = 3: two segments were lost, and
    // reading goes on three segments further.
    KInt32 step = number - lastRestart;
    if (step <= 0) step += 8;
    lastRestart = number;
    // Only the last segment can be shorter than the interval, and from there any step leads past
    // the end. The same happens without an interval, so a restart marker is then an error.
    const KSizeType start = segmentStart + step * (segmentEnd - segmentStart);
    if (start >= values.size()) return KErrorReportW(keFormat);
    StartSegment(start);
    return 0;
  }

  KResult Put(KInt32 symbol, KBitReader& bits) {
    if (symbol > esRun16) {
      values[position++] = KInt16(symbol - valueZero);
      return 0;
    }
    KInt32 size = symbol;
    if (symbol > longestPlainRun) {
      size = bits.Read(symbol == esPositive8 || symbol == esNegative8 || symbol == esRun8 ? 8 : 16);
      if (size < 0) {
        KUInt8 marker;
        // The marker itself is not used, but an error from finding it goes before keFormat.
        K_TRY(bits.NextMarker(&marker));
        return KErrorReportW(keFormat);
      }
    }
    // Runs write nothing, they only move position, so the zeros must already be in the values. A
    // run stops at the end of its segment even if it is coded longer.
    if (symbol == esPositive8 || symbol == esPositive16)
      values[position++] = KInt16(size);
    else if (symbol == esNegative8 || symbol == esNegative16)
      values[position++] = KInt16(-size);
    else if (symbol == 0)
      return KErrorReportW(keFormat);
    else
      position = std::min(position + size, segmentEnd);
    return 0;
  }

  HKBinaryReader hReader;
  HWsqInfo hInfo;
  std::span<KInt16> values;
  KSizeType position = 0, segmentStart = 0, segmentEnd = 0;  // segments end at restart markers
  KInt32 lastRestart = -1;
};

// Calls put(symbol, bits behind it, their number) for each symbol that codes the values.
template <class Put>
void ForEachSymbol(std::span<const KInt16> values, Put put) {
  // The most that 16 bits can count. 70000 zeros become two runs, of 65535 and 4465.
  constexpr KSizeType longestRun = 65535;
  const KInt16 *p = values.data(), *pEnd = p + values.size();
  while (p < pEnd) {
    const KInt32 value = *p;
    if (value == 0) {
      const KInt16* pRunEnd = p + std::min<KSizeType>(pEnd - p, longestRun);
      const KInt32 run = KInt32(std::find_if(p, pRunEnd, [](KInt16 v) { return v != 0; }) - p);
      p += run;
      // A run of 100 is symbol 100 itself, 101 takes esRun8 and 256 takes esRun16.
      if (run <= longestPlainRun)
        put(run, 0, 0);
      else if (run < 256)
        put(esRun8, run, 8);
      else
        put(esRun16, run, 16);
      continue;
    }
    p++;
    // Taken as KInt32, so that even -32768 has a size, which just fits the 16 bits. 75 goes out as
    // esPositive8 and 75, -300 as esNegative16 and 300.
    const KInt32 size = std::abs(value);
    if (value >= leastPlainValue && value <= greatestPlainValue)
      put(value + valueZero, 0, 0);
    else if (size < 256)
      put(value > 0 ? esPositive8 : esNegative8, size, 8);
    else
      put(value > 0 ? esPositive16 : esNegative16, size, 16);
  }
}

}  // namespace

KResult WsqReadValues(HKBinaryReader hReader, HWsqInfo hInfo, std::span<KInt16> values) {
  return Decoder(hReader, hInfo, values).Decode();
}

// Adds to the frequencies without clearing them, so several spans can be counted into one table;
// the caller zeroes them first.
void WsqCountSymbols(std::span<const KInt16> values, WsqFrequencies& frequencies) {
  ForEachSymbol(values, [&](KInt32 symbol, KInt32, KInt32) { frequencies[symbol]++; });
}

KResult WsqWriteValues(HKStream hStream, const KHuffmanTable& table, std::span<const KInt16> values) {
  KBitWriter bits(hStream);
  const auto codes = table.Codes();
  ForEachSymbol(values, [&](KInt32 symbol, KInt32 more, KInt32 moreSize) {
    bits.Write(codes[symbol]);
    bits.Write(KUInt32(more), moreSize);
  });
  return bits.Finish();
}
