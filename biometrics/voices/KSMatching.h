// How alike two spoken phrases are.

#pragma once

#include "biometrics/model/KSRecord.h"

// 2 for what chance gives, and up to some 3 for the same phrase by the same voice; 0 where there is nothing
// to compare. The scratch is for callers that compare more than once.
KResult KSMatchBinaryFeatures(const KSBinaryFeatures& gallery, const KSBinaryFeatures& probe,
                              KListOf<KInt32>* pScratch, KDouble* pSimilarity);
// 100 for equal directions, -100 for opposite ones.
KResult KSMatchEmbeddings(KInt32 count, const KSingle* arModelIvConst, const KSingle* arTestIvConst,
                          KDouble* pScore);

// How much of the phrase repeats itself, and how much does so backwards.
KResult KSBinarySelfSimilarity(KSBinaryFeatures* pFeatures);

// What the similarity of two records says, on the scale of all matching scores. Phrases of different numbers
// are not compared, and 0 fits all; who speaks is compared whatever is said.
KResult KSMatchRecords(HKSRecord hGalRecord, HKSRecord hProbeRecord, KListOf<KInt32>* pScratch,
                       KInt32* pScore);
