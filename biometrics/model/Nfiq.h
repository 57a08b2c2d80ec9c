// NFIQ, the open fingerprint quality measure: its five classes and the scores that records keep for them.

#pragma once

#include <array>

#include "core/base/KEnum.h"

K_ENUM(NfiqQuality, "NFQ", Poor = 5, Fair = 4, Good = 3, VeryGood = 2, Excellent = 1, Unknown = 0);

inline constexpr KUInt16 nfiqVersion1 = 0x0100, nfiqVersion2 = 0x0200;       // major and minor
inline constexpr KUInt16 nfiq1VendorId = 0x000F, nfiq1AlgorithmId = 0x377D;  // of their quality blocks
inline constexpr KUInt16 nfiq2VendorId = 0x0101, nfiq2AlgorithmId = 0x0001;

KResult NfiqScoreToQuality(KUInt8 score, NfiqQuality* pNfiqQuality);
KResult NfiqQualityToScore(NfiqQuality nfiqQuality, KUInt8* pNfiq1);
KResult NfiqCheckVersion(KUInt16 nfiqVersion);
KResult NfiqScoreIsValid(KUInt16 nfiqVersion, KUInt8 score, KBoolean* pIsValid);

// The features that an NFIQ 2.0 score is made of, in the order in which they are computed: OclMu, OclSigma,
// LcsMu, LcsSigma, FdaMu, FdaSigma, RvuMu, RvuSigma, OflMu, OflSigma, Mu, Mmb, MinCnt, MinCom, MinMu, MinOcl,
// Area, CohSum, CohRel.
using Nfiq2Metrics = std::array<KSingle, 19>;
