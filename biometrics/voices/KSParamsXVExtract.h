// Sound as the models of speakers hear it: 100 frames a second, and what their spectra make of them. The bins
// are 31.25 Hz apart at every rate.

#pragma once

#include "biometrics/voices/KSRobustVad.h"

struct KSParamsXVExtract {
  KInt32 sampleRate = 0, frameLength = 0, hop = 0, frameCount = 0;
  KListOf<KSingle> samples;
  KListOf<KSingle> cosines, sines;  // a row of frameLength for each bin

  bool IsWideband() const { return sampleRate >= 16000; }  // else the models for 16 kHz have nothing to hear
};

// The segments tell where the speech is, which sets how loud the rest is taken.
KResult KSParamsXVExtractPrepare(KInt32 sampleRate, std::span<const KInt16> samples,
                                 std::span<const KSSegment> segments, KSParamsXVExtract* pParams);

// The window is as long as a frame or longer; `filterbank` has a row of weights for each bin, `dctMatrix` one
// for each of the `count` cepstra. The first of these gives way to the logarithm of the frame's energy.
KResult KSComputeMfcc(const KSParamsXVExtract& params, KInt32 binCount, KInt32 count, const KSingle* arWindow,
                      const KSingle* arFilterbank, const KSingle* arDctMatrix, KListOf<KSingle>* pCepstra);

// How far each bin stands out of its frame.
KResult KSComputeNormalizedSpectrum16K(const KSParamsXVExtract& params, KListOf<KSingle>* pSpectra);
KResult KSComputeNormalizedSpectrum8K(const KSParamsXVExtract& params, KListOf<KSingle>* pSpectra);
constexpr KInt32 ksBinCount16K = 257, ksBinCount8K = 129;
