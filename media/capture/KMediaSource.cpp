#include "media/capture/KMediaSource.h"

#include "core/object/KError.h"
#include "media/capture/KMediaFramework.h"

static constexpr KMember properties[] = {
    KPropertyOf<KMediaSourceGetId>(u"Id"),
    KPropertyOf<KMediaSourceGetDisplayName>(u"DisplayName"),
    KPropertyOf<KMediaSourceGetMediaType>(u"MediaType"),
};

K_OBJECT_TYPE(KMediaSource, KObject, .properties = properties)
K_OBJECT_TYPE(KMediaSourceBase, KMediaSource, .attributes = KAttributes::Public | KAttributes::Abstract)

KResult KMediaSource::GetFormats(KMediaType, HKMediaFormat**, KInt32*) {
  return KErrorReportW(keNotImplemented);
}

KResult KMediaSourceBase::GetId(HKString* phValue) { return KStringGet(id, phValue); }
KResult KMediaSourceBase::GetDisplayName(HKString* phValue) { return KStringGet(displayName, phValue); }

KResult KMediaSourceCreateFromFile(const KText& fileName, KUInt32 flags, HKMediaSource* phSource) {
  if (phSource) *phSource = nullptr;
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(fileName), u"hFileName", keArgument, "is NULL or an empty string");
  K_NOT_NULL(phSource);
  KRef<KMediaFramework> framework;
  K_TRY(KMediaFrameworkGetAvailable(framework.Out()));
  return KMediaFrameworkCreateFileSource(framework, fileName, flags, phSource);
}

KResult KMediaSourceGetFormats(HKMediaSource hSource, KMediaType mediaType, HKMediaFormat** parhFormats,
                               KInt32* pFormatCount) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(parhFormats);
  K_NOT_NULL(pFormatCount);
  *parhFormats = nullptr;
  *pFormatCount = 0;
  return hSource->GetFormats(mediaType, parhFormats, pFormatCount);
}

KResult KMediaSourceGetId(HKMediaSource hSource, HKString* phValue) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phValue);
  return hSource->GetId(phValue);
}

KResult KMediaSourceGetDisplayName(HKMediaSource hSource, HKString* phValue) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phValue);
  return hSource->GetDisplayName(phValue);
}

KResult KMediaSourceGetMediaType(HKMediaSource hSource, KMediaType* pValue) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(pValue);
  const KRef<KObject> reader = hSource->reader.Get();
  if (!reader)
    return KErrorReportW(keInvalidOperation,
                         u"This operation is only available on KMediaSource inside KMediaReader");
  return KCopyOut(static_cast<HKMediaReader>(HKObject(reader))->mediaType, pValue);
}

KResult KMediaSourceInitDevice(HKMediaSourceBase hMediaSource, KMediaType mediaTypes, const KText& id,
                               const KText& displayName) {
  K_NOT_NULL(hMediaSource);
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(id), u"hId", keArgument, "is NULL or an empty string");
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(displayName), u"hDisplayName", keArgument,
                "is NULL or an empty string");
  hMediaSource->mediaTypes = mediaTypes;
  K_TRY(KStringGet(id, hMediaSource->id.Out()));
  return KStringGet(displayName, hMediaSource->displayName.Out());
}

KResult KMediaSourceInitFile(HKMediaSourceBase hMediaSource, const KText& fileName) {
  K_NOT_NULL(hMediaSource);
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(fileName), u"hFileName", keArgument, "is NULL or an empty string");
  K_TRY(KStringGet(fileName, hMediaSource->fileName.Out()));
  return KStringGet(fileName, hMediaSource->displayName.Out());
}

KResult KMediaSourceInitUrl(HKMediaSourceBase hMediaSource, const KText& url) {
  K_NOT_NULL(hMediaSource);
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(url), u"hUrl", keArgument, "is NULL or an empty string");
  K_TRY(KStringGet(url, hMediaSource->url.Out()));
  return KStringCreate(KMediaUrlWithoutLogin(KStringViewW(url)), hMediaSource->displayName.Out());
}

// In place of a port: an address with a slash in its password can't be opened, but is shown and logged.
static bool EndsInPassword(std::u16string_view server) {
  const auto colon = server.rfind(u':');
  return colon != server.npos && !server.starts_with(u'[') &&
         server.find_first_not_of(u"0123456789", colon + 1) != server.npos;
}

std::u16string KMediaUrlWithoutLogin(std::u16string_view url) {
  const auto scheme = url.find(u"://");
  if (scheme == url.npos) return std::u16string(url);
  const std::u16string_view address = url.substr(scheme + 3), server = address.substr(0, address.find(u'/'));
  auto at = server.rfind(u'@');  // passwords have ? and #
  if (at == server.npos && EndsInPassword(server)) at = address.rfind(u'@');
  return std::u16string(url.substr(0, scheme + 3)) +
         std::u16string(address.substr(at == address.npos ? 0 : at + 1));
}
