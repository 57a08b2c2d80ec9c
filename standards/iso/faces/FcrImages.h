// Images into records of faces, and out of them.

#pragma once

#include "media/image/KImage.h"
#include "standards/iso/faces/FCRecord.h"

// As the face's types of picture and of data want it. The image must be one that the record can tell of.
KResult FcrFaceImageSetImage(HFcrFaceImage hFaceImage, KUInt32 flags, HKImage hImage);
KResult FcrFaceImageToKImage(HFcrFaceImage hFaceImage, KUInt32 flags, HKImage* phImage);

KResult FCRecordAddFaceImageFromImage(HFCRecord hRecord, FcrFaceImageType faceImageType,
                                      FcrImageDataType imageDataType, HKImage hImage, KUInt32 flags,
                                      HFcrFaceImage* phFaceImage);
KResult FCRecordCreateFromImage(HKImage hImage, FcrFaceImageType faceImageType,
                                FcrImageDataType imageDataType, KUInt32 flags, BdifStandard standard,
                                KVersion version, HFCRecord* phRecord);
