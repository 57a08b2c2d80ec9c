// Plays files and streams through libVLC, where that is installed.

#pragma once

#include "core/object/KArray.h"
#include "media/capture/KMediaFramework.h"
#include "media/capture/LibVlc.h"
#include "platform/Thread.h"

struct VlcFramework final : KMediaFramework {
  KRef<KDynamicBindings> bindings;
  LibVlc vlc = {};
  libvlc_instance_t* instance = nullptr;
  const platform::HomeProcess process;

  KResult Close() override;
  KResult GetSources(KMediaType mediaType, KUInt32 flags, HKMediaSource** parhSources,
                     KInt32* pSourceCount) override;  // none: libVLC has no devices to offer
  KResult CreateFileSource(HKString hFileName, KUInt32 flags, HKMediaSource* phSource) override;
  KResult CreateUrlSource(HKString hUrl, KUInt32 flags, HKMediaSource* phSource) override;
  KResult CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                       HKMediaReader* phReader) override;
};
using HKVlcFramework = VlcFramework*;
K_DECLARE_TYPE(VlcFramework);

KResult VlcFrameworkCreate(HKMediaFramework* phFramework);  // NULL: libVLC isn't there

// Texts that libVLC gets as arguments the next time that a framework is created. It forgets them at its end.
KResult VlcFrameworkSetInitParameter(HKArray hValue);

// Each reader opens what it reads anew.
struct VlcSource : KMediaSourceBase {
  KRef<VlcFramework> framework;

  virtual KResult CreateMedia(libvlc_media_t** ppMedia) = 0;
};
K_DECLARE_TYPE(VlcSource);
struct VlcFileSource final : VlcSource {
  KResult CreateMedia(libvlc_media_t** ppMedia) override;
};
K_DECLARE_TYPE(VlcFileSource);
struct VlcUrlSource final : VlcSource {
  KResult CreateMedia(libvlc_media_t** ppMedia) override;
};
K_DECLARE_TYPE(VlcUrlSource);
