#include "biometrics/fingers/identification/KfmGallerySearch.h"

#include <algorithm>

#include "core/base/KShortage.h"

namespace {

constexpr KInt32 partLength = 256;  // some milliseconds: nobody who changes the store waits for longer

// The next records' data come from memory while this one is compared.
void Prefetch(const KfmGalleryRecord& record) {
  constexpr KInt32 lineSize = 64, neededSize = 512;
  const KUInt8* pStream =
      record.data.get() + record.header.MinutiaCount() * KInt32(sizeof(KfmCompactMinutia));
  for (KInt32 offset = 0; offset < neededSize; offset += lineSize) {
    __builtin_prefetch(record.data.get() + offset);
    __builtin_prefetch(pStream + offset);
  }
}

KFMatchingParams WithSpeed(KFMatchingParams params) {
  KFMatchingParamsApplySpeed(&params);
  return params;
}

}  // namespace

KfmGallerySearch::KfmGallerySearch(const KfmGalleryStore& s, const KFMatchingParams& p, const KfmTurboData& d,
                                   KInt32 t, KInt32 count)
    : store(s),
      params(WithSpeed(p)),
      probe(d),
      threshold(std::max(1, t)),
      maxResultCount(std::max(0, count)) {}

// From the last record to the first, and only while the store is in use: a record that fills a gap comes from
// further back, so that it is met again rather than missed.
KResult KfmGallerySearch::TakePart(Part* pPart) {
  const std::lock_guard guard(lock);
  *pPart = {};
  K_TRY(failure);
  for (; position < KfmTurboHeader::positionCount; position++, rest = K_INT_MAX) {
    rest = std::min(rest, store.groups[position].count);
    if (rest == 0) continue;
    const KInt32 end = rest;
    rest = std::max(0, end - partLength);
    *pPart = {position, rest, end};
    break;
  }
  return 0;
}

KResult KfmGallerySearch::SearchPart(const Part& part, KfmMatchingData& data,
                                     std::vector<KfmSearchResult>& found) const {
  const KfmGalleryGroup& group = store.groups[part.position];
  for (KInt32 i = part.end - 1; i >= part.begin; i--) {
    const KfmStoredRecord& stored = group[i];
    if (i > part.begin) Prefetch(group[i - 1].record);
    if (!(stored.record.header.positionMask & probe.record.positionMask)) continue;
    KInt32 score;
    K_TRY(KfmMatchTurboRecord(data, params, probe, stored.record, 1, nullptr, &score));
    if (score >= threshold) found.push_back({stored.id, score});
  }
  return 0;
}

void KfmGallerySearch::KeepBest() {
  const auto isBetter = [](const KfmSearchResult& a, const KfmSearchResult& b) {
    return a.score != b.score ? a.score > b.score : a.recordId < b.recordId;
  };
  std::ranges::sort(results, [&](const KfmSearchResult& a, const KfmSearchResult& b) {
    return a.recordId != b.recordId ? a.recordId < b.recordId : isBetter(a, b);
  });
  const auto repeated = std::ranges::unique(results, {}, &KfmSearchResult::recordId);  // were moved meanwhile
  results.erase(repeated.begin(), repeated.end());
  std::ranges::sort(results, isBetter);
  if (results.size() > KSizeType(maxResultCount)) results.resize(KSizeType(maxResultCount));
}

KResult KfmGallerySearch::SearchParts(KfmMatchingData& data) {
  std::vector<KfmSearchResult> found;
  for (;;) {
    const KfmSharedUse use(store);
    Part part;
    K_TRY(TakePart(&part));
    if (part.end == 0) return 0;
    found.clear();
    K_TRY(SearchPart(part, data, found));
    const std::lock_guard guard(lock);
    results.insert(results.end(), found.begin(), found.end());
    if (results.size() > 2 * KSizeType(maxResultCount) + partLength) KeepBest();
  }
}

KResult KfmGallerySearch::Run(KfmMatchingData& data) {
  const KResult result = KCatchShortage([&] { return SearchParts(data); });
  const std::lock_guard guard(lock);
  KKeepFirst(failure, result);  // nobody else searches the part that was taken
  return result;
}

KResult KfmGallerySearch::GetResults(KListOf<KfmSearchResult>* pResults) {
  K_NOT_NULL(pResults);
  K_TRY(failure);
  KeepBest();
  K_TRY(pResults->Clear());
  return pResults->AddRange(results);
}

KResult KfmGalleryStoreIdentify(const KfmGalleryStore& store, const KFMatchingParams& params,
                                const KfmTurboData& probe, KInt32 threshold, KInt32 maxResultCount,
                                KListOf<KfmSearchResult>* pResults) {
  const auto data = std::make_unique<KfmMatchingData>();
  KfmGallerySearch search(store, params, probe, threshold, maxResultCount);
  K_TRY(search.Run(*data));
  return search.GetResults(pResults);
}
