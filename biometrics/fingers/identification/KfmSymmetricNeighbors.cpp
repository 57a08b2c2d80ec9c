#include "biometrics/fingers/identification/KfmSymmetricNeighbors.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/base/KVectorised.h"

namespace {

using Level = KfmNeighborLevel;

constexpr bool StoresNeighbors(Level level) { return level == Level::All || level == Level::Neighbors; }
constexpr bool StoresRidgeCounts(Level level) { return level == Level::All || level == Level::RidgeCounts; }

KfmPoint PointOf(const KfmCompactMinutia& m) {
  return {KUInt16(m.x), KUInt16(m.y), KUInt8(m.type), KUInt8(m.angle)};
}

// The first word of a minutia has all that its relations depend on.
KUInt32 PlaceOf(const KfmCompactMinutia& m) {
  KUInt32 place;
  std::memcpy(&place, &m, sizeof place);
  return place;
}

struct WideRelation {  // as in KfmRelation, of whole numbers
  KInt32 distance, direction, opposite;
};

[[gnu::always_inline]] inline WideRelation RelatePlaces(KUInt32 own, KUInt32 other) {
  const KInt32 dx = KInt32(other & 2047) - KInt32(own & 2047),
               dy = KInt32(other >> 11 & 2047) - KInt32(own >> 11 & 2047);
  const KFWideVector vector = KFCalculateVector(dx, dy);
  const KInt32 absolute = KFDirectionOfWide(dx, dy, vector.direction);
  return {vector.distance, (absolute - KInt32(own >> 24)) & 255,
          (absolute - KInt32(other >> 24) - 128) & 255};
}

// ---- Writing ----

struct WrittenLinks {  // of one pass
  KListOf<KUInt8> neighbors, ridgeCounts, areMutual;

  KResult Add(KUInt8 neighbor, KUInt8 ridgeCount, bool isMutual) {
    K_TRY(neighbors.Add(neighbor));
    K_TRY(ridgeCounts.Add(ridgeCount));
    return areMutual.Add(isMutual);
  }
};

class LinkFinder {
 public:
  explicit LinkFinder(std::span<KfmTurboMinutia> m) : minutiae(m) {}

  KResult FindPrimary(WrittenLinks* pLinks) {
    for (KSizeType i = 0; i < minutiae.size(); i++) {
      KfmTurboMinutia& m = minutiae[i];
      m.symmetricLinks = 0;
      const KInt32 before = pLinks->neighbors.count;
      for (KInt32 k = 0; k < kfmSectorCount; k++) {
        const KUInt8 neighbor = m.primary[k];
        if (neighbor == kfmNoNeighbor || Covers(i, k)) continue;
        const KInt32 back = SectorBack(m, neighbor);
        const KfmTurboMinutia& n = minutiae[neighbor];
        bool isMutual;
        if (n.primary[back] == i) {
          isMutual = n.ridgeCounts[back] == m.ridgeCounts[k];
          if (isMutual) m.symmetricLinks = KUInt8(m.symmetricLinks | 1 << k);
          if (isMutual) Cover(neighbor, back);
        } else {
          isMutual = CoverSecondary(i, neighbor, back);
        }
        K_TRY(pLinks->Add(neighbor, m.ridgeCounts[k], isMutual));
      }
      m.linkCounts = KUInt8((pLinks->neighbors.count - before) << 4);
    }
    return 0;
  }

  KResult FindSecondary(WrittenLinks* pLinks) {
    for (KSizeType i = 0; i < minutiae.size(); i++) {
      KfmTurboMinutia& m = minutiae[i];
      const KInt32 before = pLinks->neighbors.count;
      for (KInt32 k = 0; k < kfmSectorCount; k++) {
        const KUInt8 neighbor = m.secondary[k];
        if (neighbor == kfmNoNeighbor || Covers(i, kfmSectorCount + k)) continue;
        K_TRY(pLinks->Add(neighbor, 0, CoverSecondary(i, neighbor, SectorBack(m, neighbor))));
      }
      m.linkCounts = KUInt8(m.linkCounts | (pLinks->neighbors.count - before));
    }
    return 0;
  }

 private:
  KInt32 SectorBack(const KfmTurboMinutia& m, KUInt8 neighbor) const {  // in which the neighbour sees it
    return KfmRelate(PointOf(m), PointOf(minutiae[neighbor])).opposite >> 5;
  }
  bool Covers(KSizeType i, KInt32 slot) const { return covered[i] >> slot & 1; }
  void Cover(KSizeType i, KInt32 slot) { covered[i] = KUInt16(covered[i] | 1 << slot); }
  bool CoverSecondary(KSizeType i, KUInt8 neighbor, KInt32 sector) {
    if (minutiae[neighbor].secondary[sector] != i) return false;
    Cover(neighbor, kfmSectorCount + sector);
    return true;
  }

  std::span<KfmTurboMinutia> minutiae;
  KUInt16 covered[kfmMaxMinutiaCount] = {};  // slots that a link from the other side has filled
};

KResult PutCount(KListOf<KUInt8>& stream, KInt32 count) {
  K_TRY(stream.Add(KUInt8(count >> 8)));
  return stream.Add(KUInt8(count));
}

KResult PutRidgeCounts(KListOf<KUInt8>& stream, const KListOf<KUInt8>& counts) {
  for (KInt32 i = 0; i < counts.count; i += 2)
    K_TRY(stream.Add(KUInt8(counts[i] << 4 | (i + 1 < counts.count ? counts[i + 1] : 0))));
  return 0;
}

KResult PutBits(KListOf<KUInt8>& stream, const KListOf<KUInt8>& bits) {
  for (KInt32 i = 0; i < bits.count; i += 8) {
    KUInt32 byte = 0;
    for (KInt32 k = i; k < std::min(bits.count, i + 8); k++) byte |= KUInt32(bits[k]) << (7 - k % 8);
    K_TRY(stream.Add(KUInt8(byte)));
  }
  return 0;
}

// ---- Reading ----

class StreamReader {
 public:
  explicit StreamReader(const KUInt8* p) : at(p) {}

  KInt32 Count() {
    at += 2;
    return at[-2] << 8 | at[-1];
  }
  const KUInt8* Take(KInt32 size) { return std::exchange(at, at + size); }

 private:
  const KUInt8* at;
};

KUInt8 RidgeCountAt(const KUInt8* counts, KInt32 i) {
  return KUInt8(i % 2 ? counts[i / 2] & 15 : counts[i / 2] >> 4);
}

// The links of one pass, a column for each field. None has to wait for another, and nobody has to foresee
// which are mutual: those that aren't have a spare minutia as their other side.
struct Links {
  static constexpr KInt32 capacity = kfmMaxMinutiaCount * kfmSectorCount,
                          spare = kfmMaxMinutiaCount * kfmNeighborCount;

  KInt32 count;
  const KUInt8 *neighbors, *areMutual;
  KUInt32 owners[capacity + kfmSectorCount], symmetricLinks[capacity + kfmSectorCount];
  KUInt32 places[capacity + kfmSectorCount], neighborPlaces[capacity];  // the first words of the minutiae
  KUInt64 mutual[capacity / 8 + 1];                                     // a byte for each
  // What becomes of them: neighbours, and where they go.
  KUInt32 forOwner[capacity], forNeighbor[capacity];
  KInt32 ownerSlots[capacity], neighborSlots[capacity];

  void Collect(std::span<const KfmCompactMinutia> minutiae, KInt32 countShift);
  K_VECTORISED static void Relate(Links& links, KInt32 firstSlot);
  void AddRidgeCounts(const KUInt8* counts) {  // between primary neighbours
    for (KInt32 i = 0; i < count; i++) {
      const KUInt32 ridges = KUInt32(RidgeCountAt(counts, i)) << 24;
      forOwner[i] |= ridges;
      if (neighborSlots[i] % kfmNeighborCount < kfmSectorCount) forNeighbor[i] |= ridges;
    }
  }
  template <class Word>
  void Store(Word* pNeighbors) const {
    for (KInt32 i = 0; i < count; i++) {
      pNeighbors[ownerSlots[i]] = forOwner[i];
      pNeighbors[neighborSlots[i]] = forNeighbor[i];
    }
  }
};

void Links::Collect(std::span<const KfmCompactMinutia> minutiae, KInt32 countShift) {
  using Word [[gnu::may_alias]] = KUInt32;
  using Words [[gnu::vector_size(4 * kfmSectorCount), gnu::aligned(4), gnu::may_alias]] = KUInt32;
  const Word* words = reinterpret_cast<const Word*>(minutiae.data());
  KInt32 next = 0;
  for (KSizeType i = 0; i < minutiae.size(); i++) {  // as often as it may be needed
    const auto repeat = [next](KUInt32* column, KUInt32 value) {
      reinterpret_cast<Words&>(column[next]) = Words{} + value;
    };
    repeat(owners, KUInt32(i));
    repeat(symmetricLinks, minutiae[i].symmetricLinks);
    repeat(places, words[2 * i]);
    next += minutiae[i].linkCounts >> countShift & 15;
  }
  for (KInt32 i = 0; i < count; i++) neighborPlaces[i] = words[2 * neighbors[i]];
  for (KInt32 i = 0; 8 * i < count; i++)
    mutual[i] = KUInt64(areMutual[i]) * 0x0101010101010101 & 0x0102040810204080;
}

void Links::Relate(Links& links, KInt32 firstSlot) {
  const KUInt8* areMutual = reinterpret_cast<const KUInt8*>(links.mutual);
  for (KInt32 i = 0; i < links.count; i++) {
    const auto [distance, direction, opposite] = RelatePlaces(links.places[i], links.neighborPlaces[i]);
    const bool areNeighbors = (distance > 0) & (distance < kfmNeighborDistanceLimit);
    const KInt32 sector = direction >> 5,
                 isPrimaryToo = firstSlot == 0 ? links.symmetricLinks[i] >> sector & 1 : 0;
    links.forOwner[i] = KUInt32(distance | direction << 8 | opposite << 16);
    links.forNeighbor[i] = KUInt32(distance | opposite << 8 | direction << 16);
    const KInt32 ownerSlot = links.owners[i] * kfmNeighborCount + firstSlot + sector;
    links.ownerSlots[i] = areNeighbors ? ownerSlot : spare;  // records may name others
    const KInt32 neighborSlot = links.neighbors[i] * kfmNeighborCount +
                                (kfmSectorCount - kfmSectorCount * isPrimaryToo) + (opposite >> 5);
    const KInt32 mutualSlot = areMutual[i] ? neighborSlot : spare;
    links.neighborSlots[i] = areNeighbors ? mutualSlot : spare;
  }
}

void ReadLinks(std::span<const KfmCompactMinutia> minutiae, const KUInt8* pStream, Level level,
               KfmGallerySubRecord& subRecord) {
  StreamReader in(pStream);
  Links primary, secondary;
  primary.count = in.Count();
  secondary.count = in.Count();
  primary.neighbors = in.Take(primary.count);
  const KUInt8* ridgeCounts = level == Level::All ? in.Take((primary.count + 1) / 2) : nullptr;
  secondary.neighbors = in.Take(secondary.count);
  primary.areMutual = in.Take((primary.count + 7) / 8);
  secondary.areMutual = in.Take((secondary.count + 7) / 8);

  using Word [[gnu::may_alias]] = KUInt32;
  Word* neighbors = reinterpret_cast<Word*>(subRecord.neighbors);
  std::fill_n(neighbors, minutiae.size() * kfmNeighborCount, 0);
  primary.Collect(minutiae, 4);
  Links::Relate(primary, 0);
  if (ridgeCounts) primary.AddRidgeCounts(ridgeCounts);
  primary.Store(neighbors);
  secondary.Collect(minutiae, 0);
  Links::Relate(secondary, kfmSectorCount);
  secondary.Store(neighbors);
}

// The neighbours are known already. What came with a link from the other side is not stored again.
void ReadRidgeCounts(std::span<KfmTurboMinutia> minutiae, const KUInt8* pStream) {
  const KUInt8* counts = pStream + 2;
  KUInt8 covered[kfmMaxMinutiaCount] = {};
  KInt32 next = 0;
  for (KSizeType i = 0; i < minutiae.size(); i++)
    for (KInt32 k = 0; k < kfmSectorCount; k++) {
      KfmTurboMinutia& m = minutiae[i];
      const KUInt8 n = m.primary[k];
      if (n == kfmNoNeighbor || covered[i] >> k & 1) continue;
      m.ridgeCounts[k] = RidgeCountAt(counts, next++);
      if (!(m.symmetricLinks >> k & 1)) continue;
      const KInt32 back = KfmRelate(PointOf(m), PointOf(minutiae[n])).opposite >> 5;
      minutiae[n].ridgeCounts[back] = m.ridgeCounts[k];
      covered[n] = KUInt8(covered[n] | 1 << back);
    }
}

// Whoever isn't there is the minutia itself, which is no neighbour.
K_VECTORISED void RelateNeighbors(KUInt32 own, const KUInt32 (&others)[kfmNeighborCount],
                                  const KUInt32 (&ridgeCounts)[kfmNeighborCount],
                                  KUInt32 (&neighbors)[kfmNeighborCount]) {
  for (KInt32 k = 0; k < kfmNeighborCount; k++) {
    const auto [distance, direction, opposite] = RelatePlaces(own, others[k]);
    const bool areNeighbors = (distance > 0) & (distance < kfmNeighborDistanceLimit);
    const KUInt32 neighbor = KUInt32(distance | direction << 8 | opposite << 16) | ridgeCounts[k] << 24;
    const KUInt32 inSlot = direction >> 5 == k % kfmSectorCount ? neighbor : 0;
    neighbors[k] = areNeighbors ? inSlot : 0;
  }
}

void LoadPoint(const KfmCompactMinutia& m, KInt32 i, KfmGallerySubRecord& subRecord) {
  subRecord.points[i] = PointOf(m);
  subRecord.curvatures[i] = m.curvature;
  subRecord.gs[i] = m.g;
}

}  // namespace

KResult SymmNeighsCompression(std::span<KfmTurboMinutia> minutiae, KfmNeighborLevel level,
                              KListOf<KUInt8>* pStream) {
  K_NOT_NULL(pStream);
  K_TRY(pStream->Clear());
  if (level == Level::Nothing) return 0;
  LinkFinder finder(minutiae);
  WrittenLinks primary, secondary;
  K_TRY(finder.FindPrimary(&primary));
  K_TRY(PutCount(*pStream, primary.neighbors.count));
  if (!StoresNeighbors(level)) return PutRidgeCounts(*pStream, primary.ridgeCounts);
  K_TRY(finder.FindSecondary(&secondary));
  K_TRY(PutCount(*pStream, secondary.neighbors.count));
  K_TRY(pStream->AddRange(primary.neighbors.Span()));
  if (StoresRidgeCounts(level)) K_TRY(PutRidgeCounts(*pStream, primary.ridgeCounts));
  K_TRY(pStream->AddRange(secondary.neighbors.Span()));
  K_TRY(PutBits(*pStream, primary.areMutual));
  return PutBits(*pStream, secondary.areMutual);
}

void KfmGallerySubRecord::Load(std::span<const KfmTurboMinutia> minutiae, KUInt8 subRecordQuality,
                               bool hasRidgeCounts) {
  count = KInt32(minutiae.size());
  quality = subRecordQuality;
  for (KInt32 i = 0; i < count; i++) LoadPoint(minutiae[KSizeType(i)], i, *this);
  for (KInt32 i = 0; i < count; i++) {
    const KfmTurboMinutia& m = minutiae[KSizeType(i)];
    KUInt32 others[kfmNeighborCount], ridgeCounts[kfmNeighborCount] = {}, found[kfmNeighborCount];
    for (KInt32 k = 0; k < kfmNeighborCount; k++) {
      const KUInt8 other = m.Neighbor(k);
      others[k] = PlaceOf(other == kfmNoNeighbor ? m : minutiae[other]);
    }
    if (hasRidgeCounts) std::ranges::copy(m.ridgeCounts, ridgeCounts);
    RelateNeighbors(PlaceOf(m), others, ridgeCounts, found);
    std::memcpy(neighbors[i], found, sizeof found);
  }
}

void KfmGallerySubRecord::RebuildNeighbors() {
  KfmTurboMinutia whole[kfmMaxMinutiaCount];
  for (KInt32 i = 0; i < count; i++) {
    const KfmPoint& p = points[i];
    whole[i] = {{p.x, p.y, p.type, p.angle, gs[i], curvatures[i], 0, 0}, {}, {}, {}};
  }
  const std::span<KfmTurboMinutia> minutiae(whole, KSizeType(count));
  KfmComputeSectorNeighbors(minutiae);
  const std::vector<KfmNeighbor> before(neighbors[0], neighbors[count]);
  Load(minutiae, quality);
  for (KInt32 i = 0; i < count; i++)
    for (KInt32 k = 0; k < kfmSectorCount; k++) {
      KfmNeighbor old = before[KSizeType(i * kfmNeighborCount + k)];
      if (old.distance != 0 && neighbors[i][k].IsAt(old)) neighbors[i][k].ridgeCount = old.ridgeCount;
    }
}

void KfmExpandSubRecord(std::span<const KfmCompactMinutia> minutiae, const KUInt8* pStream,
                        KfmNeighborLevel level, KUInt8 quality, KfmGallerySubRecord* pSubRecord) {
  if (StoresNeighbors(level)) {
    pSubRecord->count = KInt32(minutiae.size());
    pSubRecord->quality = quality;
    for (KInt32 i = 0; i < pSubRecord->count; i++) LoadPoint(minutiae[KSizeType(i)], i, *pSubRecord);
    return ReadLinks(minutiae, pStream, level, *pSubRecord);
  }
  KfmTurboMinutia whole[kfmMaxMinutiaCount];
  for (KSizeType i = 0; i < minutiae.size(); i++) whole[i] = {minutiae[i], {}, {}, {}};
  const std::span<KfmTurboMinutia> expanded(whole, minutiae.size());
  KfmComputeSectorNeighbors(expanded);
  if (StoresRidgeCounts(level)) ReadRidgeCounts(expanded, pStream);
  pSubRecord->Load(expanded, quality);
}
