// The pixel format of the image that a TIFF file becomes.

#pragma once

#include "media/formats/tiff/TiffInfo.h"
#include "media/image/KPixelFormat.h"

KResult TiffPixelFormatFromInfo(HTiffInfo hInfo, KUInt32 flags, KPixelFormat* pPixelFormat);
