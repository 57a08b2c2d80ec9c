// How quality blocks stand in records.

#pragma once

#include "standards/iso/common/BdifBytes.h"
#include "standards/iso/common/BdifQualityBlock.h"

struct BdifQualityMessages {
  const KWChar *invalidScore, *invalidNfiq1Score = nullptr;  // only fingers have the latter
};

// Any number of blocks. Reading mends what early records and some makers leave out.
KResult BdifQualityBlocksBytes(BdifReader& io, KListOf<BdifQualityBlock>& blocks, BdifStandard standard,
                               const BdifQualityMessages& messages);
KResult BdifQualityBlocksBytes(BdifWriter& io, const KListOf<BdifQualityBlock>& blocks, BdifStandard standard,
                               const BdifQualityMessages& messages);

// Always one: without a block, it says that the quality isn't known.
KResult BdifOneQualityBlockBytes(BdifReader& io, KListOf<BdifQualityBlock>& blocks, BdifStandard standard);
KResult BdifOneQualityBlockBytes(BdifWriter& io, const KListOf<BdifQualityBlock>& blocks,
                                 BdifStandard standard);
