#pragma once

#include "media/image/KImageWriter.h"

struct IHeadWriter final : KImageWriter {
  KResult Begin(KUInt32 flags) override;
  KResult PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags) override;
  KResult WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags) override;
};
K_DECLARE_TYPE(IHeadWriter);
