// Images into records of irises, and out of them, as the format of the iris image wants it.

#pragma once

#include "media/image/KImage.h"
#include "standards/iso/irises/IIRecord.h"

// In 1.0, the image must be as large as the record says.
KResult IirIrisImageSetImage(HIirIrisImage hIrisImage, KUInt32 flags, HKImage hImage);
KResult IirIrisImageToKImage(HIirIrisImage hIrisImage, KUInt32 flags, HKImage* phImage);
