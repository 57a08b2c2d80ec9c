#pragma once

#include "core/services/streams/KBinaryReader.h"
#include "media/image/KImageReader.h"

struct BmpReader final : KImageReader {
  KRef<KBinaryReader> reader;

  KResult Open(KUInt32 flags) override;
  KResult ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) override;
};
K_DECLARE_TYPE(BmpReader);

// A bitmap in memory: its information header with what belongs to it, and its pixels, which may be left out.
KResult KImageCreateFromBitmapInfo(const void* pBitmapInfo, KSizeType bitmapInfoSize, const void* pBits,
                                   KSizeType bitsSize, KUInt32 flags, HKImage* phImage);
