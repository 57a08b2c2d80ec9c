#include "biometrics/fingers/KFSkeleton.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "biometrics/model/KFVector.h"
#include "core/services/KList.h"

namespace {

constexpr KFPixel neighborOffsets[8] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}};

KFPixel NeighborOf(KFPixel p, KInt32 direction) {
  const KFPixel offset = neighborOffsets[direction & 7];
  return {p.x + offset.x, p.y + offset.y};
}

// The ridge pixels around one: a bit each, clockwise from the one above.
KUInt8 NeighborCode(const KUInt8* pixel, KInt32 width) {
  const KUInt8 *above = pixel - width, *below = pixel + width;
  return KUInt8((above[0] == kfRidge) | (above[1] == kfRidge) << 1 | (pixel[1] == kfRidge) << 2 |
                (below[1] == kfRidge) << 3 | (below[0] == kfRidge) << 4 | (below[-1] == kfRidge) << 5 |
                (pixel[-1] == kfRidge) << 6 | (above[-1] == kfRidge) << 7);
}

constexpr auto crossingNumbers = [] {
  std::array<KUInt8, 256> table{};
  for (KUInt32 code = 0; code < 256; code++)
    for (KUInt32 i = 0; i < 8; i++) table[code] += !(code >> i & 1) && code >> (i + 1) % 8 & 1;
  return table;
}();

// Pixels with these neighbours are edges that the first half of a thinning takes away. The second half has
// the neighbours turned around.
constexpr KUInt8 edgeCodes[] = {7,   14,  15,  28,  30,  31,  56,  60,  62,  63,  67,  88,
                                97,  99,  112, 120, 124, 126, 131, 135, 143, 159, 191, 193,
                                195, 208, 216, 224, 225, 227, 240, 248, 252, 254};

// Thinning works on 64 pixels at a time: a bit each, set for ridges.
using Word = KUInt64;
constexpr KInt32 wordSize = 64;

struct Neighbors {  // the neighbours of the pixels of a word, clockwise from those above
  Word words[8];
};

constexpr bool IsEdge(KUInt8 code) {
  for (const KUInt8 edgeCode : edgeCodes)
    if (code == edgeCode) return true;
  return false;
}

// Where the four neighbours from `first` on are as the bits of `code` say.
template <KUInt32 code>
Word Match(const Neighbors& n, KInt32 first) {
  const auto literal = [&](KUInt32 bit) {
    const Word word = n.words[(KUInt32(first) + bit) % 8];
    return code >> bit & 1 ? word : ~word;
  };
  return literal(0) & literal(1) & literal(2) & literal(3);
}

// The pixels whose neighbours, counted from `first`, have one of the edge codes.
Word FindEdges(const Neighbors& n, KInt32 first) {
  return [&]<KUInt32... codes>(std::integer_sequence<KUInt32, codes...>) {
    const Word high[] = {Match<codes>(n, first + 4)...};
    const auto anyHigh = [&]<KUInt32 low>(std::integral_constant<KUInt32, low>) {
      return ((IsEdge(KUInt8(codes << 4 | low)) ? high[codes] : Word(0)) | ...);
    };
    return ((Match<codes>(n, first) & anyHigh(std::integral_constant<KUInt32, codes>())) | ...);
  }
  (std::make_integer_sequence<KUInt32, 16>());
}

class RidgeBits {  // a binary image with a white word around it
 public:
  KResult Load(const KFWorkImage& image) {
    width = image.Width();
    height = image.Height();
    stride = width / wordSize + 3;
    K_TRY(bits.SetCount(stride * (height + 2)));
    K_TRY(edges.SetCount(stride * (height + 2)));
    for (KInt32 y = 0; y < height; y++)
      for (KInt32 x = 0; x < width; x++)
        Row(bits, y)[x / wordSize] |= Word(image[y][x] == kfRidge) << x % wordSize;
    return 0;
  }
  void Store(KFWorkImage& image) const {
    for (KInt32 y = 0; y < height; y++)
      for (KInt32 x = 0; x < width; x++)
        image[y][x] = Row(bits, y)[x / wordSize] >> x % wordSize & 1 ? kfRidge : kfNoRidge;
  }

  // Decides for all pixels before it removes any. Those at the image's border stay.
  bool RemoveEdges(KInt32 first) {
    Word any = 0;
    for (KInt32 y = 1; y < height - 1; y++) {
      const Word *above = Row(bits, y - 1), *at = Row(bits, y), *below = Row(bits, y + 1);
      Word* found = Row(edges, y);
      for (KInt32 i = 0; i <= (width - 1) / wordSize; i++) {
        const auto left = [=](const Word* row) { return row[i] << 1 | row[i - 1] >> (wordSize - 1); };
        const auto right = [=](const Word* row) { return row[i] >> 1 | row[i + 1] << (wordSize - 1); };
        found[i] = at[i] & FindEdges({above[i], right(above), right(at), right(below), below[i], left(below),
                                      left(at), left(above)},
                                     first);
      }
      found[0] &= ~Word(1);
      found[(width - 1) / wordSize] &= ~(Word(1) << (width - 1) % wordSize);
    }
    for (KInt32 y = 1; y < height - 1; y++)
      for (KInt32 i = 0; i <= (width - 1) / wordSize; i++) {
        any |= Row(edges, y)[i];
        Row(bits, y)[i] &= ~Row(edges, y)[i];
      }
    return any;
  }

 private:
  Word* Row(const KListOf<Word>& words, KInt32 y) const { return words.begin() + (y + 1) * stride + 1; }

  KInt32 width, height, stride;
  KListOf<Word> bits, edges;
};

struct Beginning {   // of a line that leaves a pixel
  KInt32 direction;  // of two pixels that touch, the one beside rather than across the corner
  KUInt8 pixels;     // all that touch, a bit each
};

KInt32 FindBeginnings(const KFWorkImage& skeleton, KFPixel from, Beginning* beginnings) {
  const KUInt8 code = NeighborCode(&skeleton[from.y][from.x], skeleton.Width());
  const auto isRidge = [=](KInt32 direction) { return code >> (direction & 7) & 1; };
  KInt32 count = 0;
  for (KInt32 i = 0; i < 8 && count < kfMaxBranches; i++) {
    if (!isRidge(i) || isRidge(i - 1)) continue;
    Beginning& beginning = beginnings[count++];
    beginning = {i % 2 == 1 && isRidge(i + 1) ? i + 1 : i, 0};
    for (KInt32 k = i; isRidge(k); k++) beginning.pixels = KUInt8(beginning.pixels | 1 << (k & 7));
  }
  return count;
}

// Where a line goes on, by the code of its last pixel: straight neighbours before diagonal ones, so that its
// corners are not cut. -1: nowhere.
constexpr auto nextDirections = [] {
  std::array<KInt8, 256> table{};
  for (KUInt32 code = 0; code < 256; code++) {
    table[code] = -1;
    for (const KInt8 direction : {7, 5, 3, 1, 6, 4, 2, 0})
      if (code >> direction & 1) table[code] = direction;
  }
  return table;
}();

void TraceBranch(KFWorkImage& skeleton, KFPixel from, const Beginning& beginning, const KFTraceLimits& limits,
                 KFBranch* pBranch) {
  KFTrail trail(skeleton);
  trail.Erase(from);
  for (KInt32 i = 0; i < 8; i++)
    if (!(beginning.pixels >> i & 1)) trail.Erase(NeighborOf(from, i));  // the other lines begin there
  KFPixel at = NeighborOf(from, beginning.direction);
  const KInt32 limit = std::min(limits.length, KFBranch::capacity);
  pBranch->length = 0;
  for (;;) {
    if (!limits.box.Holds(at)) {
      pBranch->end = KFBranchEnd::Border;
      return;
    }
    pBranch->pixels[pBranch->length++] = at;
    const KUInt8 code = NeighborCode(&skeleton[at.y][at.x], skeleton.Width());
    const KInt32 crossing = crossingNumbers[code];
    if (crossing > 1 && pBranch->length > limits.freeSteps) {
      pBranch->end = crossing == 2 ? KFBranchEnd::Fork : KFBranchEnd::Junction;
      return;
    }
    if (pBranch->length == limit) {
      pBranch->end = KFBranchEnd::Limit;
      return;
    }
    trail.Erase(at);
    if (code == 0) {
      pBranch->end = KFBranchEnd::RidgeEnd;
      return;
    }
    at = NeighborOf(at, nextDirections[code]);
  }
}

}  // namespace

KResult KFThinSkeleton(KFWorkImage& image, KInt32 iterations) {
  RidgeBits ridges;
  K_TRY(ridges.Load(image));
  for (KInt32 i = 0; i < iterations; i++) {
    const bool hasUpper = ridges.RemoveEdges(0), hasLower = ridges.RemoveEdges(4);
    if (!hasUpper && !hasLower) break;
  }
  ridges.Store(image);
  return 0;
}

KInt32 KFCrossingNumber(const KFWorkImage& skeleton, KFPixel at) {
  return crossingNumbers[NeighborCode(&skeleton[at.y][at.x], skeleton.Width())];
}

KUInt8 KFStrokeDirection(KFPixel from, KFPixel to) {
  const KInt32 dx = to.x - from.x, dy = to.y - from.y;
  KInt32 width = std::abs(dx), height = std::abs(dy);
  constexpr KInt32 longest = 49;
  if (const KInt32 longer = std::max(width, height); longer > longest) {
    width = (longest * width + longer / 2) / longer;
    height = (longest * height + longer / 2) / longer;
  }
  return KFDirectionOf(dx, dy, kfVectors[KSizeType(height)][KSizeType(width)].direction);
}

KInt32 KFTraceBranches(KFWorkImage& skeleton, KFPixel from, const KFTraceLimits& limits, KFBranch* branches) {
  Beginning beginnings[kfMaxBranches];
  const KInt32 count = FindBeginnings(skeleton, from, beginnings);
  for (KInt32 i = 0; i < count; i++) TraceBranch(skeleton, from, beginnings[i], limits, &branches[i]);
  return count;
}
