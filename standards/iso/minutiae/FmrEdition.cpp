#include "standards/iso/minutiae/FmrEdition.h"

static constexpr auto contactless = BdifFPImpressionType::LiveScanContactless;

bool FmrIsPositionValid(KVersion version, BdifFPPosition value) {
  return BdifIsIn(value, {{0, 10}}) || (version != fmr20 && BdifIsIn(value, {{13, 15}, {40, 50}}));
}

bool FmrIsImpressionTypeValid(const BdifEdition& edition, BdifFPImpressionType value) {
  if (edition.version == fmr30) return BdifIsIn(value, {{0, 8}, {24, 24}, {28, 30}});
  if (edition.version == fmr35) return BdifIsIn(value, {{0, 3}, {8, 8}, {10, 11}, {20, 29}});
  return BdifIsIn(value, {{0, 3}, {8, 8}}) ||
         (edition.standard == BdifStandard::Ansi && value == contactless);
}

BdifFPImpressionType FmrImpressionTypeConvert(const BdifEdition& source, BdifFPImpressionType value,
                                              const BdifEdition& target) {
  using enum BdifFPImpressionType;
  if (FmrIsImpressionTypeValid(target, value)) return value;
  if (target.version != fmr20) return Other;
  if (source.version == fmr35) {
    if (BdifIsIn(value, {{21, 21}, {23, 23}, {25, 25}, {27, 27}})) return LiveScanRolled;
    if (value == NonliveScanPalm) return NonliveScanPlain;
  }
  return LiveScanPlain;
}

BdifFPImpressionType FmrImpressionTypeFromKFImpressionType(const BdifEdition& target,
                                                           KFImpressionType value) {
  using enum BdifFPImpressionType;
  const auto same = BdifFPImpressionType(value);
  if (FmrIsImpressionTypeValid(target, same)) return same;
  const bool isLatent = BdifIsIn(value, {{4, 7}, {12, 15}}),
             isLive = BdifIsIn(value, {{0, 1}, {8, 10}, {20, 27}}),
             isContactless = BdifIsIn(value, {{9, 9}, {24, 27}, {41, 42}}),
             isPlain = BdifIsIn(value, {{0, 0}, {2, 2}, {20, 20}, {22, 22}, {24, 24}, {26, 26}, {42, 42}}),
             isRolled = BdifIsIn(value, {{1, 1}, {3, 3}, {21, 21}, {23, 23}, {25, 25}, {27, 27}, {41, 41}});
  if (target.version == fmr35) return isLatent ? Other : LiveScanPlain;
  if (target.version == fmr30) return isLatent ? Other : isLive && isPlain ? LiveScanPlain : LiveScanRolled;
  if (isLive && isRolled) return LiveScanRolled;
  return target.standard == BdifStandard::Ansi && isLive && isContactless && isPlain ? contactless
                                                                                     : LiveScanPlain;
}
