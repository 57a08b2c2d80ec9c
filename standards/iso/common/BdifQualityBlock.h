// Scores of quality algorithms, as views and representations hold them: one of each algorithm.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "core/services/lists/KList.h"
#include "standards/iso/common/BdifTypes.h"

struct BdifQualityBlock : KBiometricQualityBlock {
  bool operator==(const BdifQualityBlock&) const = default;
};
K_DECLARE_TYPE(BdifQualityBlock);

constexpr bool BdifIsQualityScoreValid(KUInt8 score, BdifStandard standard) {
  return score <= 100 || score == kbqFailed || (score == kbqUnknown && standard == BdifStandard::Ansi);
}
KResult BdifQualityToString(KUInt8 quality, const KText& hFormat, HKString* phValue);

KResult BdifQualityBlockInit(KUInt8 score, KUInt16 vendorId, KUInt16 algorithmId, BdifQualityBlock* pValue);
KResult BdifQualityBlocksCheckDuplicate(const BdifQualityBlock* arBlocks, KInt32 count,
                                        const BdifQualityBlock& block, KInt32 exceptIndex);
KResult BdifQualityBlocksCheckUnique(const KListOf<BdifQualityBlock>& blocks);
KResult BdifQualityBlocksKeepBest(KListOf<BdifQualityBlock>& blocks);  // of each algorithm, in its place
KResult BdifQualityBlocksFromAnsi(const KListOf<BdifQualityBlock>& ansiBlocks,
                                  KListOf<BdifQualityBlock>& blocks);  // as ISO records have them

// Whether the block may stand in a view, behind the test of its score, whose words differ. `index` is where
// it goes; a new one makes room for itself.
KResult BdifQualityBlocksCheckPlace(const KListOf<BdifQualityBlock>& blocks, BdifStandard standard,
                                    const BdifQualityBlock& block, KInt32 index, bool isNew);

// For formats that hold a single quality. The ids may be NULL.
KResult BdifQualityBlocksSelect(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                                KUInt8* pScore, KUInt16* pVendorId, KUInt16* pAlgorithmId);
KResult BdifQualityBlocksSelectLowest(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                                      KUInt8* pScore, KUInt16* pVendorId, KUInt16* pAlgorithmId);
KResult BdifQualityBlocksFind(const BdifQualityBlock* arBlocks, KInt32 count, BdifStandard standard,
                              KUInt16 vendorId, KUInt16 algorithmId, KUInt8* pScore, KUInt16* pVendorId,
                              KUInt16* pAlgorithmId);

// Vendor in the high 16 bits, algorithm or product type in the low ones.
KResult BdifQualityAlgorithmToCbeffProductId(KUInt32 vendorAndAlgorithm, BdifStandard standard,
                                             KUInt32* pCbeffQualityAlgoProductId);
