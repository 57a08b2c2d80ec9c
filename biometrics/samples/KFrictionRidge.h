// The image of a finger, of several fingers or of a palm, with what was found in it.

#pragma once

#include "biometrics/samples/KFAttributes.h"
#include "media/image/KImage.h"

struct KFrictionRidge : KBiometric {
  KSharedRef<KImage> image, binarizedImage, ridgeSkeletonImage;  // extraction replaces the latter two
  KFPosition position = KFPosition::Unknown;
  KFImpressionType impressionType = KFImpressionType::LiveScanPlain;
  KInt16 globalOrientation = -1;  // that the templates get; -1: unknown
  KListOf<KFPosition> possiblePositions;

  KResult ClearDerivedData() override;
};
using HKFrictionRidge = KFrictionRidge*;
K_DECLARE_TYPE(KFrictionRidge);

// A KFinger or a KPalm with the record as its template. There may be no image.
KResult KFrictionRidgeCreateFromRecord(HKImage hImage, HKFRecord hRecord, HKFrictionRidge* phFrictionRidge);

// What was found in the old image goes, unless more samples follow or the sample is updating.
KResult KFrictionRidgeGetImage(HKFrictionRidge hFrictionRidge, HKImage* phValue);
KResult KFrictionRidgeSetImage(HKFrictionRidge hFrictionRidge, HKImage hImage);
KResult KFrictionRidgeGetBinarizedImage(HKFrictionRidge hFrictionRidge, HKImage* phValue);
KResult KFrictionRidgeSetBinarizedImage(HKFrictionRidge hFrictionRidge, HKImage hImage);
KResult KFrictionRidgeGetRidgeSkeletonImage(HKFrictionRidge hFrictionRidge, HKImage* phValue);
KResult KFrictionRidgeSetRidgeSkeletonImage(HKFrictionRidge hFrictionRidge, HKImage hImage);

// The objects follow, or go when they can't.
KResult KFrictionRidgeGetPosition(HKFrictionRidge hFrictionRidge, KFPosition* pValue);
KResult KFrictionRidgeSetPosition(HKFrictionRidge hFrictionRidge, KFPosition value);
KResult KFrictionRidgeGetImpressionType(HKFrictionRidge hFrictionRidge, KFImpressionType* pValue);
KResult KFrictionRidgeSetImpressionType(HKFrictionRidge hFrictionRidge, KFImpressionType value);

K_DECLARE_SAMPLE_OBJECTS(KFrictionRidge, hFrictionRidge, KFAttributes);
K_DECLARE_POSSIBLE_POSITIONS(KFrictionRidge, hFrictionRidge);

// Whether each of them has a template.
KResult KFrictionRidgeAreReady(const HKFrictionRidge* arhSources, KInt32 sourceCount, KBoolean* pReady);
