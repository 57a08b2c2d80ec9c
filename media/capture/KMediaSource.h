// What can be read: a camera or microphone, a file or an address in a network. A framework makes them
// (KMediaFramework.h), and one reader at a time uses each.

#pragma once

#include "media/capture/KMediaFormat.h"

struct KMediaSource : KObject {
  KWeakReference reader;  // that uses it

  virtual KResult GetFormats(KMediaType mediaType, HKMediaFormat** parhFormats, KInt32* pFormatCount);
  virtual KResult GetId(HKString* phValue) = 0;
  virtual KResult GetDisplayName(HKString* phValue) = 0;
};
using HKMediaSource = KMediaSource*;
K_DECLARE_TYPE(KMediaSource);

KResult KMediaSourceCreateFromFile(const KText& fileName, KUInt32 flags, HKMediaSource* phSource);
KResult KMediaSourceGetFormats(HKMediaSource hSource, KMediaType mediaType, HKMediaFormat** parhFormats,
                               KInt32* pFormatCount);
KResult KMediaSourceGetId(HKMediaSource hSource, HKString* phValue);
KResult KMediaSourceGetDisplayName(HKMediaSource hSource, HKString* phValue);
KResult KMediaSourceGetMediaType(HKMediaSource hSource, KMediaType* pValue);  // that its reader reads

// What frameworks derive their sources from. The texts that don't fit the kind of source are empty.
struct KMediaSourceBase : KMediaSource {
  KRef<KString> id, displayName, fileName, url;
  KMediaType mediaTypes = KMediaType::None;  // of a device

  KResult GetId(HKString* phValue) override;
  KResult GetDisplayName(HKString* phValue) override;
};
using HKMediaSourceBase = KMediaSourceBase*;
K_DECLARE_TYPE(KMediaSourceBase);

KResult KMediaSourceInitDevice(HKMediaSourceBase hMediaSource, KMediaType mediaTypes, const KText& id,
                               const KText& displayName);
KResult KMediaSourceInitFile(HKMediaSourceBase hMediaSource, const KText& fileName);
KResult KMediaSourceInitUrl(HKMediaSourceBase hMediaSource, const KText& url);

// An address as people may see it: without the login that may stand in it.
std::u16string KMediaUrlWithoutLogin(std::u16string_view url);
