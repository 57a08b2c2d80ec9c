#include "media/capture/rtsp/KLiveMedia.h"

#include <algorithm>

#include "core/object/KError.h"
#include "core/object/KErrorAside.h"
#include "core/object/KType.h"
#include "media/capture/rtsp/RtpDepay.h"
#include "media/capture/rtsp/RtspClient.h"
#include "media/capture/rtsp/RtspText.h"

struct KLiveStream : RtspStream {
  KRef<RtpDepay> depay;

  KResult Renew() {  // each start tells the decoder anew what the description says
    const KRef<RtpDepay> old = depay;
    K_TRY(RtpDepayCreate(codecName, "sprop-parameter-sets=" + parameterSets, depay.Out()));
    if (old) depay->width = old->width;
    if (old) depay->height = old->height;
    return 0;
  }
};

struct KLiveSession {
  RtspAddress address;
  platform::Deadline deadline{kLiveMediaTimeLimit};
  bool isDeadlineShared = false;
  std::unique_ptr<RtspClient> client;
  std::string name, url;  // that the camera gives it
  std::vector<KLiveStream> streams;
  KSizeType selected = 0;
  RtpReceiverPointer receiver;  // while it plays
  RtpFramePointer next;         // whose length the caller knows already
  KUInt64 frameCount = 0;       // that the caller got since the last stop
  bool usesTcp = false;         // for the frames, too
  bool mustReconnect = false;
  std::string keepAliveMethod;  // empty: the camera knows none

  ~KLiveSession() {
    if (receiver) client->Tell("TEARDOWN", url);
  }
  void BeginOperation() {
    if (!isDeadlineShared) deadline = platform::Deadline(kLiveMediaTimeLimit);
  }
  KResult Connect();
  KResult Start();
  void Stop();
  KResult Take(RtpFramePointer* pFrame);
  KResult Learn(KInt32 maxFramesToRead);  // the size of the pictures, from the first frames
  void GetSize(KSizeType index, KUInt32* pWidth, KUInt32* pHeight) const;

 private:
  KResult AskForOptions(RtspAnswer* pAnswer);
  KResult AskInPassing(const std::string& method, const std::string& about, RtspAnswer* pAnswer);
  void ReadOptions(const RtspAnswer& options, const std::string& description);
  KResult ReadStreams(const RtspAnswer& answer);
  KResult Play(KInt32* pStatus);
  KResult SetUpAndPlay(const RtpReceiverPointer& newReceiver, RtspAnswer* pAnswer);
  KResult PlayOverTcp();
};

K_OBJECT_TYPE(KLiveMedia, KObject)

KResult KLiveSession::Connect() {
  client = std::make_unique<RtspClient>(address, deadline);
  RtspAnswer options, description;
  KResult result = client->Connect();
  if (result >= 0) result = AskForOptions(&options);
  if (result >= 0) result = client->Ask("DESCRIBE", address.url, "Accept: application/sdp\r\n", &description);
  if (result >= 0) result = ReadStreams(description);
  if (result < 0) {
    client = nullptr;
    return result;
  }
  ReadOptions(options, description.body);
  mustReconnect = false;
  return 0;
}

// Cameras may not know this request. But after some refused logins they let nobody in.
KResult KLiveSession::AskForOptions(RtspAnswer* pAnswer) {
  const KResult result = AskInPassing("OPTIONS", address.url, pAnswer);
  if (result >= 0 || (pAnswer->status == 401 && client->HasLoggedIn())) return result;
  KErrorSuppressed(result);
  return 0;
}

// What we can do without may not take the time for all the rest.
KResult KLiveSession::AskInPassing(const std::string& method, const std::string& about, RtspAnswer* pAnswer) {
  const platform::Deadline whole = std::exchange(deadline, platform::Deadline(deadline.Left() / 3));
  const KResult result = client->Ask(method, about, "", pAnswer);
  deadline = whole;
  return result;
}

void KLiveSession::ReadOptions(const RtspAnswer& options, const std::string& description) {
  const auto has = [](const std::string& text, const char* part) { return text.find(part) != text.npos; };
  const bool isAnswered = options.status == 200;
  const bool hasGetParameter = isAnswered && has(options.headers, "GET_PARAMETER");
  const bool wantsOptions = has(description, "axis-media") || has(description, "onvif");
  keepAliveMethod = !isAnswered ? "" : hasGetParameter && !wantsOptions ? "GET_PARAMETER" : "OPTIONS";
}

KResult KLiveSession::ReadStreams(const RtspAnswer& answer) {
  std::string baseUrl(answer.Header("Content-Base"));
  if (baseUrl.empty()) baseUrl = answer.Header("Content-Location");
  if (baseUrl.empty()) baseUrl = address.url;
  const RtspDescription description = RtspReadDescription(answer.body, baseUrl);
  if (description.mediumCount == 0) return KErrorReportW(keFailed, u"Session has no media subsessions");
  std::vector<KLiveStream> found;
  for (const RtspStream& stream : description.streams) {
    const KErrorAside aside;
    KLiveStream usable{stream, {}};
    if (usable.Renew() >= 0) found.push_back(usable);
  }
  if (found.empty()) return KErrorReportW(keFailed, u"Failed to initiate subsession");
  if (selected >= found.size()) return KErrorReportW(keIndexOutOfRange);
  streams = std::move(found);
  name = description.name;
  url = description.url;
  return 0;
}

KResult KLiveSession::Start() {
  if (receiver) return 0;
  if (!client || mustReconnect || client->HasEnded()) K_TRY(Connect());
  KInt32 status = 0;
  const KResult result = Play(&status);
  constexpr KInt32 unsupportedTransport = 461;
  return result == keExternal && status == unsupportedTransport && !usesTcp ? PlayOverTcp() : result;
}

KResult KLiveSession::PlayOverTcp() {
  usesTcp = true;
  Stop();
  K_TRY(Connect());
  KInt32 status;
  return Play(&status);
}

KResult KLiveSession::Play(KInt32* pStatus) {
  K_TRY(streams[selected].Renew());
  auto newReceiver = std::make_shared<RtpReceiver>(streams[selected]);
  RtspAnswer answer;
  const KResult result = SetUpAndPlay(newReceiver, &answer);
  *pStatus = answer.status;
  if (result >= 0) {
    receiver = newReceiver;
  } else {
    client->SetReceiver(nullptr);
    mustReconnect = true;
  }
  return result;
}

KResult KLiveSession::SetUpAndPlay(const RtpReceiverPointer& newReceiver, RtspAnswer* pAnswer) {
  std::string transport = "RTP/AVP/TCP;unicast;interleaved=0-1";
  if (!usesTcp) {
    K_TRY(client->OpenPorts(*newReceiver));
    const int port = newReceiver->ports->first;
    transport = "RTP/AVP;unicast;client_port=" + std::to_string(port) + "-" + std::to_string(port + 1);
  }
  client->SetReceiver(newReceiver);
  K_TRY(client->Ask("SETUP", streams[selected].url, "Transport: " + transport + "\r\n", pAnswer));
  std::string_view timeOutText = pAnswer->Header("Session");
  RtspCut(timeOutText, "timeout=");
  const KUInt32 timeOut = std::min(RtspReadNumber(timeOutText), 24u * 60 * 60);  // seconds
  K_TRY(client->Ask("PLAY", url, "Range: npt=0.000-\r\n", pAnswer));
  if (!keepAliveMethod.empty())
    client->KeepAlive(keepAliveMethod, url, KInt32(timeOut > 0 ? timeOut : 20) / 2);
  return 0;
}

void KLiveSession::Stop() {  // a camera that doesn't answer counts as stopped
  frameCount = 0;
  next = nullptr;
  if (!receiver) return;
  client->SetReceiver(nullptr);
  const KErrorAside aside;
  RtspAnswer answer;
  const KResult result = AskInPassing("TEARDOWN", url, &answer);  // some refuse one stream alone
  if (name.find("H3C IPC Realtime stream") != name.npos || answer.status == 0 || (result < 0 && usesTcp))
    mustReconnect = true;
  receiver = nullptr;
}

KResult KLiveSession::Take(RtpFramePointer* pFrame) {
  const auto take = [&] {
    return receiver->frames.Take(std::min(deadline.Left(), kLiveMediaTimeLimit / 3), pFrame);
  };
  KResult result = receiver ? take() : keEndOfStream;
  if (result == keTimeout && frameCount == 0 && !usesTcp) {  // something on the way may stop datagrams
    K_TRY(PlayOverTcp());
    result = take();
  }
  return result < 0 ? KErrorReportW(result) : result;
}

KResult KLiveSession::Learn(KInt32 maxFramesToRead) {
  K_TRY(Start());
  HRtpDepay hDepay = streams[selected].depay;
  for (KInt32 i = 0; i < maxFramesToRead && (hDepay->width == 0 || hDepay->height == 0); i++) {
    RtpFramePointer frame;
    K_TRY(Take(&frame));
    hDepay = streams[selected].depay;  // of another connection, maybe
    KSizeType length;
    K_TRY(RtpDepayProcess(hDepay, frame->data.data(), frame->data.size(), nullptr, 0, &length));
    frameCount++;
  }
  return 0;
}

void KLiveSession::GetSize(KSizeType index, KUInt32* pWidth, KUInt32* pHeight) const {
  const KLiveStream& stream = streams[index];
  const bool isTold = stream.width > 0 && stream.height > 0;
  *pWidth = isTold ? stream.width : KUInt32(stream.depay->width);
  *pHeight = isTold ? stream.height : KUInt32(stream.depay->height);
}

KResult KLiveMediaCreate(const KText& url, HKLiveMedia* phLiveMedia) {
  K_NOT_NULL(phLiveMedia);
  K_ARGUMENT_AS(url, u"hUrl", keArgumentNull, "is NULL");
  KRef<KLiveMedia> media;
  K_TRY(KCreate(media.Out()));
  media->session = std::make_shared<KLiveSession>();
  K_TRY(RtspParseAddress(url, &media->session->address));
  K_TRY(media->session->Connect());
  *phLiveMedia = media.Detach();
  return 0;
}

KResult KLiveMediaShareTimeLimit(HKLiveMedia hLiveMedia, KBoolean isShared) {
  K_NOT_NULL(hLiveMedia);
  hLiveMedia->session->isDeadlineShared = isShared;
  return 0;
}

KResult KLiveMediaGetStreamCount(HKLiveMedia hLiveMedia, KInt32* pCount) {
  K_NOT_NULL(hLiveMedia);
  K_NOT_NULL(pCount);
  *pCount = KInt32(hLiveMedia->session->streams.size());
  return 0;
}

KResult KLiveMediaGetSelectedStream(HKLiveMedia hLiveMedia, KInt32* pIndex) {
  K_NOT_NULL(hLiveMedia);
  K_NOT_NULL(pIndex);
  *pIndex = KInt32(hLiveMedia->session->selected);
  return 0;
}

KResult KLiveMediaGetStreamInfo(HKLiveMedia hLiveMedia, KInt32 index, HKString* phCodecName, KUInt32* pWidth,
                                KUInt32* pHeight, KUInt32* pFps) {
  K_NOT_NULL(hLiveMedia);
  K_NOT_NULL(pWidth);
  K_NOT_NULL(pHeight);
  K_NOT_NULL(pFps);
  const KLiveSession& session = *hLiveMedia->session;
  K_INDEX(index, KInt32(session.streams.size()));
  const KLiveStream& stream = session.streams[KSizeType(index)];
  if (phCodecName) K_TRY(RtpDepayGetCodecName(stream.depay, phCodecName));
  session.GetSize(KSizeType(index), pWidth, pHeight);
  *pFps = stream.framesPerSecond;
  return 0;
}

KResult KLiveMediaSelectStream(HKLiveMedia hLiveMedia, KInt32 index) {
  K_NOT_NULL(hLiveMedia);
  KLiveSession& session = *hLiveMedia->session;
  K_INDEX(index, KInt32(session.streams.size()));
  if (KSizeType(index) == session.selected) return 0;
  session.BeginOperation();
  const bool isPlaying = session.receiver != nullptr;
  session.Stop();
  session.selected = KSizeType(index);
  return isPlaying ? session.Start() : KResult(0);
}

KResult KLiveMediaStart(HKLiveMedia hLiveMedia) {
  K_NOT_NULL(hLiveMedia);
  hLiveMedia->session->BeginOperation();
  return hLiveMedia->session->Start();
}

KResult KLiveMediaStop(HKLiveMedia hLiveMedia) {
  K_NOT_NULL(hLiveMedia);
  hLiveMedia->session->BeginOperation();
  hLiveMedia->session->Stop();
  return 0;
}

KResult KLiveMediaProbe(HKLiveMedia hLiveMedia, KInt32 maxFramesToRead, KUInt32* pWidth, KUInt32* pHeight) {
  K_NOT_NULL(hLiveMedia);
  K_ARGUMENT(maxFramesToRead >= 1, maxFramesToRead, keArgumentOutOfRange, "is less than one");
  K_NOT_NULL(pWidth);
  K_NOT_NULL(pHeight);
  KLiveSession& session = *hLiveMedia->session;
  session.GetSize(session.selected, pWidth, pHeight);
  if (session.receiver || (*pWidth > 0 && *pHeight > 0)) return 0;
  session.BeginOperation();
  const KResult result = session.Learn(maxFramesToRead);
  session.Stop();
  K_TRY(result);
  session.GetSize(session.selected, pWidth, pHeight);
  return 0;
}

KResult KLiveMediaReadFrame(HKLiveMedia hLiveMedia, void* pDstBuffer, KSizeType dstBufferSize,
                            KSizeType* pDstBufferUsed, KTimeSpan* pStartTime, KTimeSpan* pDuration) {
  K_NOT_NULL(hLiveMedia);
  if (dstBufferSize > 0) K_NOT_NULL(pDstBuffer);
  K_NOT_NULL(pDstBufferUsed);
  KLiveSession& session = *hLiveMedia->session;
  session.BeginOperation();
  if (!session.next) K_TRY(session.Take(&session.next));
  const RtpFramePointer frame = session.next;
  const KResult result = RtpDepayProcess(session.streams[session.selected].depay, frame->data.data(),
                                         frame->data.size(), pDstBuffer, dstBufferSize, pDstBufferUsed);
  if (pDstBuffer || result < 0) session.next = nullptr;  // a broken frame hides none
  K_TRY(result);
  if (pStartTime) *pStartTime = frame->startTime;
  if (pDuration) *pDuration = 0;  // cameras don't tell
  session.frameCount++;
  return 0;
}
