// Huffman codes as image files have them: at most 16 bits long, given out by length and one after the other.
// A file tells how many codes there are of each length, and the symbols in the order of their codes.

#pragma once

#include <array>
#include <span>

#include "core/base/KTypes.h"

struct KHuffmanCode {
  KUInt16 bits = 0;
  KUInt8 length = 0;  // 0: the symbol has no code
};

struct KHuffmanTable {
  static constexpr KInt32 maxLength = 16, maxSymbolCount = 256;

  std::array<KUInt8, maxLength> counts = {};  // of the codes of 1 bit, of 2 bits, ...
  std::array<KUInt8, maxSymbolCount> symbols = {};

  KInt32 SymbolCount() const;
  std::array<KHuffmanCode, maxSymbolCount> Codes() const;  // by symbol
};

// The codes that make data with these frequencies shortest, as the encoders of JPEG and WSQ files find them:
// no code is all ones. A symbol that doesn't occur gets none.
KHuffmanTable KHuffmanTableFromFrequencies(std::span<const KUInt32> frequencies);

// Finds the code that some bits begin with.
class KHuffmanDecoder {
 public:
  static constexpr KUInt8 noCode = 0xFF;
  struct Match {
    KUInt8 symbol = 0;
    KUInt8 length = noCode;
  };

  explicit KHuffmanDecoder(const KHuffmanTable& table);

  Match Find(KUInt16 bits) const {
    const Match match = shortCodes[bits >> (16 - shortLength)];
    return match.length != noCode ? match : FindLong(bits);
  }

 private:
  Match FindLong(KUInt16 bits) const;

  static constexpr int shortLength = 9;
  KHuffmanTable table;
  std::array<KUInt32, KHuffmanTable::maxLength> ends;  // of the codes of each length, as the first of 16 bits
  std::array<KInt32, KHuffmanTable::maxLength> symbolOf;  // where their symbols are, less the first code
  std::array<Match, 1 << shortLength> shortCodes = {};
};
