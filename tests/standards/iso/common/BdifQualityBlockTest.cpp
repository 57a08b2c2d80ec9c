#include "standards/iso/common/BdifQualityBlock.h"

#include "tests/KTest.h"

namespace {

constexpr KUInt16 own = DROVANE_CBEFF_OWNER;
using Blocks = std::vector<BdifQualityBlock>;

KListOf<BdifQualityBlock> List(const Blocks& blocks) {
  KListOf<BdifQualityBlock> list;
  EXPECT_GE(list.AddRange(blocks), 0);
  return list;
}

}  // namespace

TEST(BdifQualityBlockTest, ChoosesOneForMany) {
  const struct {
    Blocks blocks;
    BdifStandard standard;
    BdifQualityBlock expected;
  } cases[] = {
      {{}, BdifStandard::Iso, {{255, 0x0103, 1}}},
      {{}, BdifStandard::Ansi, {{254, 0x0103, 1}}},
      {{{{40, 0x000F, 0x377D}}, {{80, own, 0x8101}}}, BdifStandard::Iso, {{80, own, 0x8101}}},
      {{{{40, 0x000F, 0x377D}}, {{80, own, 0x8101}}}, BdifStandard::Ansi, {{80, own, 0x8101}}},
      {{{{80, own, 0x8101}}, {{90, own, 0x8103}}}, BdifStandard::Iso, {{90, own, 0x8103}}},
      {{{{70, own, 9}}, {{60, own, 8}}, {{10, 0x000F, 0x377D}}}, BdifStandard::Iso, {{60, own, 8}}},
      {{{{5, 7, 7}}, {{30, 0x0101, 1}}, {{40, 0x000F, 0x377D}}}, BdifStandard::Iso, {{40, 0x000F, 0x377D}}},
      {{{{5, 7, 7}}, {{30, 0x0101, 1}}}, BdifStandard::Iso, {{30, 0x0101, 1}}},
      {{{{5, 7, 7}}, {{4, 8, 8}}, {{4, 9, 9}}}, BdifStandard::Iso, {{4, 8, 8}}},
      {{{{0, 0, 0}}, {{90, 8, 8}}}, BdifStandard::Iso, {{90, 8, 8}}},
  };
  for (const auto& [blocks, standard, expected] : cases) {
    BdifQualityBlock chosen;
    K_OK(BdifQualityBlocksSelect(blocks.data(), KInt32(blocks.size()), standard, &chosen.score,
                                 &chosen.vendorId, &chosen.algorithmId));
    EXPECT_EQ(chosen, expected);
  }
  const BdifQualityBlock unknown[] = {{{254, own, 0x8103}}, {{20, 8, 8}}};
  KUInt8 score;
  K_OK(BdifQualityBlocksSelect(unknown, 2, BdifStandard::Ansi, &score, nullptr, nullptr));
  EXPECT_EQ(score, 20);
}

TEST(BdifQualityBlockTest, KeepsOneOfEachAlgorithm) {
  auto blocks = List({{{10, 1, 1}}, {{255, 2, 2}}, {{20, 1, 1}}, {{30, 1, 2}}, {{5, 2, 2}}});
  K_FAILS("-1 Quality blocks are not unique", BdifQualityBlocksCheckUnique(blocks));
  K_OK(BdifQualityBlocksKeepBest(blocks));
  EXPECT_TRUE(std::ranges::equal(blocks, Blocks{{{20, 1, 1}}, {{5, 2, 2}}, {{30, 1, 2}}}));
  K_OK(BdifQualityBlocksCheckUnique(blocks));
}

TEST(BdifQualityBlockTest, ChecksWhereABlockMayStand) {
  const auto blocks = List({{{10, 1, 1}}});
  const auto check = [&](BdifStandard standard, BdifQualityBlock block, KInt32 index, bool isNew) {
    return BdifQualityBlocksCheckPlace(blocks, standard, block, index, isNew);
  };
  K_OK(check(BdifStandard::Iso, {{20, 1, 1}}, 0, false));
  K_OK(check(BdifStandard::Iso, {{20, 1, 2}}, 1, true));
  K_FAILS("-10 Given representation already contains quality block with the same vendor Id and algorithm Id",
          check(BdifStandard::Iso, {{20, 1, 1}}, 1, true));
  K_FAILS("-10 pValue is invalid (pValue)", check(BdifStandard::Iso, {{20, 1, 0}}, 1, true));
  K_FAILS("-10 pValue is invalid (pValue)", check(BdifStandard::Iso, {{20, 0x0101, 0x8000}}, 1, true));
  K_FAILS("-8 For Ansi standard one quality block is allowed",
          check(BdifStandard::Ansi, {{20, 1, 2}}, 1, true));
  K_FAILS("-8 For Ansi standard one quality block is allowed",
          check(BdifStandard::Ansi, {{20, 1, 2}}, 1, false));
  K_OK(check(BdifStandard::Ansi, {{20, 1, 2}}, 0, false));
  K_FAILS("-8 No more than 255 quality blocks are allowed",
          check(BdifStandard::Iso, {{20, 1, 2}}, 255, true));
}

TEST(BdifQualityBlockTest, NamesItsAlgorithmAsAProduct) {
  const std::tuple<KUInt32, BdifStandard, KUInt32> cases[] = {
      {0x00070008, BdifStandard::Iso, 0x01030001},
      {0x01030001, BdifStandard::Ansi, 0x01030001},
      {0x00070008, BdifStandard::Ansi, 0x0007FFFF},
      {BdifProductId(own, 0x0107), BdifStandard::Ansi, BdifProductId(own, 0x8103)},
      {BdifProductId(own, 0x0042), BdifStandard::Ansi, BdifProductId(own, 0xFFFF)},
  };
  for (const auto& [algorithm, standard, expected] : cases) {
    KUInt32 productId;
    K_OK(BdifQualityAlgorithmToCbeffProductId(algorithm, standard, &productId));
    EXPECT_EQ(productId, expected);
  }
}
