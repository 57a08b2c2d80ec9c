#include "media/capture/mediafoundation/MFRtspMediaSource.h"

#include "core/object/KError.h"
#include "media/capture/rtsp/KLiveMediaStream.h"

KResult MFRtspMediaSourceCreate(const KText& url, std::unique_ptr<KMediaStream>* pStream) {
  K_ARGUMENT_AS(pStream, u"ppSource", keArgumentNull, "is NULL");
  K_ARGUMENT_AS(url, u"hUrl", keArgumentNull, "is NULL");
  return KLiveMediaStreamOpen(
      url, [](HKLiveMedia) { return KResult(0); }, pStream);
}
