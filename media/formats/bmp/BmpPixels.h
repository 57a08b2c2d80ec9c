// The pixels of a BMP file, read from where the stream stands into an image of the header's pixel format.

#pragma once

#include "media/formats/bmp/BmpHeader.h"
#include "media/image/KImage.h"

KResult BmpReadPixels(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage);
