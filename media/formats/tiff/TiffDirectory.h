// A page of a TIFF file without its pixels: the directory that lists its tags.

#pragma once

#include "media/formats/tiff/TiffInfo.h"
#include "media/formats/tiff/TiffReader.h"

// From its first entry to the last. Tags that make no sense are an error only to who wants the pixels.
KResult TiffReadDirectory(HTiffReader hReader, KUInt32 flags, KBoolean isForPixels, HTiffInfo hInfo);
