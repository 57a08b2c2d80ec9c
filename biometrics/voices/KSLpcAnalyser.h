// The shape of a frame's spectrum as a few numbers, its cepstrum, by linear prediction.

#pragma once

#include "core/services/lists/KList.h"

struct KSLpcAnalyser {
  static constexpr KInt32 order = 24;

  // Without warping frames are taken as they are. With it, they fade in and out, and low frequencies spread.
  KDouble warping = 0;

  // As many numbers as the order. Silent and unpredictable frames have none.
  KResult GetCepstrum(std::span<const KDouble> samples, KDouble* arCepstrum, bool* pHasResult);

 private:
  KListOf<KDouble> window, frame;

  KResult TakeFrame(std::span<const KDouble> samples);
};
