// A fingerprint with its minutiae drawn on it: red boxes where ridges end, blue ones where they fork, and
// green ones at cores and deltas.

#pragma once

#include "biometrics/model/KFRecord.h"
#include "media/image/KImage.h"

KResult KPrintPictureSave(HKImage hImage, HKFRecord hRecord, const KText& fileName);
KResult KPrintImageSave(HKImage hImage, const KText& fileName);  // as PNG
