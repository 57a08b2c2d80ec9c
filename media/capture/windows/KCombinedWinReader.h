// A reader of the stack that can open the source.

#pragma once

#include "media/capture/windows/WindowsMediaSource.h"

struct KCombinedWinReader final : KMediaReader {
  KRef<KMediaReader> base;  // does all the work

  KResult GetMediaFormats(KMediaType type, HKMediaFormat** parhMediaFormats, KInt32* pFormatCount) override;
  KResult GetCurrentMediaFormat(KMediaType type, HKMediaFormat* phMediaFormat) override;
  KResult SetCurrentMediaFormat(KMediaType type, HKMediaFormat hMediaFormat) override;
  KResult GetLength(KTimeSpan* pValue) override;
  KResult GetPosition(KTimeSpan* pValue) override;
  KResult SetPosition(KTimeSpan value) override;
  KResult Start() override;
  KResult ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) override;
  KResult ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKSoundBuffer* phSoundBuffer) override;
  KResult Stop() override;
  KResult Pause() override;
  KResult GetState(KMediaState* pValue) override;
};
K_DECLARE_TYPE(KCombinedWinReader);

KResult KCombinedWinReaderCreate(HKWindowsMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                                 HKMediaReader* phReader);
