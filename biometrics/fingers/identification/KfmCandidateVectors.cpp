// The search for candidates with a probe minutia in each byte of a vector. Few minutiae have any like
// neighbours: only those are looked at more closely.

#include <algorithm>
#include <cstring>

#include "biometrics/fingers/identification/KfmCandidates.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace {

template <KInt32 width>
struct Lanes {
  using Bytes [[gnu::vector_size(width), gnu::may_alias]] = KUInt8;
  using Halves [[gnu::vector_size(width), gnu::may_alias]] = KUInt16;
  using Words [[gnu::vector_size(width), gnu::may_alias]] = KInt32;
  using Singles [[gnu::vector_size(width)]] = KSingle;
};

struct LikePairs {  // of minutiae with like neighbours: a column for each field
  static constexpr KInt32 capacity = 2 * KfmTurboSubRecord::capacity, longestVector = 16;
  using Column = KInt32[capacity + longestVector];

  KInt32 count = 0;
  alignas(64) Column probe, gallery;  // the minutiae
  Column likeness, withRidges, agreeingCount, presentCount;
  Column probeCurvature, galleryCurvature, probeG, galleryG;
  Column score, probeCandidate, galleryCandidate;

  void FillLastVector() {  // behind the last pair
    for (Column* pColumn : {&likeness, &withRidges, &agreeingCount, &presentCount, &probeCurvature,
                            &galleryCurvature, &probeG, &galleryG})
      std::fill_n(*pColumn + count, longestVector, 1);
  }
  bool HasRoom() const { return count <= capacity - KfmTurboSubRecord::capacity; }
};

using Part = Lanes<16>::Bytes;  // of a longer vector

[[gnu::always_inline]] inline KUInt32 MaskPart(const Part& flags) {
#if defined(__x86_64__)
  return KUInt32(_mm_movemask_epi8(__m128i(flags)));
#else
  KUInt32 mask = 0;
  for (KInt32 i = 0; i < 16; i++) mask |= KUInt32(flags[i] >> 7) << i;
  return mask;
#endif
}

template <KInt32 width>  // bit i tells whether byte i is 255; the others are 0
[[gnu::always_inline]] inline KUInt64 Mask(const typename Lanes<width>::Bytes& flags) {
  Part parts[width / sizeof(Part)];
  std::memcpy(parts, &flags, width);
  KUInt64 mask = 0;
  for (KSizeType i = 0; i < std::size(parts); i++) mask |= KUInt64(MaskPart(parts[i])) << sizeof(Part) * i;
  return mask;
}

[[gnu::always_inline]] inline KUInt32 PresentIn(
    const KfmNeighbor (&neighbors)[kfmNeighborCount]) {  // by slots
#if defined(__x86_64__)
  const auto areAbsent = [&](KInt32 k) {
    return _mm_cmpeq_epi32(*reinterpret_cast<const __m128i*>(&neighbors[k]), __m128i());
  };
  const __m128i first = _mm_packs_epi32(areAbsent(0), areAbsent(4)),
                last = _mm_packs_epi32(areAbsent(8), areAbsent(12));
  return MaskPart(Part(_mm_packs_epi16(first, last))) ^ 0xFFFF;
#else
  KUInt32 mask = 0;
  for (KInt32 k = 0; k < kfmNeighborCount; k++) mask |= KUInt32(neighbors[k].distance != 0) << k;
  return mask;
#endif
}

[[gnu::always_inline]] inline KUInt64 BitsOf(const KfmAngleWindow::Range& range, KInt32 base) {
  const auto below = [=](KInt32 end) {
    return end <= base ? 0 : end - base >= 64 ? ~KUInt64(0) : (KUInt64(1) << (end - base)) - 1;
  };
  return below(range.end) & ~below(range.begin);
}

template <KInt32 width>
struct Search {
  using Bytes = typename Lanes<width>::Bytes;
  using Halves = typename Lanes<width>::Halves;
  static constexpr KInt32 scoreWidth = std::min(width, 32);  // wider vectors of numbers are no faster
  using Words = typename Lanes<scoreWidth>::Words;
  using Singles = typename Lanes<scoreWidth>::Singles;

  struct Chunk {  // what `width` minutiae have in common with one of the gallery
    KUInt8 type;  // of that one
    Bytes likeness{};
    Bytes otherRidges{};  // the part of it, of primary neighbours, where ridge counts differ
    Bytes agreeing{};
  };

  [[gnu::always_inline]] static Bytes Load(const KUInt8* column) {
    return *reinterpret_cast<const Bytes*>(column);
  }
  [[gnu::always_inline]] static Bytes Gap(KUInt8 value, Bytes values) {  // the shorter way round
    const Bytes difference = value - values, back = -difference;
    return difference < back ? difference : back;
  }
  [[gnu::always_inline]] static Bytes Largest(Bytes a, Bytes b) { return a > b ? a : b; }

  // A neighbour that the probe minutia hasn't lies in the opposite sector, where none agrees with it.
  [[gnu::always_inline]] static void CompareNeighbor(const KfmTurboSubRecord& probe, KInt32 base,
                                                     const KfmNeighbor& neighbor, KInt32 slot,
                                                     const KfmSearchRules& rules, Chunk& chunk) {
    const Bytes full = Bytes{} + KUInt8(2 * (rules.distanceTolerance + rules.angleTolerance + 2));
    const Bytes distanceTolerance = Bytes{} + KUInt8(rules.distanceTolerance),
                angleTolerance = Bytes{} + KUInt8(rules.angleTolerance);
    const Bytes distanceGap = Gap(neighbor.distance, Load(probe.distances[slot] + base)),
                gap1 = Gap(neighbor.opposite, Load(probe.opposites[slot] + base)),
                gap2 = Gap(neighbor.direction, Load(probe.directions[slot] + base));
    const Bytes agrees = Bytes(Largest(distanceGap, distanceTolerance) == distanceTolerance) &
                         Bytes(Largest(Largest(gap1, gap2), angleTolerance) == angleTolerance);
    const Bytes twice = full - gap1 - gap2 - distanceGap - distanceGap;
    const Bytes value = Bytes(Halves(twice) >> 1) & 127 & agrees;
    chunk.agreeing -= agrees;
    chunk.likeness += value;
    if (slot >= kfmSectorCount || neighbor.ridgeCount == 0) return;
    const Bytes ridgeTolerance = Bytes(Load(probe.types + base) != chunk.type) & 1;
    const Bytes ridges = Load(probe.ridgeCounts[slot] + base), ridgeGap = Gap(neighbor.ridgeCount, ridges);
    chunk.otherRidges +=
        value & Bytes(ridges != 0) & Bytes(Largest(ridgeGap, ridgeTolerance) != ridgeTolerance);
  }

  [[gnu::always_inline]] static void Collect(const KfmTurboSubRecord& probe,
                                             const KfmGallerySubRecord& gallery, KInt32 g,
                                             const KfmSearchRules& rules, KUInt8 fittingCount,
                                             LikePairs& pairs) {
    const KfmAngleWindow window(probe, gallery.points[g].angle, rules);
    const auto& neighbors = gallery.neighbors[g];
    const KUInt32 present = PresentIn(neighbors);
    const KInt32 density = gallery.gs[g] == 255 ? 255 : std::min(254, gallery.gs[g] * rules.gScale / 100);
    for (KInt32 base = 0; base < probe.count; base += width) {
      KUInt64 inside = BitsOf(window.ranges[0], base);
      if (window.ranges[1].end > 0) inside |= BitsOf(window.ranges[1], base);
      if (inside == 0) continue;
      Chunk chunk{gallery.points[g].type};
      for (KUInt32 rest = present & 255; rest != 0; rest &= rest - 1) {
        const KInt32 slot = __builtin_ctz(rest);
        CompareNeighbor(probe, base, neighbors[slot], slot, rules, chunk);
      }
      const Bytes primary = chunk.likeness;
      for (KUInt32 rest = present & ~255; rest != 0; rest &= rest - 1) {
        const KInt32 slot = __builtin_ctz(rest);
        CompareNeighbor(probe, base, neighbors[slot], slot, rules, chunk);
      }
      const Bytes areLike =
          Bytes(chunk.likeness > KUInt8(std::min(255, rules.minimum))) | Bytes(chunk.agreeing > fittingCount);
      alignas(width) KUInt8 agreeing[width], likeness[width], withRidges[width];
      reinterpret_cast<Bytes&>(agreeing) = chunk.agreeing;
      reinterpret_cast<Bytes&>(likeness) = chunk.likeness;
      reinterpret_cast<Bytes&>(withRidges) = primary - chunk.otherRidges;
      KUInt64 mask = Mask<width>(areLike) & inside;
      const KInt32 likeCount = __builtin_popcountll(mask);
      for (KInt32 n = 0; n < likeCount; n++, mask &= mask - 1) {
        const KInt32 i = __builtin_ctzll(mask), p = base + i, to = pairs.count + n;
        pairs.probe[to] = p;
        pairs.gallery[to] = g;
        pairs.likeness[to] = likeness[i];
        pairs.withRidges[to] = withRidges[i];
        pairs.agreeingCount[to] = agreeing[i];
        if (agreeing[i] > fittingCount) {
          const KfmSurroundings s = KfmCompareSurroundings(probe, p, gallery, g, rules);
          pairs.likeness[to] = s.likeness > rules.minimum ? s.likeness : 0;
          pairs.withRidges[to] = s.likenessWithRidges;
        }
        pairs.presentCount[to] = __builtin_popcount(probe.presentNeighbors[p] & present);
        pairs.probeCurvature[to] = probe.curvatures[p];
        pairs.galleryCurvature[to] = gallery.curvatures[g];
        pairs.probeG[to] = probe.gs[p];
        pairs.galleryG[to] = density;
      }
      pairs.count += likeCount;
    }
  }

  [[gnu::always_inline]] static Words Quotient(Words a, Words b) {  // of numbers that a float holds exactly
    return __builtin_convertvector(__builtin_convertvector(a, Singles) / __builtin_convertvector(b, Singles),
                                   Words);
  }
  [[gnu::always_inline]] static Words Closeness(Words a, Words b, KInt32 tolerance) {
    const Words difference = a - b;
    return tolerance - ((difference < 0 ? -difference : difference) & (a != 255) & (b != 255));
  }
  [[gnu::always_inline]] static Words Load(const LikePairs::Column& column, KInt32 i) {
    return reinterpret_cast<const Words&>(column[i]);
  }

  // By how alike the minutiae themselves are.
  [[gnu::always_inline]] static Words Weigh(const KfmSearchRules& rules, const LikePairs& pairs, KInt32 i,
                                            Words likeness) {
    const KInt32 fullWeight = rules.curvatureTolerance * rules.gTolerance;
    const Words curvature = Closeness(Load(pairs.probeCurvature, i), Load(pairs.galleryCurvature, i),
                                      rules.curvatureTolerance),
                density = Closeness(Load(pairs.probeG, i), Load(pairs.galleryG, i), rules.gTolerance);
    const Words weight = curvature * density;
    const Words isKept =
        (curvature > 0) & (density > 0) & (2 * likeness * weight > rules.minimum * fullWeight);
    const Words whole = rules.usesRidgeCounts ? (likeness + 2 * Load(pairs.withRidges, i)) >> 1 : likeness;
    return Quotient(whole * weight, Words{} + fullWeight) & isKept;
  }

  [[gnu::always_inline]] static void Score(const KfmSearchRules& rules, LikePairs& pairs) {
    pairs.FillLastVector();
    for (KInt32 i = 0; i < pairs.count; i += scoreWidth / KInt32(sizeof(KInt32))) {
      const Words sum = Load(pairs.likeness, i);
      const Words likeness =
          Quotient(Load(pairs.agreeingCount, i) * sum, Load(pairs.presentCount, i)) + (sum >> 1);
      Words score = likeness;
      if (rules.usesCurvatures) score = Weigh(rules, pairs, i, likeness);
      reinterpret_cast<Words&>(pairs.score[i]) = score;
      reinterpret_cast<Words&>(pairs.probeCandidate[i]) = score << 16 | Load(pairs.gallery, i);
      reinterpret_cast<Words&>(pairs.galleryCandidate[i]) = score << 16 | Load(pairs.probe, i);
    }
  }

  [[gnu::always_inline]] static void Find(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                                          const KfmSearchRules& rules, KfmCandidates* arProbe,
                                          KfmCandidates* arGallery) {
    // A byte may not hold the likenesses of more neighbours. Those few pairs are compared again.
    const KUInt8 fittingCount = KUInt8(255 / (rules.distanceTolerance + rules.angleTolerance + 2));
    LikePairs pairs;
    for (KInt32 g = 0; g < gallery.count; g++) {
      Collect(probe, gallery, g, rules, fittingCount, pairs);
      if (pairs.HasRoom() && g + 1 < gallery.count) continue;
      Score(rules, pairs);
      KInt32 kept[LikePairs::capacity], keptCount = 0;
      for (KInt32 i = 0; i < pairs.count; i++) {
        kept[keptCount] = i;
        keptCount += pairs.score[i] != 0;
      }
      for (KInt32 k = 0; k < keptCount; k++) {
        const KInt32 i = kept[k];
        arProbe[pairs.probe[i]].Offer(pairs.probeCandidate[i]);
        arGallery[pairs.gallery[i]].Offer(pairs.galleryCandidate[i]);
      }
      pairs.count = 0;
    }
  }
};

#define K_FIND_CANDIDATES(Name, width, target)                                                      \
  target void Name(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,              \
                   const KfmSearchRules& rules, KfmCandidates* arProbe, KfmCandidates* arGallery) { \
    Search<width>::Find(probe, gallery, rules, arProbe, arGallery);                                 \
  }
#if defined(__x86_64__)
K_FIND_CANDIDATES(FindWidest, 64, [[gnu::target("avx512f,avx512bw,avx512dq,avx512vl,bmi,popcnt")]])
K_FIND_CANDIDATES(FindWide, 32, [[gnu::target("avx2,bmi,popcnt")]])
#endif
K_FIND_CANDIDATES(Find, 16, )

}  // namespace

bool KfmCanUseVectors(const KfmSearchRules& rules) {
  const auto isBetween = [](KInt32 value, KInt32 low, KInt32 high) { return value >= low && value <= high; };
  constexpr KInt32 mostTolerance = 60;  // so that sums fit in a byte, and what isn't there never agrees
  return !rules.predictsScale && isBetween(rules.distanceTolerance, 0, mostTolerance) &&
         isBetween(rules.angleTolerance, 0, mostTolerance) && isBetween(rules.minimum, 0, 0x7FFF) &&
         isBetween(rules.curvatureTolerance, 1, 64) && isBetween(rules.gTolerance, 1, 64);
}

std::span<const KfmFindCandidatesProc> KfmFindCandidatesVariants() {
#if defined(__x86_64__)
  static constexpr KfmFindCandidatesProc variants[] = {FindWidest, FindWide, Find};
  const bool hasWidest = __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512dq") &&
                         __builtin_cpu_supports("avx512vl");
  return std::span(variants).subspan(hasWidest ? 0 : __builtin_cpu_supports("avx2") ? 1 : 2);
#else
  static constexpr KfmFindCandidatesProc variants[] = {Find};
  return variants;
#endif
}
