// One network that makes the image of a print binary and finds its cores and deltas.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "media/image/KImage.h"

// Ridges become 0, the rest 255. The points are added to the record, which counts them from where the image
// was cut out: cropX and cropY are pixels of the image.
KResult KFExtractDataNet(HKImage hImage, HKImage* phBinarizedImage, HKFRecord hRecord, bool singularPoints,
                         KInt32 cropX, KInt32 cropY);
