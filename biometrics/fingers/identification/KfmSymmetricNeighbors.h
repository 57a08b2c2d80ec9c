// The neighbours of minutiae in few bytes: most links are mutual, and such a link is stored once for both.

#pragma once

#include "biometrics/fingers/identification/KfmTurboData.h"

enum class KfmNeighborLevel : KUInt8 {  // what is stored
  All = 1,                              // neighbours and ridge counts
  RidgeCounts = 2,                      // the neighbours are found again from the places
  Nothing = 3,
  Neighbors = 4,
};

struct KfmNeighbor {    // of a minutia, as seen by it
  KUInt8 distance = 0;  // 0: there is none, and all else is 0, too
  KUInt8 direction = 0, opposite = 0;
  KUInt8 ridgeCount = 0;  // to a primary one; 0: unknown

  bool IsAt(const KfmNeighbor& other) const {
    return distance == other.distance && direction == other.direction && opposite == other.opposite;
  }
};

struct KfmGallerySubRecord {  // minutiae in their own order, for a comparison
  KInt32 count = 0;
  KUInt8 quality = 255;
  KfmPoint points[kfmMaxMinutiaCount];
  KUInt8 curvatures[kfmMaxMinutiaCount], gs[kfmMaxMinutiaCount];
  alignas(64) KfmNeighbor
      neighbors[kfmMaxMinutiaCount + 1][kfmNeighborCount];  // the last row is for what nobody wants

  void Load(std::span<const KfmTurboMinutia> minutiae, KUInt8 subRecordQuality, bool hasRidgeCounts = true);
  void RebuildNeighbors();  // from the places; ridge counts stay where the neighbour does
};

// Marks the minutiae with what is stored of each. Nothing makes no bytes.
KResult SymmNeighsCompression(std::span<KfmTurboMinutia> minutiae, KfmNeighborLevel level,
                              KListOf<KUInt8>* pStream);

// The bytes are trusted: they come from SymmNeighsCompression.
void KfmExpandSubRecord(std::span<const KfmCompactMinutia> minutiae, const KUInt8* pStream,
                        KfmNeighborLevel level, KUInt8 quality, KfmGallerySubRecord* pSubRecord);
