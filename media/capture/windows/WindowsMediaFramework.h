// Chooses among the media stacks that the machine has. The flags of its sources say what the caller wants.

#pragma once

#include "media/capture/KMediaFramework.h"

enum : KUInt32 {
  kwmNoDirectShow = 0x1,
  kwmNoMediaFoundation = 0x2,
  kwmDirectShowFirst = 0x4,  // else Media Foundation reads what both can
  kwmNoVlc = 0x20,
  kwmVlcFirst = 0x100,  // of files; addresses go to libVLC anyway, but for those of RTSP, which it can't read
};

struct WindowsMediaFramework final : KMediaFramework {
  KRef<KMediaFramework> windowsRuntime, directShow, mediaFoundation, vlc;  // NULL: the machine hasn't got it

  KResult GetSources(KMediaType mediaType, KUInt32 flags, HKMediaSource** parhSources,
                     KInt32* pSourceCount) override;  // those of the first stack
  KResult CreateFileSource(HKString hFileName, KUInt32 flags, HKMediaSource* phSource) override;
  KResult CreateUrlSource(HKString hUrl, KUInt32 flags, HKMediaSource* phSource) override;
  KResult CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                       HKMediaReader* phReader) override;
};
K_DECLARE_TYPE(WindowsMediaFramework);

KResult WindowsMediaFrameworkCreate(HKMediaFramework* phFramework);  // NULL: the machine has no stack
