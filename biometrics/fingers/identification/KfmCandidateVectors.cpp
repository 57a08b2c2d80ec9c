// The search for candidates with a probe minutia in each byte of a vector. Few minutiae have any like
// neighbours: only those are looked at more closely.

#include <algorithm>
#include <cstring>

#include "biometrics/fingers/identification/KfmCandidates.h"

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
  Column score;

  void FillLastVector() {  // behind the last pair
    for (Column* pColumn : {&likeness, &withRidges, &agreeingCount, &presentCount, &probeCurvature,
                            &galleryCurvature, &probeG, &galleryG})
      std::fill_n(*pColumn + count, longestVector, 1);
  }
  bool HasRoom() const { return count <= capacity - KfmTurboSubRecord::capacity; }
};

template <KInt32 width>  // bit i tells whether byte i is 255; the others are 0
[[gnu::always_inline]] inline KUInt64 Mask(const typename Lanes<width>::Bytes& flags) {
  KUInt64 words[width / 8], mask = 0;
  std::memcpy(words, &flags, width);
  for (KInt32 i = 0; i < width / 8; i++)
    mask |= ((words[i] & 0x8080808080808080) * 0x0002040810204081 >> 56) << 8 * i;
  return mask;
}

[[gnu::always_inline]] inline KUInt32 PresentIn(const KfmNeighborRecord& neighbors) {
  Lanes<kfmNeighborCount>::Bytes distances;
  std::memcpy(&distances, neighbors.distances, sizeof distances);
  return KUInt32(Mask<kfmNeighborCount>(Lanes<kfmNeighborCount>::Bytes(distances != 0)));
}

template <KInt32 width>
struct Search {
  using Bytes = typename Lanes<width>::Bytes;
  using Halves = typename Lanes<width>::Halves;
  static constexpr KInt32 scoreWidth = std::min(width, 32);  // wider vectors of numbers are no faster
  using Words = typename Lanes<scoreWidth>::Words;
  using Singles = typename Lanes<scoreWidth>::Singles;

  struct Sum {  // of bytes, in halves: those at even places, and those at odd ones
    Halves even{}, odd{};

    [[gnu::always_inline]] void Add(Bytes values) {
      even += Halves(values) & 255;
      odd += Halves(values) >> 8;
    }
    [[gnu::always_inline]] void Store(KUInt16* pTo) const {
      std::memcpy(pTo, &even, width);
      std::memcpy(pTo + width / 2, &odd, width);
    }
    static KInt32 PlaceOf(KInt32 i) { return i % 2 * (width / 2) + i / 2; }
  };

  struct Chunk {  // what `width` minutiae have in common with one of the gallery
    KUInt8 type;  // of that one
    Sum likeness;
    Sum otherRidges;  // the part of it, of primary neighbours, where ridge counts differ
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
                                                     const KfmNeighborRecord& neighbors, KInt32 slot,
                                                     const KfmSearchRules& rules, Chunk& chunk) {
    const Bytes full = Bytes{} + KUInt8(rules.distanceTolerance + rules.angleTolerance + 2);
    const Bytes distanceTolerance = Bytes{} + KUInt8(rules.distanceTolerance),
                angleTolerance = Bytes{} + KUInt8(rules.angleTolerance);
    const Bytes distanceGap = Gap(neighbors.distances[slot], Load(probe.distances[slot] + base)),
                gap1 = Gap(neighbors.opposites[slot], Load(probe.opposites[slot] + base)),
                gap2 = Gap(neighbors.directions[slot], Load(probe.directions[slot] + base));
    const Bytes agrees = Bytes(Largest(distanceGap, distanceTolerance) == distanceTolerance) &
                         Bytes(Largest(Largest(gap1, gap2), angleTolerance) == angleTolerance);
    const Bytes value = (full - (gap1 + gap2 + 1) / 2 - distanceGap) & agrees;
    chunk.agreeing -= agrees;
    chunk.likeness.Add(value);
    if (slot >= kfmSectorCount || neighbors.ridgeCounts[slot] == 0) return;
    const Bytes ridgeTolerance = Bytes(Load(probe.types + base) != chunk.type) & 1;
    const Bytes ridges = Load(probe.ridgeCounts[slot] + base),
                ridgeGap = Gap(neighbors.ridgeCounts[slot], ridges);
    chunk.otherRidges.Add(value & Bytes(ridges != 0) &
                          Bytes(Largest(ridgeGap, ridgeTolerance) != ridgeTolerance));
  }

  [[gnu::always_inline]] static void Collect(const KfmTurboSubRecord& probe, KfmAngleWindow::Range range,
                                             const KfmGallerySubRecord& gallery, KInt32 g,
                                             const KfmSearchRules& rules, LikePairs& pairs) {
    const KfmNeighborRecord& neighbors = gallery.neighbors[g];
    const KUInt32 present = PresentIn(neighbors);
    const KInt32 density = gallery.gs[g] == 255 ? 255 : std::min(254, gallery.gs[g] * rules.gScale / 100);
    for (KInt32 base = range.begin & -width; base < range.end; base += width) {
      Chunk chunk{gallery.points[g].type};
      for (KUInt32 rest = present & 255; rest != 0; rest &= rest - 1)
        CompareNeighbor(probe, base, neighbors, __builtin_ctz(rest), rules, chunk);
      const Sum primary = chunk.likeness;
      for (KUInt32 rest = present & ~255; rest != 0; rest &= rest - 1)
        CompareNeighbor(probe, base, neighbors, __builtin_ctz(rest), rules, chunk);
      const KUInt16 minimum = KUInt16(rules.minimum);
      const Bytes areLike = Bytes(Halves(chunk.likeness.even > minimum) & 0x00FF) |
                            Bytes(Halves(chunk.likeness.odd > minimum) & 0xFF00);
      KUInt8 agreeing[width];
      KUInt16 likeness[width], withRidges[width];
      std::memcpy(agreeing, &chunk.agreeing, width);
      chunk.likeness.Store(likeness);
      Sum{primary.even - chunk.otherRidges.even, primary.odd - chunk.otherRidges.odd}.Store(withRidges);
      const KInt32 first = std::max(0, range.begin - base), end = std::min(width, range.end - base);
      KUInt64 mask = Mask<width>(areLike) & (((KUInt64(2) << (end - 1)) - 1) & ~((KUInt64(1) << first) - 1));
      const KInt32 likeCount = __builtin_popcountll(mask);
      for (KInt32 n = 0; n < likeCount; n++, mask &= mask - 1) {
        const KInt32 i = __builtin_ctzll(mask), p = base + i, to = pairs.count + n;
        pairs.probe[to] = p;
        pairs.gallery[to] = g;
        pairs.likeness[to] = likeness[Sum::PlaceOf(i)];
        pairs.withRidges[to] = withRidges[Sum::PlaceOf(i)];
        pairs.agreeingCount[to] = agreeing[i];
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

  [[gnu::always_inline]] static void Score(const KfmSearchRules& rules, LikePairs& pairs) {
    const KInt32 fullWeight = rules.curvatureTolerance * rules.gTolerance;
    pairs.FillLastVector();
    for (KInt32 i = 0; i < pairs.count; i += scoreWidth / KInt32(sizeof(KInt32))) {
      const Words sum = Load(pairs.likeness, i);
      const Words likeness =
          Quotient(Load(pairs.agreeingCount, i) * sum, Load(pairs.presentCount, i)) + (sum >> 1);
      Words& score = reinterpret_cast<Words&>(pairs.score[i]);
      score = likeness;
      if (!rules.usesCurvatures) continue;
      const Words curvature = Closeness(Load(pairs.probeCurvature, i), Load(pairs.galleryCurvature, i),
                                        rules.curvatureTolerance),
                  density = Closeness(Load(pairs.probeG, i), Load(pairs.galleryG, i), rules.gTolerance);
      const Words weight = curvature * density;
      const Words isKept =
          (curvature > 0) & (density > 0) & (2 * likeness * weight > rules.minimum * fullWeight);
      const Words whole = rules.usesRidgeCounts ? (likeness + 2 * Load(pairs.withRidges, i)) >> 1 : likeness;
      score = Quotient(whole * weight, Words{} + fullWeight) & isKept;
    }
  }

  [[gnu::always_inline]] static void Find(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                                          const KfmSearchRules& rules, KfmCandidates* arProbe,
                                          KfmCandidates* arGallery) {
    LikePairs pairs;
    for (KInt32 g = 0; g < gallery.count; g++) {
      for (const KfmAngleWindow::Range& range : KfmAngleWindow(probe, gallery.points[g].angle, rules).ranges)
        Collect(probe, range, gallery, g, rules, pairs);
      if (pairs.HasRoom() && g + 1 < gallery.count) continue;
      Score(rules, pairs);
      for (KInt32 i = 0; i < pairs.count; i++) {
        const KInt32 score = pairs.score[i];
        if (score == 0) continue;
        arProbe[pairs.probe[i]].Offer(KfmCandidate(score, pairs.gallery[i]));
        arGallery[pairs.gallery[i]].Offer(KfmCandidate(score, pairs.probe[i]));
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
  constexpr KInt32 mostTolerance = 100;  // so that sums fit in a byte, and what isn't there never agrees
  return !rules.predictsScale && isBetween(rules.distanceTolerance, 0, mostTolerance) &&
         isBetween(rules.angleTolerance, 0, mostTolerance) && isBetween(rules.minimum, 0, 0xFFFF) &&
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
