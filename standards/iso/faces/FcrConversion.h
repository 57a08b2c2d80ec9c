// Records of faces in another edition. What that one lacks becomes the nearest that it has, or goes.

#pragma once

#include "standards/iso/faces/FCRecord.h"

KResult FCRecordConvert(HFCRecord hSrcRecord, KUInt32 flags, BdifStandard standard, KVersion version,
                        HFCRecord* phRecord);
KResult FcrFaceImageConvert(HFCRecord hRecord, HFcrFaceImage hSrcFaceImage, KUInt32 flags,
                            HFcrFaceImage* phFaceImage);  // for the record, which doesn't have it yet
