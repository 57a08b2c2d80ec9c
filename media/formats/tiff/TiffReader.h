// Reads the pages of a TIFF file, one after the other. There is no writer.

#pragma once

#include <set>

#include "core/services/streams/KBinaryReader.h"
#include "media/image/KImageReader.h"

enum : KUInt32 {                 // flags of a reading call
  tiffUndefinedPixels = 0x1,     // also takes pixels that are neither grey nor red, green and blue
  tiffUnknownTags = 0x00010000,  // keeps the tags that the info has no property for
};

struct TiffReader final : KImageReader {
  KRef<KBinaryReader> reader;  // in the byte order of the file
  KUInt32 nextDirectory = 0;   // the offset of the next page
  std::set<KUInt32> endings;   // offsets after which there is no page: 0, and those that were read

  KResult CanReadMoreFrames(KBoolean* pValue) override;
  KResult Open(KUInt32 flags) override;
  KResult ReadFrame(KUInt32 flags, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) override;

  KResult SetPosition(KUInt32 offset);  // as the file counts
};
using HTiffReader = TiffReader*;
K_DECLARE_TYPE(TiffReader);
