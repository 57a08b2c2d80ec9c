#include "media/capture/mediafoundation/MFFramework.h"

#include "core/object/KError.h"
#include "media/capture/KCaptureDevice.h"
#include "media/capture/KMediaLibraries.h"
#include "media/capture/mediafoundation/MFReader.h"
#include "media/capture/mediafoundation/MFRtspMediaSource.h"

K_OBJECT_TYPE(MFFramework, KMediaFramework)
K_OBJECT_TYPE(MFDeviceSource, KMediaStreamSource)
K_OBJECT_TYPE(MFFileSource, KMediaStreamSource)
K_OBJECT_TYPE(MFUrlSource, KMediaStreamSource)

KResult MFFrameworkCreate(HKMediaFramework* phFramework) {
  K_NOT_NULL(phFramework);
  *phFramework = nullptr;
  if (!KMediaLibraryIsThere("mfplat.dll")) return 0;
  KRef<MFFramework> framework;
  K_TRY(KCreate(framework.Out()));
  *phFramework = framework.Detach();
  return 0;
}

KResult MFFramework::GetSources(KMediaType mediaType, KUInt32, HKMediaSource** parhSources,
                                KInt32* pSourceCount) {
  constexpr std::string_view tuner = " BDA ";  // of television, not a camera
  std::vector<KRef<KMediaSource>> sources;
  for (const platform::DevicePointer& device : KCaptureDevicesGet(mediaType))
    if (device->name.find(tuner) == device->name.npos)
      K_TRY(
          MFDeviceSourceCreate(device->interfacePath, device->name, mediaType, sources.emplace_back().Out()));
  return KObjectsToArray(std::span(sources), parhSources, pSourceCount);
}

KResult MFFramework::CreateFileSource(HKString hFileName, KUInt32, HKMediaSource* phSource) {
  return MFFileSourceCreate(hFileName, phSource);
}

KResult MFFramework::CreateUrlSource(HKString hUrl, KUInt32, HKMediaSource* phSource) {
  return MFUrlSourceCreate(hUrl, phSource);
}

KResult MFFramework::CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                                  HKMediaReader* phReader) {
  auto* source = dynamic_cast<KMediaStreamSource*>(hSource);
  K_VALID(source, hSource);
  return MFReaderCreate(source, mediaType, flags, phReader);
}

KResult MFDeviceSourceCreate(const KText& id, const KText& displayName, KMediaType mediaType,
                             HKMediaSource* phSource) {
  return KMediaStreamSourceCreate<MFDeviceSource>(KMediaSourceInitDevice, phSource, mediaType, id,
                                                  displayName);
}

KResult MFFileSourceCreate(const KText& fileName, HKMediaSource* phSource) {
  return KMediaStreamSourceCreate<MFFileSource>(KMediaSourceInitFile, phSource, fileName);
}

KResult MFUrlSourceCreate(const KText& url, HKMediaSource* phSource) {
  return KMediaStreamSourceCreate<MFUrlSource>(KMediaSourceInitUrl, phSource, url);
}

KResult MFDeviceSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  if (!KHas(mediaTypes, mediaType)) return 0;
  return KCaptureDeviceOpen(id, pStream);
}

KResult MFFileSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  const KResult result = KMediaStreamOpenFile(fileName, mediaType, pStream);
  return result == keExternal
             ? KErrorReportN(keNotSupported, "The byte stream type of the given URL is unsupported.", nullptr,
                             0, nullptr, kefKeepPrevious)
             : result;
}

KResult MFUrlSource::OpenStream(KMediaType mediaType, std::unique_ptr<KMediaStream>* pStream) {
  return mediaType == KMediaType::Video ? MFRtspMediaSourceCreate(url, pStream) : KResult(0);
}
