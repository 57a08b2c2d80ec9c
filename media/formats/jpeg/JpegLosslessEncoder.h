#pragma once

#include "core/services/streams/KStream.h"
#include "media/image/KImage.h"

// A lossless JPEG file as fingerprint programs expect it: with a scan for each channel and a comment that
// describes the image.
KResult JpegWriteLossless(HKStream hStream, HKImage hImage);
