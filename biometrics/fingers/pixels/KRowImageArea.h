// The part of a work image that the engine's extraction looks at. Filters with windows work on a rectangle of
// whole blocks, the others row by row on the columns around the finger.

#pragma once

#include "biometrics/fingers/pixels/KFWorkImage.h"
#include "core/object/KRect.h"
#include "core/services/lists/KList.h"

struct KFColumns {
  KInt32 first, end;
};

struct KFBand {
  KInt32 first = 0, end = 0;   // rows
  KListOf<KFColumns> columns;  // of each row of the image
};

struct KRowImageArea {
  KRect box;
  KFBand band;

  KFPart Of(KFWorkImage& image) const { return {image[box.y] + box.x, image.Width(), box.width, box.height}; }
  KFConstPart Of(const KFWorkImage& image) const {
    return {image[box.y] + box.x, image.Width(), box.width, box.height};
  }
};
using KFRegionBounds = KRowImageArea;

KResult KFRegionBoundsInit(KInt32 width, KInt32 height, KRowImageArea* pRegion);  // the whole image

// What the highest bit of a mask leaves, with a margin of a block's size.
KResult KFRegionBoundsFromMask(const KFWorkImage& mask, KRowImageArea* pRegion);
