// One finger sought among all records of a store.
//
//   KfmGalleryStore store;
//   // For each finger that is known:
//   K_TRY(KfmTurboRecordFromRecord(params, hRecord, {}, &turbo));
//   K_TRY(KfmGalleryRecordCreate(params, turbo, &galleryRecord));
//   K_TRY(KfmGalleryStoreAdd(&store, &galleryRecord, 1, id));
//   // For the one that is sought:
//   K_TRY(KfmTurboDataPrepare(params, hShown, {}, &probe));
//   K_TRY(KfmGalleryStoreIdentify(store, params, *probe, threshold, maxResultCount, &results));
//
// Several threads search together:
//
//   KfmGallerySearch search(store, params, *probe, threshold, maxResultCount);
//   // On each, with a KfmMatchingData of its own:
//   K_TRY(search.Run(data));
//   // When all have returned:
//   K_TRY(search.GetResults(&results));
//
// Records that are there all the time are always found, wherever they are moved meanwhile.

#pragma once

#include <mutex>

#include "biometrics/fingers/identification/KfmGalleryStore.h"
#include "biometrics/fingers/identification/KfmRecordMatching.h"

struct KfmSearchResult {
  KInt32 recordId, score;
};

class KfmGallerySearch {
 public:
  // The store and the probe are used until the search has ended.
  KfmGallerySearch(const KfmGalleryStore& store, const KFMatchingParams& params, const KfmTurboData& probe,
                   KInt32 threshold, KInt32 maxResultCount);

  KResult Run(KfmMatchingData& data);                      // until no records are left
  KResult GetResults(KListOf<KfmSearchResult>* pResults);  // the highest score first, then the smallest id

 private:
  struct Part {  // of the records of one position; empty: none are left
    KInt32 position, begin, end;
  };

  KResult TakePart(Part* pPart);
  KResult SearchPart(const Part& part, KfmMatchingData& data, std::vector<KfmSearchResult>& found) const;
  KResult SearchParts(KfmMatchingData& data);
  void KeepBest();

  const KfmGalleryStore& store;
  const KFMatchingParams params;  // with the speed applied
  const KfmTurboData& probe;
  const KInt32 threshold, maxResultCount;

  std::mutex lock;  // guards the following; taken while the store is in shared use, never the other way
  KInt32 position = 0, rest = K_INT_MAX;  // records of this position that nobody has taken yet
  std::vector<KfmSearchResult> results;
  KResult failure = 0;
};

// With this thread alone.
KResult KfmGalleryStoreIdentify(const KfmGalleryStore& store, const KFMatchingParams& params,
                                const KfmTurboData& probe, KInt32 threshold, KInt32 maxResultCount,
                                KListOf<KfmSearchResult>* pResults);
