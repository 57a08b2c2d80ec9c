#pragma once

#include "media/image/KImageReader.h"

struct IHeadReader final : KImageReader {
  KResult ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) override;
};
K_DECLARE_TYPE(IHeadReader);
