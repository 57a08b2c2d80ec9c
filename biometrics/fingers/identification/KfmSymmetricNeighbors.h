// The neighbours of minutiae in few bytes: most links are mutual, and such a link is stored once for both.

#pragma once

#include "biometrics/fingers/identification/KfmTurboData.h"

enum class KfmNeighborLevel : KUInt8 {  // what is stored
  All = 1,                              // neighbours and ridge counts
  RidgeCounts = 2,                      // the neighbours are found again from the places
  Nothing = 3,
  Neighbors = 4,
};

struct KfmNeighborRecord {             // of a minutia, as seen by it
  KUInt8 distances[kfmNeighborCount];  // 0: no such neighbour
  KUInt8 directions[kfmNeighborCount], opposites[kfmNeighborCount];
  KUInt8 ridgeCounts[kfmSectorCount];

  bool Has(KInt32 slot) const { return distances[slot] != 0; }
  bool IsSame(KInt32 slot, const KfmNeighborRecord& other) const {
    return distances[slot] == other.distances[slot] && directions[slot] == other.directions[slot] &&
           opposites[slot] == other.opposites[slot];
  }
  void Set(KInt32 slot, KUInt8 distance, KUInt8 direction, KUInt8 opposite) {
    distances[slot] = distance;
    directions[slot] = direction;
    opposites[slot] = opposite;
  }
};

struct KfmGallerySubRecord {  // minutiae in their own order, for a comparison
  KInt32 count = 0;
  KUInt8 quality = 255;
  KfmPoint points[kfmMaxMinutiaCount];
  KUInt8 curvatures[kfmMaxMinutiaCount], gs[kfmMaxMinutiaCount];
  KfmNeighborRecord neighbors[kfmMaxMinutiaCount];

  void Load(std::span<const KfmTurboMinutia> minutiae, KUInt8 subRecordQuality);
  void RebuildNeighbors();  // from the places; ridge counts stay where the neighbour does
};

// Marks the minutiae with what is stored of each. Nothing makes no bytes.
KResult SymmNeighsCompression(std::span<KfmTurboMinutia> minutiae, KfmNeighborLevel level,
                              KListOf<KUInt8>* pStream);

// The bytes are trusted: they come from SymmNeighsCompression.
void KfmExpandSubRecord(std::span<const KfmCompactMinutia> minutiae, const KUInt8* pStream,
                        KfmNeighborLevel level, KUInt8 quality, KfmGallerySubRecord* pSubRecord);
