// Images turned by quarters and flipped.

#pragma once

#include "media/image/KImage.h"

// A new image, whose pixels stand as meant: its info asks for no further transform.
KResult KImageRotateFlip(HKImage hImage, KImageRotateFlipType rotateFlipType, HKImage* phResultImage);
// As its info says; the same image when nothing has to turn.
KResult KImageGetUpright(HKImage hImage, HKImage* phUpright);

KResult KImageFlipHorizontally(HKImage hImage);
KResult KImageFlipVertically(HKImage hImage);
KResult KImageFlipBoth(HKImage hImage);
