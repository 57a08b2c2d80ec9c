// What a network says of an iris as a whole, kept in the record beside its code.

#pragma once

#include "biometrics/model/KERecord.h"

// Of a normalised iris, whose rows follow each other without gaps.
KResult KEIrisAddFeatureBlock(const KUInt16* arSamples, KInt32 width, KInt32 height, HKERecord hRecord,
                              const KWChar* szId, KUInt16 version);
