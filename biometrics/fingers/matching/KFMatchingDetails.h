// What a comparison of two records by the engine's matcher found out.

#pragma once

#include "biometrics/fingers/matching/KFMinutiaMatching.h"
#include "biometrics/model/KFRecord.h"

struct KFMatchingDetails final : KObject {
  struct Part : KfmAlignment {  // by the probe's sub-record
    KInt32 score = -1;          // how many couples of pairs bear each other out; -1: not compared
    KListOf<KfmPair> pairs;
  };

  KInt32 score = 0, rawScore = 0;  // the latter in 1/10000
  KInt32 galleryIndex = -1;        // of the record in its template that gave the score; -1: none
  Part parts[KFRecord::subRecordCount];

  KResult Reset() override;
};
using HKFMatchingDetails = KFMatchingDetails*;
K_DECLARE_TYPE(KFMatchingDetails);
