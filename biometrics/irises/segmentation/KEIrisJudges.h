// The two networks that judge whether a place in an image shows an eye, trained on drawn ones.

#pragma once

#include "biometrics/irises/segmentation/KEIrisDetectionConfidence.h"

struct KEIrisJudgeWeights {  // of the few hidden units that are used
  static constexpr KInt32 hiddenCount = 4;

  KSingle unit;  // of the weights
  KSingle biases[hiddenCount], outputs[hiddenCount], outputBias;
  signed char weights[hiddenCount][KFhog::featureCount];
};

const KEIrisConfidenceNets& KEIrisJudges();
