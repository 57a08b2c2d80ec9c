// The records of one modality of a template, ready to be compared with those of others. This is all that an
// identification knows of a modality.

#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "biometrics/identification/KMatcher.h"
#include "biometrics/identification/KMatchingParams.h"
#include "biometrics/model/KMScores.h"
#include "biometrics/model/KRecordTemplate.h"

struct KMProbe {  // read only: any number of threads may compare it
  virtual ~KMProbe() = default;

  virtual KSizeType GetSize() const = 0;  // in memory
  virtual KResult CreateDetails(HKMatchingDetails hDetails) const = 0;
  // Both templates are of the same modality. hDetails, unless NULL, come from CreateDetails.
  virtual KResult Match(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                        HKMatchingDetails hDetails, KInt32* pScore) const = 0;
};

using KMProbePtr = std::shared_ptr<const KMProbe>;
using KMCreateProbeProc = KResult (*)(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                                      KMProbePtr* pProbe);

KResult KMCreateFingerProbe(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                            KMProbePtr* pProbe);
KResult KMCreatePalmProbe(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                          KMProbePtr* pProbe);
KResult KMCreateFaceProbe(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                          KMProbePtr* pProbe);
KResult KMCreateIrisProbe(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                          KMProbePtr* pProbe);
KResult KMCreateVoiceProbe(const KMatchingParams& params, std::span<const KUInt8> storedTemplate,
                           KMProbePtr* pProbe);

// Calls `use` for each record of a stored template: with its bytes and their number.
template <class Use>
KResult KMForEachRecord(const KModality& modality, std::span<const KUInt8> storedTemplate, Use use) {
  const void* records[kMaxTemplateRecordCount];
  KSizeType sizes[kMaxTemplateRecordCount];
  KStoredTemplate stored;
  K_TRY(
      KRecordTemplateParse(modality, storedTemplate.data(), storedTemplate.size(), &stored, records, sizes));
  for (KInt32 i = 0; i < stored.partCount; i++) K_TRY(use(records[i], sizes[i]));
  return 0;
}

template <class Details>
KResult KMAddDetails(KSizeType count, KListOf<KRef<Details>>* pList) {
  for (KSizeType i = 0; i < count; i++) {
    KRef<Details> details;
    K_TRY(KCreate(details.Out()));
    K_TRY(pList->Add(details));
  }
  return 0;
}

// A trait is a finger, a palm, an eye or a phrase: its number, or one of these when two records have none in
// common or nobody knows which.
enum : KInt32 { kmNoTrait = 0, kmUnknownTrait = -1 };

// By the positions of both; 0 is an unknown one.
constexpr KInt32 KMCommonTrait(KInt32 probe, KInt32 gallery) {
  if (probe != 0 && gallery != 0 && probe != gallery) return kmNoTrait;
  return probe != 0 ? probe : gallery != 0 ? gallery : kmUnknownTrait;
}

struct KMBestMatch {  // of a record of the probe
  KInt32 score = -1, galleryIndex = -1;
  KInt32 trait = 0;          // an unknown one has a number below 0, by the record of the gallery
  KInt32 comparedCount = 0;  // records of the gallery that it goes with
};

// Holds each record of the probe against the gallery's that may show the same trait, and keeps the best.
template <class FindTrait, class Compare, class Details>
KResult KMMatchRecords(KInt32 probeCount, KInt32 galleryCount, FindTrait findTrait, Compare compare,
                       const KListOf<KRef<Details>>* pDetails, KListOf<KMBestMatch>* pMatches) {
  KRef<Details> details;
  if (pDetails) K_TRY(KCreate(details.Out()));
  K_TRY(pMatches->Clear());
  for (KInt32 p = 0; p < probeCount; p++) {
    KMBestMatch best;
    for (KInt32 g = 0; g < galleryCount; g++) {
      const KInt32 trait = findTrait(p, g);
      if (trait == kmNoTrait) continue;
      KInt32 score;
      K_TRY(compare(p, g, static_cast<Details*>(details), &score));
      best.comparedCount++;
      if (score <= best.score) continue;  // the first of equals stays
      best.score = score;
      best.galleryIndex = g;
      best.trait = trait == kmUnknownTrait ? -1 - g : trait;
      if (!pDetails) continue;
      details->galleryIndex = g;
      std::swap((*pDetails)[p], details);
    }
    K_TRY(pMatches->Add(best));
  }
  return 0;
}

// The best matches of all traits together are the score. Nobody has more of these than the limit.
KInt32 KMFuseMatches(const KListOf<KMBestMatch>& matches, bool normalizesScore,
                     KSizeType traitLimit = K_INT_MAX);
