// The average of the last 2n + 1 values, weighted by a raised cosine, at the same cost for every n.

#pragma once

#include "core/services/lists/KList.h"

struct KSHannSmoother {
  KInt32 halfLength = 0;  // n: the average lies so many values back
  KInt32 position = 0;    // of the oldest value
  KDouble cosine = 0, sine = 0;
  KDouble real = 0, imaginary = 0;  // the first harmonic of what the ring holds
  KDouble sum = 0;
  KListOf<KDouble> ring;  // the values, each divided by 2n

  KResult Init(KInt32 n);
  void Reset();
  KDouble Process(KDouble value);
};
