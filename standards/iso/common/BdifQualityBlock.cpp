#include "standards/iso/common/BdifQualityBlock.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "biometrics/model/KFRecordQuality.h"
#include "core/base/KFormat.h"
#include "core/object/KType.h"

namespace {

constexpr KMember fields[] = {
    KFieldOf<&BdifQualityBlock::score>(u"qualityScore"),
    KFieldOf<&BdifQualityBlock::vendorId>(u"qualityAlgorithmVendorId"),
    KFieldOf<&BdifQualityBlock::algorithmId>(u"qualityAlgorithmId"),
};

KResult Text(const BdifQualityBlock& value, HKString* phString) {
  return KStringFormatW(phString,
                        u"{{QualityScore={BT}, QualityAlgorithmVendorId={US}, QualityAlgorithmId={US}}}",
                        value.score, value.vendorId, value.algorithmId);
}

using Blocks = std::span<const BdifQualityBlock>;

auto AlgorithmOf(const BdifQualityBlock& block) { return std::tuple(block.vendorId, block.algorithmId); }
bool IsOfSameAlgorithm(const BdifQualityBlock& a, const BdifQualityBlock& b) {
  return AlgorithmOf(a) == AlgorithmOf(b);
}

constexpr KUInt32 openProductId = BdifProductId(bdifUnknownVendorId, 1);

// The one quality that stands for many. What counts as found depends on whether the caller wants to know
// whose it is.
struct Choice {
  Blocks blocks;
  bool hasIds;
  KUInt8 missing;
  BdifQualityBlock found;

  Choice(Blocks b, BdifStandard standard, bool ids)
      : blocks(b), hasIds(ids), missing(standard == BdifStandard::Iso && ids ? kbqFailed : kbqUnknown) {}

  bool Take(const BdifQualityBlock* pBlock) {
    found = pBlock ? *pBlock : BdifQualityBlock{{missing}};
    if (!pBlock) return false;
    return hasIds ? found.score != kbqFailed || found.vendorId != 0 || found.algorithmId != 0
                  : found.score != kbqUnknown;
  }
  bool TakeFirst(KUInt16 vendorId, KUInt16 algorithmId) {
    const auto block = std::ranges::find(blocks, std::tuple(vendorId, algorithmId), AlgorithmOf);
    return Take(block == blocks.end() ? nullptr : &*block);
  }
  bool TakeLowestOfOwn() {
    const BdifQualityBlock* pLowest = nullptr;
    for (const BdifQualityBlock& block : blocks)
      if (KFIsOwnQualityVendor(block.vendorId) && (!pLowest || block.score < pLowest->score))
        pLowest = &block;
    return Take(pLowest);
  }
  bool TakeLowest() {
    std::optional<BdifQualityBlock> lowest;
    for (BdifQualityBlock block : blocks) {
      if (block == BdifQualityBlock()) block.score = kbqUnknown;
      if (!lowest || lowest->vendorId == 0 || block.score < lowest->score) lowest = block;
    }
    return Take(lowest ? &*lowest : nullptr);
  }
  bool TakePreferred() {
    for (const KUInt16 algorithmId : {0x8103, 0x8102, 0x8101, 0x8100})
      if (TakeFirst(DROVANE_CBEFF_OWNER, algorithmId)) return true;
    return TakeLowestOfOwn() || TakeFirst(0x000F, 0x377D) || TakeFirst(0x0101, 0x0001) || TakeLowest();
  }
};

KResult Choose(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard, KUInt8* pQualityScore,
               KUInt16* pVendorId, KUInt16* pAlgorithmId, auto take) {
  K_NOT_NULL(pQualityScore);
  Choice choice({arBlocks, KSizeType(count)}, standard, pVendorId && pAlgorithmId);
  take(choice);
  *pQualityScore = choice.found.score;
  if (pVendorId) *pVendorId = choice.found.vendorId;
  if (pAlgorithmId) *pAlgorithmId = choice.found.algorithmId;
  return 0;
}

}  // namespace

K_STRUCT_TYPE(BdifQualityBlock, .toString = KTextOf<Text>, .fields = fields)

KResult BdifQualityToString(KUInt8 quality, const KText&, HKString* phValue) {
  return KStringFormatW(phValue, quality <= 100 ? u"{BT}%" : u"{BT}", quality);
}

KResult BdifQualityBlockInit(KUInt8 score, KUInt16 vendorId, KUInt16 algorithmId, BdifQualityBlock* pValue) {
  K_NOT_NULL(pValue);
  *pValue = {{score, vendorId, algorithmId}};
  return 0;
}

KResult BdifQualityBlocksCheckDuplicate(const BdifQualityBlock* arBlocks, KInt32 count,
                                        const BdifQualityBlock& block, KInt32 exceptIndex) {
  for (KInt32 i = 0; i < count; i++)
    if (i != exceptIndex && IsOfSameAlgorithm(arBlocks[i], block))
      return KErrorReportW(
          keArgument,
          u"Given representation already contains quality block with the same vendor Id and algorithm Id");
  return 0;
}

KResult BdifQualityBlocksCheckUnique(const KListOf<BdifQualityBlock>& blocks) {
  for (KInt32 i = 1; i < blocks.count; i++)
    for (KInt32 j = 0; j < i; j++)
      if (IsOfSameAlgorithm(blocks[i], blocks[j]))
        return KErrorReportW(keFailed, u"Quality blocks are not unique");
  return 0;
}

KResult BdifQualityBlocksKeepBest(KListOf<BdifQualityBlock>& blocks) {
  const auto rank = [](const BdifQualityBlock& block) { return block.score <= 100 ? block.score : -1; };
  KInt32 kept = 0;
  for (const BdifQualityBlock block : blocks) {
    const auto last = blocks.begin() + kept;
    const auto same =
        std::find_if(blocks.begin(), last, [&](const auto& b) { return IsOfSameAlgorithm(b, block); });
    if (same == last)
      blocks[kept++] = block;
    else if (rank(block) > rank(*same))
      *same = block;
  }
  return blocks.SetCount(kept);
}

KResult BdifQualityBlocksFromAnsi(const KListOf<BdifQualityBlock>& ansiBlocks,
                                  KListOf<BdifQualityBlock>& blocks) {
  for (BdifQualityBlock block : ansiBlocks) {
    if (block.score == kbqUnknown) continue;
    if (block.vendorId == 0 && block.algorithmId == 0) block = {{block.score, bdifUnknownVendorId, 1}};
    K_TRY(blocks.Add(block));
  }
  return 0;
}

KResult BdifQualityBlocksCheckPlace(const KListOf<BdifQualityBlock>& blocks, BdifStandard standard,
                                    const BdifQualityBlock& block, KInt32 index, bool isNew) {
  constexpr KUInt16 standardVendorId = 0x0101;  // its algorithms are numbered from 1 to 0x7FFF
  constexpr KInt32 maxCount = 255;
  if (isNew && standard == BdifStandard::Iso &&
      (block.algorithmId == 0 || (block.vendorId == standardVendorId && block.algorithmId > 0x7FFF)))
    return KErrorReportW(keArgument, u"pValue is invalid", u"pValue");
  const KInt32 others = isNew ? std::max(blocks.count, index) : index;
  if (standard == BdifStandard::Ansi && others >= 1)
    return KErrorReportW(keOverflow, u"For Ansi standard one quality block is allowed");
  if (others >= maxCount) return KErrorReportW(keOverflow, u"No more than 255 quality blocks are allowed");
  return BdifQualityBlocksCheckDuplicate(blocks.begin(), blocks.count, block, isNew ? -1 : index);
}

KResult BdifQualityBlocksSelect(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                                KUInt8* pScore, KUInt16* pVendorId, KUInt16* pAlgorithmId) {
  return Choose(arBlocks, count, standard, pScore, pVendorId, pAlgorithmId, [](Choice& choice) {
    if (choice.blocks.empty())
      choice.found = {{choice.missing, bdifUnknownVendorId, 1}};
    else
      choice.TakePreferred();
  });
}

KResult BdifQualityBlocksSelectLowest(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                                      KUInt8* pScore, KUInt16* pVendorId, KUInt16* pAlgorithmId) {
  return Choose(arBlocks, count, standard, pScore, pVendorId, pAlgorithmId,
                [](Choice& choice) { choice.TakeLowest(); });
}

KResult BdifQualityBlocksFind(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                              KUInt16 vendorId, KUInt16 algorithmId, KUInt8* pScore, KUInt16* pVendorId,
                              KUInt16* pAlgorithmId) {
  return Choose(arBlocks, count, standard, pScore, pVendorId, pAlgorithmId,
                [=](Choice& choice) { choice.TakeFirst(vendorId, algorithmId); });
}

KResult BdifQualityAlgorithmToCbeffProductId(KUInt32 vendorAndAlgorithm, BdifStandard standard,
                                             KUInt32* pCbeffQualityAlgoProductId) {
  K_NOT_NULL(pCbeffQualityAlgoProductId);
  const KUInt16 vendorId = BdifFormatIdGetOwner(vendorAndAlgorithm);
  KUInt32& result = *pCbeffQualityAlgoProductId;
  if (standard != BdifStandard::Ansi || vendorAndAlgorithm == openProductId) {
    result = openProductId;
    return 0;
  }
  KUInt16 algorithmId = 0;
  if (KFIsOwnQualityVendor(vendorId))
    K_TRY(KFQualityAlgorithmIdLookup(BdifFormatIdGetType(vendorAndAlgorithm), &algorithmId));
  result = BdifProductId(vendorId, algorithmId ? KUInt16(algorithmId + 0x8000) : KUInt16(0xFFFF));
  return 0;
}
