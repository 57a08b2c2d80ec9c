// Reads a source as fast as it is asked to. What is read as live comes in real time, and samples that nobody
// reads are lost.

#pragma once

#include "media/capture/KMediaStreamReader.h"

struct DSReader final : KMediaStreamReader {
  KResult ReportMissing(KMediaType mediaType) override;
  KResult FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted,
                     KInt32* pIndex) override;
  KTimeSpan TakeStartPosition() override;

  KResult SetCurrentMediaFormat(KMediaType mediaType, HKMediaFormat hMediaFormat) override;
  KResult GetPosition(KTimeSpan* pValue) override;
  KResult SetPosition(KTimeSpan value) override;
  KResult Start() override;
  KResult Stop() override;
};
K_DECLARE_TYPE(DSReader);

KResult DSReaderCreate(KMediaStreamSource* hSource, KMediaType mediaTypes, KBoolean isLive,
                       HKMediaReader* phReader);
