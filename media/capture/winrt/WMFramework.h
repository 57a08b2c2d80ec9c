// Finds cameras and microphones, and reads them as apps do that ask their user first.

#pragma once

#include "media/capture/KMediaFramework.h"
#include "media/capture/KMediaStreamReader.h"
#include "media/capture/winrt/WMWinRTEngine.h"

struct WMFramework final : KMediaFramework {
  KRef<WMWinRTEngine> engine;

  KResult GetSources(KMediaType mediaType, KUInt32 flags, HKMediaSource** parhSources,
                     KInt32* pSourceCount) override;
  KResult CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                       HKMediaReader* phReader) override;
};
K_DECLARE_TYPE(WMFramework);

KResult WMFrameworkCreate(HKMediaFramework* phFramework);  // NULL: one of the stack's libraries isn't there

struct WMDeviceSource final : KMediaStreamSource {
  WMPanel panel = WMPanel::Unknown;

  KResult OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) override;
};
using HKWMDeviceSource = WMDeviceSource*;
K_DECLARE_TYPE(WMDeviceSource);

KResult WMDeviceSourceCreate(const KText& id, const KText& displayName, WMPanel panel, KMediaType mediaTypes,
                             HKMediaSource* phSource);
