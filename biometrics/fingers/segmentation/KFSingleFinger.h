// Finds the one finger of an image by its ridges, and cuts it out.

#pragma once

#include "biometrics/fingers/segmentation/KFSegment.h"

// Looks at an 8-bit grey image of 500 pixels per inch and cuts from the source that it was made of. What lies
// around the finger becomes white. Without a finger the segment gets no image.
KResult KFSegmentSingleFinger(HKImage hImage500, HKImage hSource, HKFSegment hSegment);
