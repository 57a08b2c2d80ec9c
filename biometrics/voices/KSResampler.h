// Brings frames of sound to other rates: by leaving samples out where the ratio is whole, else by a curve
// through all of them.

#pragma once

#include "core/services/lists/KList.h"

struct KSResampler {
  static constexpr KInt32 lookahead = 2;  // samples that follow the frame

  struct Piece {  // of the curve, from one sample to the next
    KDouble a, b, c, d;
  };
  KListOf<Piece> pieces;
  KListOf<KDouble> factors, bends;  // of the equations, and what they give

  // `frameLength` samples and the lookahead become `count` values.
  template <class T>
  KResult Resample(const KInt16* arSamples, KInt32 frameLength, KInt32 count, T* arValues);

 private:
  KResult FitCurve(const KInt16* arSamples, KInt32 count);
};
