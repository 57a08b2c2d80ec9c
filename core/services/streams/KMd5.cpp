#include "core/services/streams/KMd5.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "core/base/KTypes.h"

namespace {

using State = std::array<KUInt32, 4>;

const auto additions = [] {
  std::array<KUInt32, 64> table;
  for (int i = 0; i < 64; i++) table[KSizeType(i)] = KUInt32(std::floor(std::abs(std::sin(i + 1)) * 0x1p32));
  return table;
}();

void AddBlock(State& state, const char* pBlock) {
  constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  KUInt32 words[16];
  std::memcpy(words, pBlock, sizeof words);
  auto [a, b, c, d] = state;
  for (KUInt32 i = 0; i < 64; i++) {
    const KUInt32 round = i / 16;
    const KUInt32 mixed[] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
    const KUInt32 word[] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
    const KUInt32 sum = a + mixed[round] + additions[i] + words[word[round] % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, rotations[round][i % 4]);
  }
  state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

}  // namespace

std::string KMd5ToText(std::string_view data) {
  std::string padded(data);
  padded += '\x80';
  padded.resize((padded.size() + 8 + 63) / 64 * 64);
  const KUInt64 bitCount = data.size() * 8;
  std::memcpy(padded.data() + padded.size() - sizeof bitCount, &bitCount, sizeof bitCount);
  State state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  for (KSizeType i = 0; i < padded.size(); i += 64) AddBlock(state, padded.data() + i);
  std::string text;
  for (const KUInt32 value : state)
    for (int shift : {4, 0, 12, 8, 20, 16, 28, 24}) text += "0123456789abcdef"[value >> shift & 15];
  return text;
}
