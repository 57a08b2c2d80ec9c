// What a network says of a print as a whole, kept in the record beside the minutiae.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "knet/KNet.h"
#include "media/image/KImage.h"

// Of an 8-bit grey image of a finger or a palm.
KResult KComputeFingerModelFeatures(HKImage hImage, HKFRecord hRecord, const KWChar* szModelId,
                                    KUInt16 modelVersion);

// What the network says of its input, in the form that records of all modalities keep.
KResult KModelCreateFeatures(HKNet hNet, HKBlob hInput, HKBuffer* phFeatures);
