#include "media/capture/directshow/DSRtspSourceFilter.h"

#include "core/object/KError.h"
#include "media/capture/KVideoFormat.h"
#include "media/capture/rtsp/KLiveMediaStream.h"

namespace {

// After some frames the session knows how large the pictures are, if the camera's description doesn't say it.
KResult Preroll(HKLiveMedia hSession) {
  KUInt32 width, height, framesPerSecond;
  K_TRY(KLiveMediaGetStreamInfo(hSession, 0, nullptr, &width, &height, &framesPerSecond));
  if (width > 0 && height > 0) return 0;
  K_TRY(KLiveMediaStart(hSession));
  constexpr int enough = 2, maxReadCount = 256;
  std::vector<KUInt8> buffer;
  int frameCount = 0;
  for (int i = 0; i < maxReadCount && frameCount < enough; i++) {
    KSizeType length;
    KTimeSpan startTime;
    K_TRY(KLiveMediaTakeFrame(hSession, &buffer, &length, &startTime));
    if (length > 0) frameCount++;
  }
  if (frameCount < enough) return KErrorReportW(keFailed, u"Failed to preroll data");
  return KLiveMediaStop(hSession);  // readers begin with a whole picture
}

void DescribeAsDirectShow(KVideoFormat& format) {
  constexpr KUInt32 h264 = 0x34363248, avc1 = 0x31435641;
  if (format.mediaSubtype == h264) format.mediaSubtype = avc1;
  if (format.frameRate.numerator >= 10000) format.frameRate = {25, 1};
  format.interlaceMode = KVideoInterlaceMode::Progressive;
}

}  // namespace

KResult DSRtspSourceFilterCreate(const KText& url, std::unique_ptr<KMediaStream>* pStream) {
  K_ARGUMENT_AS(pStream, u"ppSourceFilter", keArgumentNull, "is NULL");
  K_TRY(KLiveMediaStreamOpen(url, Preroll, pStream));
  for (const KRef<KMediaFormat>& format : (*pStream)->formats)
    DescribeAsDirectShow(*static_cast<HKVideoFormat>(HKMediaFormat(format)));
  return 0;
}
