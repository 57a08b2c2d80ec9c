// Reads a source as fast as it is asked to; a file that is read as live plays in real time.

#pragma once

#include "media/capture/KMediaStreamReader.h"

struct MFReader final : KMediaStreamReader {
  bool isRewound = false;  // after the end of a stream: it plays again, but may still be started

  KResult ReportMissing(KMediaType mediaType) override;
  KResult FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted,
                     KInt32* pIndex) override;

  KResult SetCurrentMediaFormat(KMediaType mediaType, HKMediaFormat hMediaFormat) override;
  KResult SetPosition(KTimeSpan value) override;
  KResult Start() override;
};
K_DECLARE_TYPE(MFReader);

KResult MFReaderCreate(KMediaStreamSource* hSource, KMediaType mediaType, KUInt32 flags,
                       HKMediaReader* phReader);
