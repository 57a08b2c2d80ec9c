// The ridges of a binary image, which thinning turns into lines of one pixel. 64 pixels share a word, a bit
// each.

#pragma once

#include <array>
#include <bit>
#include <cstring>

#include "biometrics/fingers/pixels/KFPixel.h"
#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "core/services/lists/KList.h"

struct KFSurroundings {  // of a pixel
  KUInt8 neighbors;      // that are ridges: a bit each, clockwise from the one above
  KUInt8 lineCount;      // that leave the pixel: 1 at a ridge's end, 2 on its way, 3 where it forks
  KInt8 next;            // neighbour on a line: one beside before one across a corner; -1: none
};
extern const std::array<KFSurroundings, 512> kfSurroundings;  // by the 3 x 3 pixels, row by row

inline KFPixel KFNeighborOf(KFPixel p, KInt32 neighbor) {
  constexpr KInt8 dx[] = {0, 1, 1, 1, 0, -1, -1, -1}, dy[] = {-1, -1, 0, 1, 1, 1, 0, -1};
  return {p.x + dx[neighbor & 7], p.y + dy[neighbor & 7]};
}

class KFSkeleton {
 public:
  using Word = KUInt64;
  static constexpr KInt32 wordSize = 64;

  KResult Load(const KFWorkImage& binary, bool showsValleys);  // the valleys in place of the ridges
  void Store(KFWorkImage& binary) const;

  // Removes the edges of the ridges, again and again, until they are lines.
  void Thin(KInt32 iterations);

  KFBox Inside(KInt32 margin) const { return {margin, margin, width - 1 - margin, height - 1 - margin}; }
  bool IsRidge(KFPixel p) const { return WordOf(p) >> BitOf(p) & 1; }
  void Draw(KFPixel p) { WordOf(p) |= Word(1) << BitOf(p); }
  void Erase(KFPixel p) { WordOf(p) &= ~(Word(1) << BitOf(p)); }

  const KFSurroundings& Around(KFPixel p) const {
    const Word* row = Row(p.y);
    return kfSurroundings[ThreeAround(row - stride, p.x) | ThreeAround(row, p.x) << 3 |
                          ThreeAround(row + stride, p.x) << 6];
  }

  // Calls visit(pixel) where ridges end or fork, row by row. It may change the skeleton.
  template <class Visit>
  void ForEachNode(const KFBox& box, Visit visit) const {
    if (box.left > box.right) return;
    const KInt32 first = box.left / wordSize, last = box.right / wordSize;
    for (KInt32 y = box.top; y <= box.bottom; y++)
      for (KInt32 i = first; i <= last; i++) {
        Word rest = ~Word(0);
        if (i == first) rest <<= box.left % wordSize;
        if (i == last) rest &= ~Word(0) >> (wordSize - 1 - box.right % wordSize);
        while (const Word nodes = rest & FindNodes(y, i)) {
          const KInt32 bit = std::countr_zero(nodes);
          rest &= ~Word(1) << bit;
          visit(KFPixel{i * wordSize + bit, y});
        }
      }
  }

 private:
  Word* Row(KInt32 y) const { return ridges.begin() + (y + 1) * stride + 1; }
  Word& WordOf(KFPixel p) const { return Row(p.y)[KUInt32(p.x) / wordSize]; }
  static KUInt32 BitOf(KFPixel p) { return KUInt32(p.x) % wordSize; }

  // A pixel of a row and those beside it. Two bytes always hold them; a store of a word that is still under
  // way can answer the read.
  static KUInt32 ThreeAround(const Word* row, KInt32 x) {
    const KUInt32 position = KUInt32(x + wordSize - 1);  // from the white word at the left on
    KUInt16 pixels;
    std::memcpy(&pixels, reinterpret_cast<const char*>(row - 1) + position / 8, sizeof pixels);
    return pixels >> position % 8 & 7;
  }

  Word FindNodes(KInt32 y, KInt32 word) const;
  bool RemoveEdges(bool areLower);

  KInt32 width = 0, height = 0, stride = 0;
  KListOf<Word> ridges, edges;  // with a white word around
};
