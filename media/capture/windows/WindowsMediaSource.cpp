#include "media/capture/windows/WindowsMediaSource.h"

#include "core/object/KError.h"

static constexpr KMethod constructors[] = {KMethodOf<WindowsMediaSourceCreate>(u"WindowsMediaSourceCreate")};

K_OBJECT_TYPE(WindowsMediaSource, KMediaSource, .constructors = constructors)

KResult WindowsMediaSourceCreate(HKMediaSource hPrimarySource, HKMediaFramework hFramework,
                                 HKWindowsMediaSource* phSource) {
  K_NOT_NULL(hPrimarySource);
  K_NOT_NULL(hFramework);
  K_NOT_NULL(phSource);
  KRef<WindowsMediaSource> source;
  K_TRY(KCreate(source.Out()));
  source->primary = {KRef<KMediaSource>(hPrimarySource), KRef<KMediaFramework>(hFramework)};
  *phSource = source.Detach();
  return 0;
}

KResult WindowsMediaSourceSetSecondarySource(HKWindowsMediaSource hSource, HKMediaSource hSecondarySource,
                                             HKMediaFramework hFramework) {
  K_NOT_NULL(hSource);
  if (hSource->secondary.source) return KErrorReportW(keInvalidOperation, u"Secondary source is already set");
  hSource->secondary = {KRef<KMediaSource>(hSecondarySource), KRef<KMediaFramework>(hFramework)};
  return 0;
}

KResult WindowsMediaSource::GetFormats(KMediaType mediaType, HKMediaFormat** parhFormats,
                                       KInt32* pFormatCount) {
  return KMediaSourceGetFormats(primary.source, mediaType, parhFormats, pFormatCount);
}
KResult WindowsMediaSource::GetId(HKString* phValue) { return KMediaSourceGetId(primary.source, phValue); }
KResult WindowsMediaSource::GetDisplayName(HKString* phValue) {
  return KMediaSourceGetDisplayName(primary.source, phValue);
}
