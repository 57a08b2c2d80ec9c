// An image at one of the engine's resolutions, and what its ridges look like there.

#pragma once

#include "biometrics/fingers/extraction/KFSkeleton.h"
#include "biometrics/fingers/pixels/KRowImageArea.h"
#include "biometrics/model/KFSubRecord.h"

struct KFScale {
  KInt32 resolution = 500, vertResolution = 500;
  // Whether minutiae are sought. They need a better binary image than the length and the count of ridges.
  bool isForMinutiae = false;
  KFWorkImage source;     // grey, with the contrast that the scanner gave it
  KFWorkImage image;      // the same, or stretched; only its ridges are left afterwards
  KFWorkImage direction;  // of the ridges; background is marked
  KFWorkImage coherence;  // how clear the direction is
  KFWorkImage density;    // of the ridges' edges
  KFWorkImage binary;     // black ridges
  KRowImageArea area;     // around the finger
  KInt32 clarity = 0;     // of the ridges' direction, in percent; 0: there are none
  KInt32 score = 0;       // length of the ridges that reach the limit
};

// Fills all from the direction on; the caller gives the rest. Sides have at least 32 pixels.
KResult KFProcessScale(KInt32 longLineLength, KFScale* pScale);

// The lines of its ridges or valleys.
KResult KFMakeScaleSkeleton(const KFScale& scale, bool showsValleys, KFSkeleton* pSkeleton);

// The minutiae of the ridges and those of the valleys, each with the ridge ends of the other one.
KResult KFExtractScaleMinutiae(const KFScale& scale, HKFSubRecord hSubRecord,
                               HKFSubRecord hInvertedSubRecord);
