// What a TIFF file says of one of its images.

#pragma once

#include "media/formats/tiff/TiffTags.h"
#include "media/image/KImageInfo.h"

struct TiffInfo final : KImageInfo {
  TiffTags tags;

  KResult Init() override;
  KResult Clone(HKObject* phClone) override;
};
using HTiffInfo = TiffInfo*;
K_DECLARE_TYPE(TiffInfo);
