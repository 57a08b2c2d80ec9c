#pragma once

#include "core/services/streams/KBinaryReader.h"
#include "media/image/KImageReader.h"

struct Jpeg2KReader final : KImageReader {
  KRef<KBinaryReader> reader;

  KResult Open(KUInt32 flags) override;
  KResult ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) override;
};
K_DECLARE_TYPE(Jpeg2KReader);
