// Compares fingerprint templates, which may hold several fingers: each probe record is held against the
// gallery records that may be of the same finger, and the best scores are fused into one.

#pragma once

#include "biometrics/fingers/matching/KFMatcher.h"

struct KfsmMatchingDetails {
  struct Entry {  // of a probe record
    KInt32 score = 0;
    KInt32 index = -1;  // of the gallery record that gave the score; -1: none
    KfmMatchingDetails details;
  };

  KInt32 score = 0;
  KListOf<Entry> entries;
};

struct KfsMatcher final : KObject {
  struct Probe {
    KRef<KFMatcher> matcher;
    KFPosition position;
  };

  KRef<KFMatcher> prototype;  // whose parameters each probe's matcher gets
  KInt32 matchingThreshold = 48;
  KInt32 minMatchedFingerCount = 255;  // after so many fingers a low score ends the comparison
  KInt32 minMatchedFingerCountThreshold = 24;
  bool isStarted = false;
  KListOf<Probe> probes;
  KfmMatchingDetails scratch;

  KResult Init() override;
  KResult Reset() override;
};
using HKfsMatcher = KfsMatcher*;
K_DECLARE_TYPE(KfsMatcher);

enum : KInt32 {  // numbered parameters of the matcher itself; part 1 has those of the record matcher
  kfsmMatchingThreshold = 100,
  kfsmMinMatchedFingerCount = 201,
  kfsmMinMatchedFingerCountThreshold = 202,
};

KResult KfsmCreate(HKfsMatcher* phMatcher);
KResult KfsmResetParameters(HKfsMatcher hMatcher);
KResult KfsmGetParameter(HKfsMatcher hMatcher, KInt32 part, KUInt32 id, void* pValue);
KResult KfsmSetParameter(HKfsMatcher hMatcher, KInt32 part, KUInt32 id, const void* pValue);

// Templates as they are stored: a record, or a container of them.
KResult KfsmIdentifyStart(HKfsMatcher hMatcher, const void* pProbe, KSizeType probeSize);
KResult KfsmIdentifyNext(HKfsMatcher hMatcher, const void* pGallery, KSizeType gallerySize,
                         KfsmMatchingDetails* pDetails, KInt32* pScore);
KResult KfsmIdentifyEnd(HKfsMatcher hMatcher);
