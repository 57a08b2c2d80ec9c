// Compares two templates and says how alike they are. What counts in them are their fingerprints.
//
// The threshold of 48 is for one finger (KFMatcher.h says what it means). Templates of several fingers score
// higher, those of strangers too: without positions, up to 0.8 % of the strangers with ten fingers reach 48.
// From about four fingers on, set kmMatchingThreshold to 100: of 3,000 pairs of one person with four fingers,
// 3 scored less.

#pragma once

#include "biometrics/faces/matching/KLMatching.h"
#include "biometrics/fingers/matching/KFMatchingDetails.h"
#include "biometrics/fingers/matching/KfsMatcher.h"
#include "biometrics/irises/matching/KEMatchingDetails.h"
#include "biometrics/voices/KSMatchingDetails.h"

struct KMatchingDetails final : KObject {
  KInt32 score = 0;
  KfsmMatchingDetails fingers;
  // Of identifications, for each finger, palm, iris and phrase of the probe.
  KListOf<KRef<KFMatchingDetails>> fingerDetails, palmDetails;
  KListOf<KRef<KEMatchingDetails>> irisDetails;
  KListOf<KRef<KSMatchingDetails>> voiceDetails;
  KLMatchingDetails faces;

  KResult Reset() override;
};
using HKMatchingDetails = KMatchingDetails*;
K_DECLARE_TYPE(KMatchingDetails);

KResult KMatchingDetailsGetFingerEx(HKMatchingDetails hMatchingDetails, KInt32 index,
                                    HKFMatchingDetails* phValue);
KResult KMatchingDetailsGetPalmEx(HKMatchingDetails hMatchingDetails, KInt32 index,
                                  HKFMatchingDetails* phValue);
KResult KMatchingDetailsGetIrisEx(HKMatchingDetails hMatchingDetails, KInt32 index,
                                  HKEMatchingDetails* phValue);
KResult KMatchingDetailsGetVoiceEx(HKMatchingDetails hMatchingDetails, KInt32 index,
                                   HKSMatchingDetails* phValue);

struct KMatcher final : KObject {
  KInt32 matchingThreshold = 48;  // a lower score is 0
  bool isVerifying = false;
  KRef<KfsMatcher> fingerMatcher;

  KResult Init() override;
  KResult Reset() override;
};
using HKMatcher = KMatcher*;
K_DECLARE_TYPE(KMatcher);

enum : KInt32 { kmMatchingThreshold = 100, kmFingerPart = 10, kmLastFingerPart = 19 };  // parameters, by part

KResult KMCreate(HKMatcher* phMatcher);
KResult KMResetParameters(HKMatcher hMatcher);
KResult KMGetParameter(HKMatcher hMatcher, KInt32 part, KUInt32 parameterId, void* pValue);
KResult KMSetParameter(HKMatcher hMatcher, KInt32 part, KUInt32 parameterId, const void* pValue);

// The fingerprints of a stored template; NULL when it has none.
KResult KMGetFingerTemplate(const void* pBuffer, KSizeType size, const void** ppFinger,
                            KSizeType* pFingerSize);

KResult KMVerify(HKMatcher hMatcher, const void* pTemplate1, KSizeType size1, const void* pTemplate2,
                 KSizeType size2, HKMatchingDetails* phMatchingDetails, KInt32* pScore);
