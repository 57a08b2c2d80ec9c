// Smooths rows and columns of numbers with weights that fall off exponentially to both sides, at the same
// cost for every width, and tells how they bend.

#pragma once

#include "core/services/lists/KList.h"

template <class T>
struct KSmoothExpoFilter {
  T decay = 0;                 // of the weights from one sample to the next
  T endSum = 0, endSlope = 0;  // what a line that goes on with its last sample adds up to
  T smooth[2] = {};            // weights of the sum, and of the sum by distance
  T bend[2] = {};
  KListOf<T> sums;  // room for the lines that are worked on
};

struct KSmoothExpo final : KObject {
  KDouble sigma = 0;  // 0: all results are 0
  KSmoothExpoFilter<KDouble> doubles;
  KSmoothExpoFilter<KSingle> singles;
};
using HKSmoothExpo = KSmoothExpo*;
K_DECLARE_TYPE(KSmoothExpo);

KResult KSmoothExpoCreate(HKSmoothExpo* phSmoothExpo);
KResult KSmoothExpoGetSigma(HKSmoothExpo hSmoothExpo, KDouble* pValue);
KResult KSmoothExpoSetSigma(HKSmoothExpo hSmoothExpo, KDouble value);

// Beyond its ends the line goes on with its last samples. One of the results may be left out, and each may
// replace the source.
KResult KSmoothExpoFilterSingle(HKSmoothExpo hSmoothExpo, KInt32 length, const KSingle* arSrc,
                                KSingle* arSmoothed, KSingle* arSecondDerivative);
KResult KSmoothExpoFilterDouble(HKSmoothExpo hSmoothExpo, KInt32 length, const KDouble* arSrc,
                                KDouble* arSmoothed, KDouble* arSecondDerivative);

// Rows and then columns, these with the same filter when hVertical is NULL.
KResult KSmoothExpoSmoothImage(HKSmoothExpo hHorizontal, HKSmoothExpo hVertical, KInt32 width, KInt32 height,
                               KSingle* arSrcImage);
