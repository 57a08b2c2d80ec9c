// What a network says of a print as a whole, kept in the record beside the minutiae.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "media/image/KImage.h"

// Of an 8-bit grey image of a finger or a palm.
KResult KComputeFingerModelFeatures(HKImage hImage, HKFRecord hRecord, const KWChar* szModelId,
                                    KUInt16 modelVersion);
