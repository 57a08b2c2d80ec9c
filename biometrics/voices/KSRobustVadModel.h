// What the detector of speech among noise takes from its data file: how the bins of its spectra lie, how
// speech sounds over a long time, and which harmonics speak for a pitch.

#pragma once

#include "biometrics/voices/KSFft.h"
#include "core/services/streams/KBinaryReader.h"

struct KSBinSums {  // bins that are weighted sums of neighbouring ones of another spectrum
  KInt32 mostTerms;
  KListOf<KInt32> first, last;
  KListOf<KSingle> weights;  // mostTerms for each bin

  KSingle Get(const KSingle* arSource, KInt32 bin) const {
    KSingle sum = 0;
    for (KInt32 k = first[bin]; k <= last[bin]; k++)
      sum += arSource[k] * weights[bin * mostTerms + k - first[bin]];
    return sum;
  }
};

struct KSRobustVadModel final : KObject {
  static constexpr KInt32 binCount = 801;  // of both spectra
  static constexpr KInt32 fftSize = 4096, fftBinCount = fftSize / 2 + 1;
  static constexpr KInt32 firstPitch = 70, pitchCount = 330;       // logarithmic bins where a pitch may lie
  static constexpr KInt32 linearTerms = 8, logarithmicTerms = 11;  // at most, of each bin

  KSFft fft;
  KSBinSums linear{linearTerms};                         // of the bins of the FFT
  KSBinSums logarithmic{logarithmicTerms};               // of the linear ones
  KListOf<KSingle> frequencies, longTermTarget, scales;  // of the logarithmic bins
  KListOf<KSingle> harmonicFilter;                       // a row of binCount for each pitch
};
using HKSRobustVadModel = KSRobustVadModel*;
K_DECLARE_TYPE(KSRobustVadModel);

// For KDataFileManagerLoadRecordW.
KResult KSRobustVadModelLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSRobustVadModel* phModel);
