// Networks that see a print through a square window, and give a few values for all of it.

#pragma once

#include "knet/KBlob.h"
#include "media/image/KImage.h"

struct KFWindowModel {
  const KWChar* id;
  KUInt16 version;
  const KWChar* missing;      // the message without it
  KInt32 resolution, length;  // of the window
  KSizeType outputCount;
};
KResult KFRunWindowModel(const KFWindowModel& model, HKImage hImage, HKBlob* phOutput);
