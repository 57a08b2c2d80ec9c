#include "media/capture/winrt/WMFramework.h"

#include "core/object/KError.h"
#include "media/capture/KMediaLibraries.h"
#include "media/capture/winrt/WMReader.h"

K_OBJECT_TYPE(WMFramework, KMediaFramework)
K_OBJECT_TYPE(WMDeviceSource, KMediaStreamSource)

KResult WMFrameworkCreate(HKMediaFramework* phFramework) {
  K_NOT_NULL(phFramework);
  *phFramework = nullptr;
  for (const char* library : {"combase.dll", "mfplat.dll"})
    if (!KMediaLibraryIsThere(library)) return 0;
  KRef<WMFramework> framework;
  K_TRY(KCreate(framework.Out()));
  K_TRY(WMWinRTEngineCreate(framework->engine.Out()));
  *phFramework = framework.Detach();
  return 0;
}

KResult WMFramework::GetSources(KMediaType mediaType, KUInt32, HKMediaSource** parhSources,
                                KInt32* pSourceCount) {
  const WMPanel panel = WMMachineGet().panel;
  std::vector<KRef<KMediaSource>> sources;
  for (const platform::DevicePointer& device : KCaptureDevicesGet(mediaType))
    K_TRY(WMDeviceSourceCreate(device->interfacePath, device->name, panel, mediaType,
                               sources.emplace_back().Out()));
  return KObjectsToArray(std::span(sources), parhSources, pSourceCount);
}

KResult WMFramework::CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                                  HKMediaReader* phReader) {
  auto* source = dynamic_cast<HKWMDeviceSource>(hSource);
  K_VALID(source, hSource);
  return WMReaderCreate(engine, source, mediaType, flags & 1, phReader);
}

KResult WMDeviceSourceCreate(const KText& id, const KText& displayName, WMPanel panel, KMediaType mediaTypes,
                             HKMediaSource* phSource) {
  K_TRY(KMediaStreamSourceCreate<WMDeviceSource>(KMediaSourceInitDevice, phSource, mediaTypes, id,
                                                 displayName));
  static_cast<HKWMDeviceSource>(*phSource)->panel = panel;
  return 0;
}

KResult WMDeviceSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  if (!KHas(mediaTypes, mediaType)) return 0;
  K_TRY(WMMachineCheckConsent());
  return KCaptureDeviceOpen(id, pStream);
}
