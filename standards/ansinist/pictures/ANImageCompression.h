// How the pictures of records are packed, and what their samples mean.

#pragma once

#include "core/object/KType.h"

K_ENUM(ANBinaryImageCompressionAlgorithm, "ANBICA", None = 0, Facsimile = 1, Vendor = 255);
K_ENUM(ANImageCompressionAlgorithm, "ANICA", Unspecified = -1, None = 0, WSQ_20 = 1, JPEG_B = 2, JPEG_L = 3,
       JP2 = 4, JP2_L = 5, PNG = 6, Vendor = 255);
K_ENUM(ANImageColorSpace, "ANICS", Unspecified = 0, Gray = 1, RGB = 2, sRGB = 3, YCC = 4, sYCC = 5,
       Unknown = 255);

// Whether a picture of that kind can be packed so.
bool ANImageCompressionIsCompatible(ANImageCompressionAlgorithm compression, KInt32 bitsPerPixel,
                                    ANImageColorSpace colorSpace);
