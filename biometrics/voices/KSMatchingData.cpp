#include "biometrics/voices/KSMatchingData.h"

#include <algorithm>

#include "core/object/KError.h"

namespace {

KResult AddRecord(KSPhrase& phrase, const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KInt32 phraseId,
                  KInt32 id) {
  const KSizeType place = KSizeType(phrase.recordCount);
  if (place == phrase.records.size()) {
    KRef<KSRecord> record;
    K_TRY(KSRecordCreate(flags | KSR_RELOADABLE, record.Out()));
    phrase.records.push_back(record);
    phrase.ids.push_back(-1);
  }
  K_TRY(KSRecordReadFromMemory(phrase.records[place], pBuffer, bufferSize, flags, nullptr));
  phrase.phraseId = phraseId;
  phrase.ids[place] = id;
  phrase.recordCount++;
  return 0;
}

KResult AddPhrase(KSMatchingData::List& list, const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                  KInt32 phraseId, KInt32 id) {
  if (KSizeType(list.count) == list.phrases.size()) list.phrases.emplace_back();
  KSPhrase& phrase = list.phrases[KSizeType(list.count)];
  K_TRY(KSPhraseReset(&phrase));
  K_TRY(AddRecord(phrase, pBuffer, bufferSize, flags, phraseId, id));
  list.count++;
  return 0;
}

}  // namespace

KResult KSPhraseReset(KSPhrase* pPhrase) {
  K_NOT_NULL(pPhrase);
  pPhrase->phraseId = pPhrase->recordCount = 0;
  std::ranges::fill(pPhrase->ids, -1);
  return 0;
}

KResult KSMatchingDataAddRecord(KSMatchingData* pData, const void* pBuffer, KSizeType bufferSize,
                                KUInt32 flags, KInt32 id) {
  K_NOT_NULL(pData);
  K_NOT_NULL(pBuffer);
  KInt32 phraseId;
  K_TRY(KSRecordGetPhraseIdFromMemory(pBuffer, bufferSize, &phraseId));
  if (!(flags & KSR_OF_GALLERY)) return AddPhrase(pData->probes, pBuffer, bufferSize, flags, phraseId, id);
  const std::span known(pData->gallery.phrases.data(), KSizeType(pData->gallery.count));
  const auto phrase = std::ranges::find(known, phraseId, &KSPhrase::phraseId);
  if (phraseId != 0 && phrase != known.end())
    return AddRecord(*phrase, pBuffer, bufferSize, flags, phraseId, id);
  return AddPhrase(pData->gallery, pBuffer, bufferSize, flags, phraseId, id);
}

KResult KSMatchingDataLoadProbes(KSMatchingData* pData, const void* const* arBuffers,
                                 const KSizeType* arSizes, KInt32 count) {
  K_NOT_NULL(pData);
  K_NOT_NEGATIVE(count);
  if (count > 0) {
    K_NOT_NULL(arBuffers);
    K_NOT_NULL(arSizes);
  }
  pData->gallery.count = pData->probes.count = 0;
  for (KInt32 i = 0; i < count; i++)
    K_TRY(KSMatchingDataAddRecord(pData, arBuffers[i], arSizes[i], KSR_RELOADABLE, i));
  return 0;
}
