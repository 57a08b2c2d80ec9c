#include "media/capture/directshow/DSFramework.h"

#include "core/object/KError.h"
#include "media/capture/KMediaLibraries.h"
#include "media/capture/directshow/DSMediaType.h"
#include "media/capture/directshow/DSReader.h"
#include "media/capture/directshow/DSRtspSourceFilter.h"

K_OBJECT_TYPE(DSFramework, KMediaFramework)
K_OBJECT_TYPE(DSDeviceSource, KMediaStreamSource)
K_OBJECT_TYPE(DSUrlSource, KMediaStreamSource)

KResult DSFrameworkCreate(HKMediaFramework* phFramework) {
  K_NOT_NULL(phFramework);
  *phFramework = nullptr;
  for (const char* library : {"avicap32.dll", "quartz.dll", "winMM.dll"})
    if (!KMediaLibraryIsThere(library)) return 0;
  KRef<DSFramework> framework;
  K_TRY(KCreate(framework.Out()));
  *phFramework = framework.Detach();
  return 0;
}

KResult DSFramework::GetSources(KMediaType mediaType, KUInt32, HKMediaSource** parhSources,
                                KInt32* pSourceCount) {
  std::vector<KRef<KMediaSource>> sources;
  for (const platform::DevicePointer& device : KCaptureDevicesGet(mediaType))
    K_TRY(DSDeviceSourceCreate(device->interfacePath, device->name, mediaType, sources.emplace_back().Out()));
  return KObjectsToArray(std::span(sources), parhSources, pSourceCount);
}

KResult DSFramework::CreateFileSource(HKString hFileName, KUInt32, HKMediaSource* phSource) {
  return DSUrlSourceCreate(hFileName, true, phSource);
}

KResult DSFramework::CreateUrlSource(HKString hUrl, KUInt32, HKMediaSource* phSource) {
  return DSUrlSourceCreate(hUrl, false, phSource);
}

KResult DSFramework::CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                                  HKMediaReader* phReader) {
  auto* source = dynamic_cast<KMediaStreamSource*>(hSource);
  K_VALID(source, hSource);
  return DSReaderCreate(source, mediaType, flags & 1, phReader);
}

KResult DSDeviceSourceCreate(const KText& id, const KText& displayName, KMediaType mediaTypes,
                             HKMediaSource* phSource) {
  return KMediaStreamSourceCreate<DSDeviceSource>(KMediaSourceInitDevice, phSource, mediaTypes, id,
                                                  displayName);
}

KResult DSUrlSourceCreate(const KText& name, KBoolean isFile, HKMediaSource* phSource) {
  return KMediaStreamSourceCreate<DSUrlSource>(isFile ? KMediaSourceInitFile : KMediaSourceInitUrl, phSource,
                                               name);
}

KResult DSDeviceSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  if (!KHas(mediaTypes, mediaType)) return 0;
  K_TRY(KCaptureDeviceOpen(id, pStream));
  for (KRef<KMediaFormat>& format : (*pStream)->formats) K_TRY(DSMediaTypeToFormat(&format));
  return 0;
}

KResult DSUrlSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  if (!KStringIsNullOrEmpty(url))
    return mediaType == KMediaType::Video ? DSRtspSourceFilterCreate(url, pStream) : KResult(0);
  K_TRY(KMediaStreamOpenFile(fileName, mediaType, pStream));
  return *pStream ? DSMediaTypeToFormat(&(*pStream)->format) : KResult(0);
}
