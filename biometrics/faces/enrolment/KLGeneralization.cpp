#include "biometrics/faces/enrolment/KLGeneralization.h"

#include "biometrics/faces/enrolment/KleLinkage.h"
#include "biometrics/faces/matching/KLMatching.h"
#include "core/object/KError.h"

namespace {

using Records = std::span<const HKLRecord>;

bool AreAlike(const KLRecord& a, const KLRecord& b) {
  return a.subRecordCount == b.subRecordCount && a.templateSize == b.templateSize;
}

// ---- Many records to one ----

// A bit that half of the records have is set the first time, cleared the next time, and so on.
KResult VoteOnSubRecords(Records records, KLRecord& result) {
  K_TRY(result.subRecords.Clear());
  K_TRY(result.subRecords.SetCount(records[0]->subRecords.count));
  result.subRecordCount = records[0]->subRecordCount;
  const KInt32 recordCount = KInt32(records.size());
  bool setsNextTie = true;
  for (KInt32 p = 0; p < KInt32(result.templateSize); p++)
    for (KInt32 b = 0; b < result.subRecordCount; b++) {
      KInt32 counts[8];
      K_TRY(KleCountBitsAcrossRecords(b, p, records, counts));
      for (KInt32 bit = 0; bit < 8; bit++) {
        const KInt32 lead = 2 * counts[bit] - recordCount;
        if (lead > 0 || (lead == 0 && setsNextTie)) result.SubRecord(b)[KSizeType(p)] |= KUInt8(1 << bit);
        setsNextTie ^= lead == 0;
      }
    }
  return 0;
}

KResult AverageFeatures(Records records, KInt32 kind, KLRecord& result) {
  KListOf<std::span<const KSingle>> vectors;
  KUInt8 modelMajor = 0;
  for (const HKLRecord hRecord : records)
    for (const KLFeatureBlock& block : hRecord->featureBlocks) {
      if (block.Kind() != kind) continue;
      if (vectors.count > 0 && KSizeType(block.count) != vectors[0].size())
        return KErrorReportW(keArgument, u"One of arpRecords elements is invalid", u"arpRecords");
      K_TRY(vectors.Add(hRecord->Values(block)));
      modelMajor = block.modelMajor;
    }
  if (vectors.count == 0) return 0;
  KListOf<KSingle> means;
  K_TRY(means.SetCount(KInt32(vectors[0].size())));
  for (const std::span<const KSingle> vector : vectors)
    for (KInt32 i = 0; i < means.count; i++) means[i] += vector[KSizeType(i)] / KSingle(vectors.count);
  return result.AddFeatures(KUInt16(kind << 8), modelMajor, means.Span());
}

struct Mean {
  KInt64 sum = 0, count = 0;

  void Add(KInt32 value) {
    sum += value;
    count++;
  }
  KInt32 RoundedOr(KInt32 none) const { return count ? KInt32((count + 2 * sum) / (2 * count)) : none; }
};

// ---- Groups of like records ----

struct Likeness {  // of each record to each other one, as a score
  KInt32 count;
  KListOf<KInt32> scores;

  KResult Compare(Records records);
  KResult Group(const KLStreamParams& params, KListOf<KInt32>* pLabels) const;
  KInt32 FindMiddle(std::span<const KInt32> members) const;
};

KResult Likeness::Compare(Records records) {
  count = KInt32(records.size());
  const KInt64 pairCount = KInt64(count) * (count - 1) / 2;
  if (pairCount > K_INT_MAX) return KErrorReportW(keOverflow);
  K_TRY(scores.Reserve(KInt32(pairCount)));
  for (KSizeType i = 0; i < records.size(); i++) {
    KLProbe probe;
    K_TRY(KleMatchContextSetProbe(&probe, records[i]));
    for (const HKLRecord hOther : records.subspan(i + 1)) {
      KLScore score;
      K_TRY(KleMatchRecords(probe, hOther, {}, &score));
      K_TRY(scores.Add(score.rounded));
    }
  }
  return 0;
}

KResult Likeness::Group(const KLStreamParams& params, KListOf<KInt32>* pLabels) const {
  KListOf<KSingle> distances;
  KListOf<KleMerge> merges;
  K_TRY(distances.Reserve(scores.count));
  for (const KInt32 score : scores) K_TRY(distances.Add(score > 0 ? 1 / KSingle(score) : 1));
  K_TRY(KleLinkage(KleLinkageMethod(params.linkageMethod), distances.Span(), &merges));
  K_TRY(pLabels->SetCount(count));
  return KleCutTree(merges.Span(), params.maximalRecordsPerTemplate, pLabels->Span());
}

KInt32 Likeness::FindMiddle(std::span<const KInt32> members) const {
  KInt32 middle = members[0];
  KInt64 highest = -1;
  for (const KInt32 i : members) {
    KInt64 sum = 0;
    for (const KInt32 k : members)
      if (k != i) sum += scores[KInt32(KlePairIndex(count, i, k))];
    if (sum <= highest) continue;
    highest = sum;
    middle = i;
  }
  return middle;
}

KResult AddGeneralized(Records records, HKLTemplate hTemplate) {
  KRef<KLRecord> record;
  K_TRY(KLRecordCreateEx(0, record.Out()));
  K_TRY(KleGeneralizeRecords(KInt32(records.size()), records.data(), record));
  return KLTemplateAddRecordEx(hTemplate, record);
}

KResult AddGroups(Records records, const KLStreamParams& params, HKLTemplate hTemplate) {
  Likeness likeness;
  KListOf<KInt32> labels;
  K_TRY(likeness.Compare(records));
  K_TRY(likeness.Group(params, &labels));
  for (KInt32 label = 1; label <= std::ranges::max(labels); label++) {
    KListOf<KInt32> members;
    for (KInt32 i = 0; i < labels.count; i++)
      if (labels[i] == label) K_TRY(members.Add(i));
    if (params.generalizationMethod == 0) {
      members[0] = likeness.FindMiddle(members.Span());
      K_TRY(members.SetCount(1));
    }
    KListOf<HKLRecord> group;
    for (const KInt32 i : members) K_TRY(group.Add(records[KSizeType(i)]));
    K_TRY(AddGeneralized(group.Span(), hTemplate));
  }
  return 0;
}

KResult CheckRecords(Records records) {
  for (const HKLRecord hRecord : records) {
    if (!hRecord) return KErrorReportW(keNullReference);
    const KLRecord& first = *records[0];
    if (first.templateSize > 0 && first.subRecordCount == 0)
      return KErrorReportW(keArgument, u"arhRecords[0] is invalid", u"arhRecords[0]");
    if (!AreAlike(*hRecord, first))
      return KErrorReportW(keArgument, u"arhRecords[i] is invalid", u"arhRecords[i]");
  }
  return 0;
}

// Values of different networks have no mean.
bool AreOfOneVersion(const KLRecord& a, const KLRecord& b) {
  if (a.formatByte != b.formatByte) return false;
  for (const KLFeatureBlock& blockA : a.featureBlocks)
    for (const KLFeatureBlock& blockB : b.featureBlocks)
      if (blockA.Kind() == blockB.Kind() && blockA.modelMajor != blockB.modelMajor) return false;
  return true;
}

}  // namespace

KResult KleCountBitsAcrossRecords(KInt32 itemIndex, KInt32 bytePosition, Records records,
                                  KInt32 (&counts)[8]) {
  std::ranges::fill(counts, 0);
  for (const HKLRecord hRecord : records) {
    K_INDEX(itemIndex, hRecord->subRecordCount);
    K_INDEX(bytePosition, KInt64(hRecord->templateSize));
    const KUInt8 byte = hRecord->SubRecord(itemIndex)[KSizeType(bytePosition)];
    for (KInt32 bit = 0; bit < 8; bit++) counts[bit] += byte >> bit & 1;
  }
  return 0;
}

KResult KleGeneralizeRecords(KInt32 recordCount, const HKLRecord* arpRecords, HKLRecord hGeneralized) {
  K_NOT_NULL(arpRecords);
  K_NOT_NULL(hGeneralized);
  K_ARGUMENT(recordCount > 0, recordCount, keArgumentOutOfRange, "is out of range");
  const Records records(arpRecords, KSizeType(recordCount));
  for (const HKLRecord hRecord : records) {
    if (!hRecord) return KErrorReportW(keArgumentNull, u"One of arpRecords elements is NULL", u"arpRecords");
    if (!AreAlike(*hRecord, *records[0]))
      return KErrorReportW(keArgument, u"One of arpRecords elements is invalid", u"arpRecords");
  }
  if (recordCount == 1) return KLRecordCopy(records[0], hGeneralized);

  KLRecord& result = *hGeneralized;
  result.templateSize = records[0]->templateSize;
  result.cbeffProductType = records[0]->cbeffProductType;
  K_TRY(VoteOnSubRecords(records, result));
  K_TRY(result.ClearFeatures());
  KInt32 highestKind = -1;
  Mean quality, eyeDistance;
  for (const HKLRecord hRecord : records) {
    if (hRecord->quality <= 100) quality.Add(hRecord->quality);
    if (hRecord->eyeDistance > 0) eyeDistance.Add(hRecord->eyeDistance);
    for (const KLFeatureBlock& block : hRecord->featureBlocks)
      highestKind = std::max<KInt32>(highestKind, block.Kind());
  }
  result.quality = KUInt8(quality.RoundedOr(records[0]->quality));
  result.eyeDistance = KUInt16(eyeDistance.RoundedOr(0));
  for (KInt32 kind = 0; kind <= highestKind; kind++) K_TRY(AverageFeatures(records, kind, result));
  return 0;
}

KResult KleGeneralizeRecordList(Records records, const KLStreamParams& params,
                                HKLTemplate* phGeneralizedTemplate) {
  K_NOT_NULL(phGeneralizedTemplate);
  if (params.generalizationMethod != 0 && params.generalizationMethod != 1)
    return KErrorReportW(keArgumentEnum);
  const KSizeType recordCount = records.size(), maxCount = KSizeType(params.maximalRecordsPerTemplate);
  K_IN_RANGE(recordCount, 1, KSizeType(K_INT_MAX));
  K_TRY(CheckRecords(records));
  KRef<KLTemplate> generalized;
  K_TRY(KLTemplateCreateEx(0, generalized.Out()));
  if (maxCount >= recordCount) {
    for (const HKLRecord hRecord : records) {
      KRef<KLRecord> clone;
      K_TRY(KLRecordCloneEx(hRecord, hRecord->subRecordCount, hRecord->templateSize, {}, clone.Out()));
      K_TRY(KLTemplateAddRecordEx(generalized, clone));
    }
  } else {
    if (maxCount == 1 && params.generalizationMethod == 1)
      K_TRY(AddGeneralized(records, generalized));
    else
      K_TRY(AddGroups(records, params, generalized));
    if (records[0]->isCompact && records[0]->templateSize == 0) {
      KRef<KLTemplate> compact;
      K_TRY(KLTemplateConvertSize(generalized, KTemplateSize::Compact, compact.Out()));
      generalized = compact;
    }
  }
  *phGeneralizedTemplate = generalized.Detach();
  return 0;
}

KResult KLGeneralizeTemplates(const KLStreamParams* pParams, KInt32 templateCount,
                              const HKLTemplate* arHTemplates, KBiometricStatus* pStatus,
                              KInt32* pBaseTemplateIndex, HKLTemplate* phTemplate) {
  K_NOT_NULL(pParams);
  K_ARGUMENT(templateCount > 0, templateCount, keArgumentOutOfRange, "is out of range");
  K_NOT_NULL(arHTemplates);
  K_NOT_NULL(pStatus);
  K_NOT_NULL(pBaseTemplateIndex);
  K_NOT_NULL(phTemplate);
  KListOf<HKLRecord> records;
  KInt32 baseIndex = templateCount / 2, bestQuality = -1;
  for (KInt32 i = 0; i < templateCount; i++) {
    if (!arHTemplates[i]) return KErrorReportW(keArgumentNull, u"One of arhTemplates elements is NULL");
    if (arHTemplates[i]->records.count == 0)
      return KErrorReportW(keArgument, u"One of arhTemplates elements has no records");
    for (const KRef<KObject>& object : arHTemplates[i]->records) {
      K_TRY(records.Add(static_cast<HKLRecord>(HKObject(object))));
      const KLRecord &first = *records[0], &record = *records[records.count - 1];
      if (record.cbeffProductType != first.cbeffProductType)
        return KErrorReportW(keArgument, u"Inconsistent CbeffProductType field in the records");
      if (!AreOfOneVersion(record, first))
        return KErrorReportW(keArgument, u"Inconsistent version of the records");
      if (record.quality > 100 || record.quality <= bestQuality) continue;
      bestQuality = record.quality;
      baseIndex = i;
    }
  }
  K_TRY(KleGeneralizeRecordList(records.Span(), *pParams, phTemplate));
  *pBaseTemplateIndex = baseIndex;
  *pStatus = KBiometricStatus::Ok;
  return 0;
}
