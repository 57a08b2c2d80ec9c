// The last four seconds of a signal from a stream of images, and how alike two of them swing.

#pragma once

#include "biometrics/faces/liveness/KLEvenSampler.h"
#include "biometrics/faces/liveness/KLHistory.h"

struct KLSignalWindow {
  static constexpr KInt32 capacity = 40, groupLength = 5;
  static constexpr KSingle samplesPerSecond = 10;
  using Signal = KLHistory<KSingle, capacity>;

  Signal samples;

  bool Step(KSingle value, KSingle seconds);  // since the value before; true: there are new samples

 private:
  KLEvenSampler sampler{1 / (samplesPerSecond * groupLength)};
  KSingle groupSum = 0;
  KInt32 groupCount = 0;
};
using KLSignal = KLSignalWindow::Signal;

KLSignal KLSmoothSignal(const KLSignal& signal);  // the mean of each sample and those beside it
KLSignal KLAutocorrelation(const KLSignal& signal);
KSingle KLCovariance(const KLSignal& a, const KLSignal& b);
KSingle KLCorrelation(const KLSignal& a, const KLSignal& b);  // 0 where one of them is constant
KSingle KLAmplitude(const KLSignal& signal);                  // how far it swings below 0
