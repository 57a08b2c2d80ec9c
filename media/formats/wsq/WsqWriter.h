#pragma once

#include "core/services/streams/KBinaryWriter.h"
#include "media/image/KImageWriter.h"

struct WsqWriter final : KImageWriter {
  KRef<KBinaryWriter> writer;

  KResult Begin(KUInt32 flags) override;
  KResult PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags) override;
  KResult WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 flags) override;
};
K_DECLARE_TYPE(WsqWriter);
