#include "media/formats/KHuffmanTable.h"

#include <algorithm>
#include <numeric>
#include <queue>
#include <vector>

KInt32 KHuffmanTable::SymbolCount() const { return std::accumulate(counts.begin(), counts.end(), 0); }

std::array<KHuffmanCode, KHuffmanTable::maxSymbolCount> KHuffmanTable::Codes() const {
  std::array<KHuffmanCode, maxSymbolCount> codes;
  KUInt32 code = 0, index = 0;
  for (KInt32 length = 1; length <= maxLength; length++, code <<= 1)
    for (KInt32 i = 0; i < counts[length - 1]; i++)
      codes[symbols[index++]] = {KUInt16(code++), KUInt8(length)};
  return codes;
}

namespace {

// The lengths of the codes when the two least frequent entries are joined again and again; of equally
// frequent ones those with the highest index, and a joined entry keeps the index of the one taken first.
std::vector<KInt32> CodeLengths(std::span<const KUInt32> frequencies) {
  struct Entry {
    KUInt64 frequency;
    KInt32 index, node;
    bool operator<(const Entry& other) const {  // the last one is taken first
      return frequency != other.frequency ? frequency > other.frequency : index < other.index;
    }
  };
  std::priority_queue<Entry> entries;
  for (KSizeType i = 0; i < frequencies.size(); i++)
    if (frequencies[i] > 0) entries.push({frequencies[i], KInt32(i), KInt32(i)});

  std::vector<KInt32> parents(frequencies.size(), -1);
  const auto take = [&] {
    const Entry entry = entries.top();
    entries.pop();
    parents[entry.node] = KInt32(parents.size());
    return entry;
  };
  while (entries.size() > 1) {
    const Entry first = take(), second = take();
    entries.push({first.frequency + second.frequency, first.index, KInt32(parents.size())});
    parents.push_back(-1);
  }

  std::vector<KInt32> lengths(parents.size(), 0);
  for (KSizeType i = parents.size(); i-- > 0;)
    if (parents[i] >= 0) lengths[i] = lengths[parents[i]] + 1;
  lengths.resize(frequencies.size());
  return lengths;
}

// Two codes of a length that is too long make room for each other: one moves up a bit, the other goes beside
// a shorter code, which grows by a bit.
void Shorten(std::vector<KInt32>& counts) {
  for (KSizeType length = counts.size() - 1; length > KHuffmanTable::maxLength; length--)
    while (counts[length] > 0) {
      KSizeType shorter = length - 2;
      while (counts[shorter] == 0) shorter--;
      counts[length] -= 2;
      counts[length - 1]++;
      counts[shorter]--;
      counts[shorter + 1] += 2;
    }
}

}  // namespace

KHuffmanTable KHuffmanTableFromFrequencies(std::span<const KUInt32> frequencies) {
  std::vector<KUInt32> all(frequencies.begin(), frequencies.end());
  all.push_back(1);  // has the code of all ones, which is dropped
  const std::vector<KInt32> lengths = CodeLengths(all);

  std::vector<KInt32> counts(all.size(), 0);
  for (const KInt32 length : lengths) counts[length]++;
  counts[0] = 0;
  Shorten(counts);
  KSizeType longest = KHuffmanTable::maxLength;
  counts.resize(longest + 1);
  while (longest > 0 && counts[longest] == 0) longest--;
  if (longest > 0) counts[longest]--;

  KHuffmanTable table;
  std::copy(counts.begin() + 1, counts.end(), table.counts.begin());
  std::vector<KUInt8> symbols;
  for (KSizeType i = 0; i < frequencies.size(); i++)
    if (lengths[i] > 0) symbols.push_back(KUInt8(i));
  std::stable_sort(symbols.begin(), symbols.end(),
                   [&](KUInt8 a, KUInt8 b) { return lengths[a] < lengths[b]; });
  std::copy(symbols.begin(), symbols.end(), table.symbols.begin());
  return table;
}

KHuffmanDecoder::KHuffmanDecoder(const KHuffmanTable& t) : table(t) {
  KUInt32 code = 0;
  KInt32 index = 0;
  for (KInt32 i = 0; i < KHuffmanTable::maxLength; i++, code <<= 1) {
    symbolOf[i] = index - KInt32(code);
    index += table.counts[i];
    code += table.counts[i];
    ends[i] = code << (KHuffmanTable::maxLength - 1 - i);
  }
  for (KUInt32 i = 0; i < shortCodes.size(); i++) {
    const Match match = FindLong(KUInt16(i << (16 - shortLength)));
    if (match.length <= shortLength) shortCodes[i] = match;
  }
}

KHuffmanDecoder::Match KHuffmanDecoder::FindLong(KUInt16 bits) const {
  for (KInt32 i = 0; i < KHuffmanTable::maxLength; i++)
    if (bits < ends[i]) {
      const KInt32 code = bits >> (KHuffmanTable::maxLength - 1 - i);
      return {table.symbols[symbolOf[i] + code], KUInt8(i + 1)};
    }
  return {};
}
