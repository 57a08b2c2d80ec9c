// Reads a camera or a microphone. Pictures of a tablet's camera are turned as the tablet is held.

#pragma once

#include "media/capture/winrt/WMFramework.h"

struct WMReader final : KMediaStreamReader {
  KRef<WMWinRTEngine> engine;
  bool isOnTablet = false;

  KResult ReportMissing(KMediaType mediaType) override;
  KResult ReportFailure(KResult result) override;
  KResult FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted,
                     KInt32* pIndex) override;

  KResult Close() override;
  KResult SetCurrentMediaFormat(KMediaType mediaType, HKMediaFormat hMediaFormat) override;
  KResult Start() override;
  KResult ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) override;
  KResult ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKSoundBuffer* phSoundBuffer) override;
  KResult Stop() override;
};
K_DECLARE_TYPE(WMReader);

KResult WMReaderCreate(HKWMWinRTEngine hEngine, HKWMDeviceSource hSource, KMediaType mediaType,
                       KBoolean isLive, HKMediaReader* phReader);
