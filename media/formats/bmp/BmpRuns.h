// Run-length coded pixels of BMP files.

#pragma once

#include "media/formats/bmp/BmpHeader.h"
#include "media/image/KImage.h"

KResult BmpReadRuns(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage);
