// What one media stack can read, and maybe a second one when the first one fails.

#pragma once

#include "media/capture/KMediaFramework.h"

struct WindowsMediaSource final : KMediaSource {
  struct Choice {
    KRef<KMediaSource> source;
    KRef<KMediaFramework> framework;  // which reads it
  };
  Choice primary, secondary;  // the latter may be empty

  KResult GetFormats(KMediaType mediaType, HKMediaFormat** parhFormats, KInt32* pFormatCount) override;
  KResult GetId(HKString* phValue) override;
  KResult GetDisplayName(HKString* phValue) override;
};
using HKWindowsMediaSource = WindowsMediaSource*;
K_DECLARE_TYPE(WindowsMediaSource);

KResult WindowsMediaSourceCreate(HKMediaSource hPrimarySource, HKMediaFramework hFramework,
                                 HKWindowsMediaSource* phSource);
KResult WindowsMediaSourceSetSecondarySource(HKWindowsMediaSource hSource, HKMediaSource hSecondarySource,
                                             HKMediaFramework hFramework);  // once
