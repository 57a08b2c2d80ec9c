// One sub-record from several that show the same part of a finger: what enough of them agree on.

#pragma once

#include "biometrics/fingers/enrolment/KFConsensusNodes.h"

struct KFConsensusSource {
  std::span<const HKFSubRecord> subRecords;     // at most 255
  std::span<const KFGeneralizationLink> links;  // a row for each of them
  KInt32 base = 0;                              // on which the others are laid
  bool areAligned = false;                      // they lie on each other already
};
KResult KFGeneralizeSubRecords(const KFConsensusSource& source, HKFSubRecord hTargetSubRecord);
