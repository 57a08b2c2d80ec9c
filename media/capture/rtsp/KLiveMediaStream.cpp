#include "media/capture/rtsp/KLiveMediaStream.h"

#include <algorithm>

#include "core/object/KError.h"
#include "media/capture/KVideoFormat.h"

namespace {

struct Codec {
  std::u16string_view name;
  KUInt32 subtype;
  KInt32 probedFrames;  // that may tell the size of the pictures; 0: they don't
};
constexpr Codec codecs[] = {
    {u"H264", 0x34363248, 50},
    {u"JPEG", 0x47504A4D, 1},     // "MJPG"
    {u"MP4V-ES", 0x5634504D, 0},  // "MP4V"
};

struct LiveMediaStream final : KMediaStream {
  KRef<KLiveMedia> session;
  std::vector<KRef<KString>> codecNames;  // of the formats
  std::unique_ptr<KMediaDecoder> decoder;
  std::vector<KUInt8> frame;
  bool isStarted = false, hasEnded = false;

  KResult Open(const KText& url, KResult (*prepare)(HKLiveMedia)) {
    K_TRY(KLiveMediaCreate(url, session.Out()));
    K_TRY(KLiveMediaShareTimeLimit(session, true));
    K_TRY(prepare(session));
    KInt32 count;
    K_TRY(KLiveMediaGetStreamCount(session, &count));
    for (KInt32 i = 0; i < count; i++) K_TRY(AddFormat(i));
    K_TRY(Choose(0));
    return KLiveMediaShareTimeLimit(session, false);
  }

  KResult Choose(KInt32 formatIndex) override {
    K_INDEX(formatIndex, KInt32(formats.size()));
    K_TRY(KMediaDecoderCreate(codecNames[KSizeType(formatIndex)], &decoder));
    K_TRY(KLiveMediaSelectStream(session, formatIndex));
    format = formats[KSizeType(formatIndex)];
    return 0;
  }

  KResult Read(KMediaSample* pSample) override {
    if (!isStarted) K_TRY(KLiveMediaStart(session));
    isStarted = true;
    for (;;) {
      K_TRY(decoder->Take(pSample));
      if (pSample->data) return decoder->GetFormat(format.Out());
      if (hasEnded) return 0;
      K_TRY(DecodeFrame());
    }
  }

 private:
  KResult AddFormat(KInt32 index) {
    KRef<KVideoFormat> offered;
    KRef<KString> codecName;
    KUInt32 framesPerSecond;
    K_TRY(KVideoFormatCreate(offered.Out()));
    K_TRY(KLiveMediaGetStreamInfo(session, index, codecName.Out(), &offered->width, &offered->height,
                                  &framesPerSecond));
    const auto* codec = std::ranges::find(codecs, KStringViewW(codecName), &Codec::name);
    if (codec == std::end(codecs))
      return KErrorReportW(keNotImplemented, u"Specified codec support is not implemented");
    const auto isUnknown = [&] { return offered->width == 0 || offered->height == 0; };
    if (isUnknown() && codec->probedFrames > 0) {
      K_TRY(KLiveMediaSelectStream(session, index));
      K_TRY(KLiveMediaProbe(session, codec->probedFrames, &offered->width, &offered->height));
    }
    if (isUnknown()) {
      offered->width = 320;
      offered->height = 240;
    }
    offered->mediaSubtype = codec->subtype;
    offered->frameRate = {framesPerSecond == 0 ? 25 : framesPerSecond, 1};
    formats.push_back(offered);
    codecNames.push_back(codecName);
    return 0;
  }

  KResult DecodeFrame() {
    KSizeType length;
    KTimeSpan timeStamp;
    const KResult result = KLiveMediaTakeFrame(session, &frame, &length, &timeStamp);
    hasEnded = result == keEndOfStream;
    if (hasEnded) return decoder->Put({}, -1);
    K_TRY(result);
    return length > 0 ? decoder->Put({frame.data(), length}, timeStamp) : KResult(0);
  }
};

}  // namespace

KResult KLiveMediaStreamOpen(const KText& url, KResult (*prepare)(HKLiveMedia),
                             std::unique_ptr<KMediaStream>* pStream) {
  auto stream = std::make_unique<LiveMediaStream>();
  K_TRY(stream->Open(url, prepare));
  *pStream = std::move(stream);
  return 0;
}

KResult KLiveMediaTakeFrame(HKLiveMedia hLiveMedia, std::vector<KUInt8>* pBuffer, KSizeType* pLength,
                            KTimeSpan* pStartTime) {
  constexpr KSizeType usualSize = 100000;
  K_TRY(KLiveMediaReadFrame(hLiveMedia, nullptr, 0, pLength, nullptr, nullptr));
  if (pBuffer->empty() || *pLength > pBuffer->size())
    pBuffer->resize(std::max(usualSize, *pLength + *pLength / 10));
  return KLiveMediaReadFrame(hLiveMedia, pBuffer->data(), pBuffer->size(), pLength, pStartTime, nullptr);
}
