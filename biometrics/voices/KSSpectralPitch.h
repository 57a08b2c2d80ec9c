// The pitch of a voice by its spectrum: how far apart are the peaks that stand in regular steps?

#pragma once

#include "biometrics/voices/KSSpacing.h"

struct KSSpectralPitch {
  KSingle prominence = 0;           // how far the spectrum must fall on both sides of a peak
  KInt32 harmonicLimit = 0;         // steps that count
  KInt32 binCount = 0;              // of the spectrum, half the transform's size
  KInt32 minBin = 0, maxBin = 0;    // of the steps that are tried
  KInt32 binCap = 0, widthCap = 0;  // no peak above, and none wider, is asked for

  KInt32 best = 0, secondary = 0;  // steps
  KSingle bestScore = 0, secondaryScore = 0;
  KSingle quality = 0;                          // how well the peaks fit the best step, 0 to 1
  KSingle pitchBin = 0, secondaryPitchBin = 0;  // the steps as fractions of bins
  KSingle highBandLevel = 0;                    // decibels

  KListOf<KSingle> levels, smoothed;
  KListOf<KInt32> widths;         // of the peak at each bin; 0: there is none
  KListOf<KInt32> limits;         // for each width, and then for each step, the last bin that counts
  KListOf<KInt32> counts, peaks;  // for each step, the bins of the peaks that are as wide as it
  KListOf<KSingle> scores, sums;

  KResult Init(KInt32 newHarmonicLimit, KInt32 newBinCount, KInt32 newMinBin, KInt32 newMaxBin,
               KSingle newProminence);
  void Reset();
  void Process(const KDouble* re, const KDouble* im);  // bins 0 to binCount, that one included

 private:
  void TakeLevels(const KDouble* re, const KDouble* im);
  void Smooth();
  void FindPeaks();
  KInt32 GetPeakWidth(KInt32 bin) const;
  void SpreadLimits();
  void ScoreSteps();
  void ChooseSteps();
  KSingle GetSpacing(KInt32 step);
  KInt32* PeaksOf(KInt32 step) const { return peaks.begin() + step * binCount; }
};
