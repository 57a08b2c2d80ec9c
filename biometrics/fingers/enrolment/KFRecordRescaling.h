// Moves the features of records between resolutions. Where whole pixels can't say it exactly, what is lost
// may be spread at random, though always the same for the same print.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "media/image/KImage.h"

struct KFRescaling {
  KInt32 srcHorz = 500, srcVert = 500, dstHorz = 500, dstVert = 500;  // pixels per inch
  KInt32 offsetX = 0, offsetY = 0;                                    // added in the end

  // 0 rounds to the nearest. The others add a part of a pixel first: 1 and 2 one for all minutiae, 3 and 4
  // one for each, 5 to 8 the same to either side. Even modes take their seeds from the minutiae.
  KInt32 mode = 0;
  KUInt32 seedX = 0, seedY = 0;
};
KResult KFSubRecordRescale(HKFSubRecord hSubRecord, const KFRescaling& rescaling);
KResult KFRecordRescale(HKFRecord hRecord, const KFRescaling& rescaling);  // singular points are rounded

KResult KFRecordDropOutside(HKFRecord hRecord);  // features that its image can't show

KInt32 KFRandomNext(KUInt32* pState);  // 0 to 32767

// Seeds from the pixels of an 8-bit grey image, for an odd number of them.
KResult KFImageSeeds(HKImage hImage, KUInt32* arSeeds, KInt32 seedsCnt);
