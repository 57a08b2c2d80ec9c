#include "media/capture/KMediaReader.h"

#include <mutex>

#include "core/base/KFormat.h"
#include "core/object/KError.h"
#include "media/capture/KMediaFramework.h"

static constexpr KMember properties[] = {
    KPropertyOf<KMediaReaderGetSource>(u"Source"),
    KPropertyOf<KMediaReaderGetIsLive>(u"IsLive"),
    KPropertyOf<KMediaReaderGetState>(u"State"),
    KPropertyOf<KMediaReaderGetLength>(u"Length"),
    KPropertyOf<KMediaReaderGetPosition, KMediaReaderSetPosition>(u"Position"),
};

K_ENUM_TYPE(KMediaState)
K_OBJECT_TYPE(KMediaReader, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties)

KResult KMediaReader::GetMediaFormats(KMediaType, HKMediaFormat**, KInt32*) { return 0; }
KResult KMediaReader::GetCurrentMediaFormat(KMediaType, HKMediaFormat*) { return 0; }
KResult KMediaReader::SetCurrentMediaFormat(KMediaType, HKMediaFormat) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaReader::GetLength(KTimeSpan*) { return 0; }
KResult KMediaReader::GetPosition(KTimeSpan*) { return 0; }
KResult KMediaReader::SetPosition(KTimeSpan) { return KErrorReportW(keNotImplemented); }
KResult KMediaReader::Start() { return KErrorReportW(keNotImplemented); }
KResult KMediaReader::ReadVideoSample(KTimeSpan*, KTimeSpan*, HKImage*) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaReader::ReadAudioSample(KTimeSpan*, KTimeSpan*, HKSoundBuffer*) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaReader::Stop() { return KErrorReportW(keNotImplemented); }
KResult KMediaReader::Pause() { return KErrorReportW(keNotImplemented); }
KResult KMediaReader::GetState(KMediaState*) { return KErrorReportW(keNotImplemented); }

static KResult CheckIsUnused(HKMediaSource hMediaSource) {
  if (!hMediaSource->reader.Get()) return 0;
  return KErrorReportW(keArgument, u"The specified hMediaSource is already used in a KMediaReader",
                       u"hMediaSource");
}

KResult KMediaReaderCreate(HKMediaSource hMediaSource, KMediaType mediaType, KUInt32 flags,
                           HKMediaReader* phReader) {
  K_NOT_NULL(hMediaSource);
  K_TRY(CheckIsUnused(hMediaSource));
  K_NOT_NULL(phReader);
  KRef<KMediaFramework> framework;
  K_TRY(KMediaFrameworkGetAvailable(framework.Out()));
  KRef<KMediaReader> reader;
  K_TRY(KMediaFrameworkCreateReader(framework, hMediaSource, mediaType, flags, reader.Out()));
  if (!reader || !reader->isInitialized) return KErrorReportW(keFailed, u"Media reader was not initialized");
  *phReader = reader.Detach();
  return 0;
}

KResult KMediaReaderInit(HKMediaReader hMediaReader, const KAChar* cFrameworkName, HKMediaSource hMediaSource,
                         KMediaType mediaType, KUInt32 flags) {
  K_NOT_NULL(cFrameworkName);
  K_NOT_NULL(hMediaSource);
  {
    static std::mutex lock;  // two readers may want the source at once
    const std::lock_guard guard(lock);
    K_TRY(CheckIsUnused(hMediaSource));
    K_NOT_NULL(hMediaReader);
    K_TRY(hMediaSource->reader.Set(hMediaReader));
  }
  hMediaReader->source = hMediaSource;
  hMediaReader->mediaType = mediaType;
  hMediaReader->isLive = flags & 1;
  hMediaReader->isInitialized = true;
  KRef<KString> displayName, message;
  K_TRY(KMediaSourceGetDisplayName(hMediaSource, displayName.Out()));
  K_TRY(KStringFormatW(message.Out(), u"{AS} reads {NS}", cFrameworkName, displayName));
  return KMediaFrameworkTrace(message);
}

KResult KMediaReaderReportEmpty() {
  return KErrorReportW(keFailed, u"The media ended without a picture or sound");
}

KResult KMediaReaderGetSource(HKMediaReader hReader, HKMediaSource* phValue) {
  K_GET(hReader, source, phValue);
}
KResult KMediaReaderGetIsLive(HKMediaReader hReader, KBoolean* pValue) { K_GET(hReader, isLive, pValue); }

KResult KMediaReaderGetState(HKMediaReader hReader, KMediaState* pValue) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pValue);
  *pValue = KMediaState::Stopped;
  return hReader->GetState(pValue);
}

KResult KMediaReaderGetLength(HKMediaReader hReader, KTimeSpan* pValue) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pValue);
  *pValue = -1;
  return hReader->GetLength(pValue);
}

KResult KMediaReaderGetPosition(HKMediaReader hReader, KTimeSpan* pValue) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(pValue);
  *pValue = -1;
  return hReader->GetPosition(pValue);
}

KResult KMediaReaderSetPosition(HKMediaReader hReader, KTimeSpan value) {
  K_NOT_NULL(hReader);
  return hReader->SetPosition(value);
}

static KResult CheckMediaType(HKMediaReader hReader, KMediaType mediaType) {
  K_NOT_NULL(hReader);
  K_VALID_ENUM(mediaType);
  const bool isOne = mediaType == KMediaType::Audio || mediaType == KMediaType::Video;
  K_VALID(isOne && KHas(hReader->mediaType, mediaType), mediaType);
  return 0;
}

KResult KMediaReaderGetMediaFormats(HKMediaReader hReader, KMediaType mediaType,
                                    HKMediaFormat** parhMediaFormats, KInt32* pFormatCount) {
  K_TRY(CheckMediaType(hReader, mediaType));
  K_NOT_NULL(parhMediaFormats);
  K_NOT_NULL(pFormatCount);
  *parhMediaFormats = nullptr;
  *pFormatCount = 0;
  return hReader->GetMediaFormats(mediaType, parhMediaFormats, pFormatCount);
}

KResult KMediaReaderGetCurrentMediaFormat(HKMediaReader hReader, KMediaType mediaType,
                                          HKMediaFormat* phMediaFormat) {
  K_TRY(CheckMediaType(hReader, mediaType));
  K_NOT_NULL(phMediaFormat);
  *phMediaFormat = nullptr;
  return hReader->GetCurrentMediaFormat(mediaType, phMediaFormat);
}

KResult KMediaReaderSetCurrentMediaFormat(HKMediaReader hReader, KMediaType mediaType,
                                          HKMediaFormat hMediaFormat) {
  K_TRY(CheckMediaType(hReader, mediaType));
  K_NOT_NULL(hMediaFormat);
  return hReader->SetCurrentMediaFormat(mediaType, hMediaFormat);
}

KResult KMediaReaderStart(HKMediaReader hReader) {
  K_NOT_NULL(hReader);
  return hReader->Start();
}

KResult KMediaReaderStop(HKMediaReader hReader) {
  K_NOT_NULL(hReader);
  return hReader->Stop();
}

KResult KMediaReaderPause(HKMediaReader hReader) {
  K_NOT_NULL(hReader);
  return hReader->Pause();
}

template <class T>
static KResult ReadSample(HKMediaReader hReader, KResult (KMediaReader::*read)(KTimeSpan*, KTimeSpan*, T**),
                          KTimeSpan* pTimeStamp, KTimeSpan* pDuration, T** phSample) {
  KTimeSpan timeStamp, duration;
  pTimeStamp = pTimeStamp ? pTimeStamp : &timeStamp;
  pDuration = pDuration ? pDuration : &duration;
  *pTimeStamp = -1;
  *pDuration = 0;
  *phSample = nullptr;
  return (hReader->*read)(pTimeStamp, pDuration, phSample);
}

KResult KMediaReaderReadVideoSample(HKMediaReader hReader, KTimeSpan* pTimeStamp, KTimeSpan* pDuration,
                                    HKImage* phImage) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phImage);
  return ReadSample(hReader, &KMediaReader::ReadVideoSample, pTimeStamp, pDuration, phImage);
}

KResult KMediaReaderReadAudioSample(HKMediaReader hReader, KTimeSpan* pTimeStamp, KTimeSpan* pDuration,
                                    HKSoundBuffer* phSoundBuffer) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phSoundBuffer);
  return ReadSample(hReader, &KMediaReader::ReadAudioSample, pTimeStamp, pDuration, phSoundBuffer);
}
