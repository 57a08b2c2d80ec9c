// A record as a gallery keeps it: in few bytes, which a comparison expands one sub-record at a time.

#pragma once

#include "biometrics/fingers/identification/KfmSymmetricNeighbors.h"

struct KfmGalleryRecord {
  KfmTurboHeader header;
  bool isCompressed = false;  // no: whole minutiae follow each other
  struct Part {
    KfmNeighborLevel level;
    KUInt16 streamSize;
  } parts[KFRecord::subRecordCount] = {};
  // The minutiae of all sub-records, then the streams of their neighbours.
  struct Free {
    void operator()(KUInt8* p) const { KMemoryFree(p); }
  };
  std::unique_ptr<KUInt8[], Free> data;
  KInt32 dataSize = 0;

  void Expand(KInt32 subRecord, KfmGallerySubRecord* pSubRecord) const;
  KResult Copy(KfmGalleryRecord* pCopy) const;
};

// Whether a gallery keeps the ridge counts of a sub-record: if not those of the main one, then none.
bool KfmKeepsRidgeCounts(const KFMatchingParams& params, const KfmTurboHeader& header, KInt32 subRecord);

// Compresses as `useNeighborSymmetryCompression` says: 0 not at all; 1 to 4 the main sub-record with all, the
// others by that level; 5 to 7 all by the levels 2 to 4.
KResult KfmGalleryRecordCreate(const KFMatchingParams& params, const KfmTurboRecord& record,
                               KfmGalleryRecord* pGalleryRecord);
