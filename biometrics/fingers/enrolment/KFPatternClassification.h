// Tells arches, loops and whorls apart.

#pragma once

#include "biometrics/model/KFPosition.h"
#include "media/image/KImage.h"

// Of an 8-bit grey image: PlainArch, TentedArch, RightSlantLoop, LeftSlantLoop or Whorl, with a confidence
// from 0 to 100.
KResult KFingerDeterminePatternClass(HKImage hImage, KFPatternClass* pPatternClass, KUInt8* pConfidence);
