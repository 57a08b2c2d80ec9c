// How much what was found looks like an eye, as two small networks see it.

#pragma once

#include "biometrics/irises/images/KFhogFeatures.h"
#include "biometrics/irises/segmentation/KEIrisEye.h"
#include "biometrics/irises/segmentation/KEIrisParams.h"

struct KEIrisConfidenceNet {  // with one hidden layer; gives how much it is an eye, and how much it is none
  static constexpr KInt32 hiddenCount = 50;

  KFhogVector lowest, scales;  // features x become (x - lowest) * scale - 1
  std::array<KFhogVector, hiddenCount> weights;
  std::array<KSingle, hiddenCount> biases;
  std::array<std::array<KSingle, hiddenCount>, 2> outputWeights;
  std::array<KSingle, 2> outputBiases;
};
struct KEIrisConfidenceNets {
  KEIrisConfidenceNet a, b;
};

// Of a box in the smoothed image; one that is outside or has no whole pixel has 0.
KResult KEIrisDetectionConfidence(const KFloatImage& image, const KEIrisSegmentParams& params,
                                  const KRectF& box, const KEIrisConfidenceNets& nets,
                                  KEIrisQualityAttributes* pQuality, KUInt8* pDetectionConfidence);

// The patch that they look at: columns of the image are its rows.
KResult KEIrisEyePatch(const KFloatImage& image, const KRectF& box, KFloatImage* pPatch);
KResult KEIrisPatchNormalize(const KFloatImage& patch, KFloatImage* pResult);
KUInt8 KEIrisConfidenceScore(const KFhogVector& features, const KEIrisConfidenceNets& nets);
bool KEIrisBoxMeetsImage(const KRectF& box, KInt32 width, KInt32 height);
