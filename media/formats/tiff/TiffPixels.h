// The pixels of a TIFF image, from its strips or tiles. The info's layout is complete.

#pragma once

#include "media/formats/tiff/TiffInfo.h"
#include "media/formats/tiff/TiffReader.h"
#include "media/image/KImage.h"

// Whether the file can hold them, before there is memory for them.
KResult TiffCheckLength(HTiffReader hReader, const TiffInfo& info, KPixelFormat pixelFormat);
KResult TiffReadPixels(HTiffReader hReader, const TiffInfo& info, HKImage hImage);
