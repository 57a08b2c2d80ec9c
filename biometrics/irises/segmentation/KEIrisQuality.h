// How good an eye is as it is found: the shape of its edges, and how much texture can be seen between them.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "biometrics/irises/segmentation/KEIrisEye.h"

// The places of the measures among the values of KEIrisQualityAttributes. What is out of 100 follows what it
// is made from.
enum : KInt32 {
  keqDetection,
  keqDetectionScore,
  keqTexture,
  keqTextureScore,
  keqValidPart,
  keqValidScore,
  keqOuterRadius,
  keqOuterRadiusScore,  // in pixels, up to 253
  keqRatio,
  keqRatioScore,
  keqInnerDeviation,
  keqOuterDeviation = 12,
  keqOffset = 14,
  keqConcentricityScore,
  keqInnerWaves,
  keqOuterWaves = 18,
  keqInnerAllWaves = 20,
  keqInnerCircularityScore,
  keqOuterAllWaves,
  keqOuterCircularityScore,
  keqOverall = 25,
};

void KEIrisBoundaryQuality(const KEIrisEye& eye, KEIrisQualityAttributes* pQuality);
bool KEIrisBoundaryIsSound(const KEIrisQualityAttributes& quality);  // round enough, and one round the other

// The image has been smoothed a little: noise is no texture.
KResult KEIrisTextureQuality(const KFloatImage& image, HKImage hOcclusionMask, const KEIrisEye& eye,
                             KEIrisQualityAttributes* pQuality);
// Of an unwrapped iris. The mask has a byte for each pixel, without gaps, and anything but 0 covers it.
KResult KEIrisTextureMeasure(const KFloatImage& iris, const KUInt8* arMask, KSingle* pMedian,
                             KSingle* pValid);

KUInt8 KEIrisPercentOf(KSingle part);                          // 0 for a NaN
void KEIrisOverallQuality(KEIrisQualityAttributes* pQuality);  // what was not measured doesn't count
