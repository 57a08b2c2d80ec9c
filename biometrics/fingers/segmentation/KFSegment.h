// A finger that segmentation was asked for: whether it was found, where, and its picture.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KFPosition.h"
#include "core/object/KRect.h"
#include "core/services/lists/KList.h"
#include "media/image/KImage.h"

struct KFSegment final : KObject {
  KPoint corners[4];  // of its rectangle in the source, clockwise from the top left one before it was turned
  KFPosition position = KFPosition::Unknown;
  KBiometricStatus status = KBiometricStatus::None;       // Ok, ObjectMissing or ObjectNotFound
  KBiometricStatus checkStatus = KBiometricStatus::None;  // what looks wrong about its place or its size
  KListOf<KFPosition> possiblePositions;                  // of an unknown position
  KRef<KImage> image;                                     // NULL until it was found
  KPoint center;
  KDouble rotation = 0;  // of the finger's axis, in radians
  KSize size;            // the height runs along the finger
};
using HKFSegment = KFSegment*;
K_DECLARE_TYPE(KFSegment);

KResult KFSegmentGetPosition(HKFSegment hSegment, KFPosition* pValue);
KResult KFSegmentGetStatus(HKFSegment hSegment, KBiometricStatus* pValue);
KResult KFSegmentGetPossiblePositions(HKFSegment hSegment, KFPosition* arValue, KInt32 valueLength);
KResult KFSegmentGetBoundingRect(HKFSegment hSegment, KRect* pValue);  // before it is turned
KResult KFSegmentGetRotation(HKFSegment hSegment, KDouble* pValue);
KResult KFSegmentGetOrigin(HKFSegment hSegment, KPoint* pValue);  // the first corner

// The picture as it was cut out, or what the source shows there. Without a finger it is one white pixel.
KResult KFSegmentGetImage(HKImage hImage, KUInt32 reserved, HKFSegment hSegment, HKImage* phImage);
KResult KFSegmentCropImage(HKImage hImage, KUInt32 reserved, HKFSegment hSegment, HKImage* phImage);
