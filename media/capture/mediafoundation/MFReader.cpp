#include "media/capture/mediafoundation/MFReader.h"

#include "core/object/KError.h"
#include "media/capture/KVideoFormat.h"
#include "media/image/KImage.h"
#include "media/sound/KSoundBuffer.h"

namespace {

struct Kind {
  MFReader::Track MFReader::*track;
  const char* missing;
};
constexpr Kind kinds[] = {
    {&MFReader::video, "There is no video stream in the media source"},
    {&MFReader::audio, "There is no audio stream in the media source"},
};

MFReader::Track& TrackOf(MFReader& reader, KMediaType mediaType) {
  return mediaType == KMediaType::Video ? reader.video : reader.audio;
}

KResult CheckIsWanted(const MFReader::Track& track) {
  return track.format ? KResult(0)
                      : KErrorReportW(keInvalidOperation, u"Video or audio stream index is not set");
}

KRef<KMediaFormat> SetFormat(MFReader& reader, MFReader::Track& track, KRef<KMediaFormat> format) {
  const std::lock_guard guard(reader.lock);
  return std::exchange(track.format, std::move(format));
}

// Formats that differ only in what one of them doesn't tell.
KResult FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted, KInt32* pIndex) {
  const auto rateOf = [](HKMediaFormat hFormat) {
    const auto* video = dynamic_cast<HKVideoFormat>(hFormat);
    return video ? video->frameRate : KURational{};
  };
  *pIndex = -1;
  for (KSizeType i = 0; i < formats.size() && *pIndex < 0; i++) {
    KBoolean isCompatible;
    K_TRY(KMediaFormatIsCompatibleWith(formats[i], hWanted, false, &isCompatible));
    if (isCompatible && rateOf(formats[i]) == rateOf(hWanted)) *pIndex = KInt32(i);
  }
  return *pIndex >= 0 ? KResult(0) : KErrorReportW(keArgument, u"Unsupported media format", u"hMediaFormat");
}

bool IsRunning(MFReader& reader) {
  const std::lock_guard guard(reader.lock);
  return reader.state == KMediaState::Running;
}

void StopReads(MFReader& reader, HKError hFailure) {  // on whatever thread: the player ends later
  {
    const std::lock_guard guard(reader.lock);
    reader.state = KMediaState::Stopped;
    reader.isSpent = true;
    if (hFailure) reader.failure = hFailure;
  }
  for (const Kind& kind : kinds) (reader.*kind.track).sink.Stop();
}

void OnPlayerEnd(MFReader& reader, KResult result) {
  if (result >= 0) return;  // each reader comes to the end of its own stream
  KRef<KError> failure;
  (void)KErrorGetForCode(result, failure.Out());
  StopReads(reader, failure);
}

// ---- The rest is called under control ----

void Shut(MFReader& reader) {
  StopReads(reader, nullptr);
  reader.watch.Stop();
  reader.player.reset();
  reader.seekPosition = -1;
  const std::lock_guard guard(reader.lock);
  reader.position = -1;
}

KResult OpenTrack(MFReader& reader, const Kind& kind) {
  MFReader::Track& track = reader.*kind.track;
  std::unique_ptr<KMediaStream> stream;
  K_TRY(static_cast<MFSource*>(HKMediaSource(reader.source))->OpenStream(track.mediaType, &stream));
  if (!stream || stream->format->mediaType != track.mediaType) return KErrorReportN(keFailed, kind.missing);
  const bool isDevice = !stream->formats.empty();
  KInt32 index = 0;
  if (track.format && isDevice) {
    K_TRY(FindFormat(stream->formats, track.format, &index));
    K_TRY(stream->Choose(index));
  }
  const std::lock_guard guard(reader.lock);
  track.formats = isDevice ? stream->formats : std::vector{stream->format};
  track.format = track.formats[KSizeType(index)];
  reader.length = std::max(reader.length, stream->length);
  reader.player->Add(std::move(stream), &track.sink);
  return 0;
}

KResult Open(MFReader& reader) {
  const auto& source = *static_cast<MFSource*>(HKMediaSource(reader.source));
  if (!KStringIsNullOrEmpty(source.id))
    K_TRY(reader.watch.Start(source.id, [&reader] { StopReads(reader, nullptr); }));
  reader.player = std::make_unique<KMediaPlayer>([&reader](KResult result) { OnPlayerEnd(reader, result); });
  for (const Kind& kind : kinds)
    if (KHas(reader.mediaType, (reader.*kind.track).mediaType)) K_TRY(OpenTrack(reader, kind));
  return 0;
}

void BeginRun(MFReader& reader) {
  const std::lock_guard guard(reader.lock);
  reader.isSpent = true;
  reader.position = std::max<KTimeSpan>(reader.seekPosition, 0);
  reader.run++;
  for (const Kind& kind : kinds) (reader.*kind.track).hasEnded = false;
}

KResult Play(MFReader& reader) {
  bool isSpent;
  {
    const std::lock_guard guard(reader.lock);
    isSpent = std::exchange(reader.isSpent, false);
    reader.failure = nullptr;
    reader.state = KMediaState::Running;  // before the device is opened: from here on its removal counts
  }
  if (isSpent) reader.player.reset();
  if (!reader.player) K_TRY(Open(reader));
  BeginRun(reader);
  K_TRY(reader.player->Start(reader.seekPosition));
  if (!IsRunning(reader)) StopReads(reader, nullptr);  // it has gone before the sinks were opened
  return 0;
}

// ---- What readers call ----

template <class T>
KResult Read(MFReader& reader, MFReader::Track& track, KTimeSpan* pTimeStamp, KTimeSpan* pDuration,
             T** phSample) {
  KInt32 run;
  {
    const std::lock_guard guard(reader.lock);
    K_TRY(CheckIsWanted(track));
    if (!reader.failure && reader.state != KMediaState::Running) return 0;
    run = reader.run;
  }
  KRef<KObject> sample;
  K_TRY(track.sink.Read(pTimeStamp, pDuration, sample.Out()));
  const std::lock_guard guard(reader.lock);
  if (const KRef<KError> failure = std::exchange(reader.failure, nullptr)) return KErrorThrow(failure);
  if (sample) {
    reader.position = *pTimeStamp;
  } else if (run == reader.run) {
    track.hasEnded = true;
    if (std::ranges::all_of(kinds, [&](const Kind& kind) {
          return !(reader.*kind.track).format || (reader.*kind.track).hasEnded;
        }))
      reader.state = KMediaState::Stopped;
  }
  *phSample = static_cast<T*>(sample.Detach());
  return 0;
}

}  // namespace

K_OBJECT_TYPE(MFReader, KMediaReader)

KResult MFReaderCreate(MFSource* hSource, KMediaType mediaType, KUInt32 flags, HKMediaReader* phReader) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phReader);
  KRef<MFReader> reader;
  K_TRY(KCreate(reader.Out()));
  K_TRY(KMediaReaderInit(reader, "MediaFoundation", hSource, mediaType, flags));
  const bool isFile = !KStringIsNullOrEmpty(hSource->fileName);
  for (const Kind& kind : kinds) ((*reader).*kind.track).sink.SetUp(!isFile, isFile && reader->isLive);
  K_TRY(Open(*reader));
  *phReader = reader.Detach();
  return 0;
}

KResult MFReader::Close() {
  Shut(*this);
  return KMediaReader::Close();
}

KResult MFReader::GetMediaFormats(KMediaType type, HKMediaFormat** parhMediaFormats, KInt32* pFormatCount) {
  const std::lock_guard guard(lock);
  const Track& track = TrackOf(*this, type);
  K_TRY(CheckIsWanted(track));
  std::vector<KRef<KMediaFormat>> formats(track.formats.size());
  for (KSizeType i = 0; i < formats.size(); i++) K_TRY(KMediaFormatCopy(track.formats[i], formats[i].Out()));
  return KObjectsToArray(std::span(formats), parhMediaFormats, pFormatCount);
}

KResult MFReader::GetCurrentMediaFormat(KMediaType type, HKMediaFormat* phMediaFormat) {
  const std::lock_guard guard(lock);
  const Track& track = TrackOf(*this, type);
  K_TRY(CheckIsWanted(track));
  return KMediaFormatCopy(track.format, phMediaFormat);
}

KResult MFReader::SetCurrentMediaFormat(KMediaType type, HKMediaFormat hMediaFormat) {
  const std::lock_guard controlGuard(control);
  Track& track = TrackOf(*this, type);
  K_TRY(CheckIsWanted(track));
  if (!KStringIsNullOrEmpty(static_cast<MFSource*>(HKMediaSource(source))->fileName)) {
    KBoolean isCurrent;
    K_TRY(KMediaFormatIsCompatibleWith(track.format, hMediaFormat, false, &isCurrent));
    K_ARGUMENT(isCurrent, hMediaFormat, keArgument, "is not compatible with the current media stream");
    return 0;
  }
  KInt32 index;
  K_TRY(FindFormat(track.formats, hMediaFormat, &index));
  const bool wasRunning = IsRunning(*this);
  player.reset();
  const KRef<KMediaFormat> former = SetFormat(*this, track, track.formats[KSizeType(index)]);
  const KResult result = wasRunning ? Play(*this) : Open(*this);
  if (result < 0) {
    SetFormat(*this, track, former);
    Shut(*this);
  }
  return result;
}

KResult MFReader::GetLength(KTimeSpan* pValue) {
  const std::lock_guard guard(lock);
  *pValue = length;
  return 0;
}

KResult MFReader::GetPosition(KTimeSpan* pValue) {
  const std::lock_guard guard(lock);
  if (length >= 0) *pValue = position;
  return 0;
}

KResult MFReader::SetPosition(KTimeSpan value) {
  const std::lock_guard guard(control);
  if (length < 0) return KErrorReportW(keInvalidOperation, u"Seeking is not supported for this stream");
  K_ARGUMENT(value >= 0 && value < length, value, keArgumentOutOfRange, "is out of range");
  seekPosition = value;
  if (!IsRunning(*this)) return 0;
  BeginRun(*this);
  const KResult result = player->Start(value);
  if (result < 0) Shut(*this);
  return result;
}

KResult MFReader::Start() {
  const std::lock_guard guard(control);
  if (IsRunning(*this)) return KErrorReportW(keInvalidOperation, u"Already capturing");
  const KResult result = Play(*this);
  if (result < 0) Shut(*this);
  return result;
}

KResult MFReader::Stop() {
  const std::lock_guard guard(control);
  if (player && isSpent) Shut(*this);
  return 0;
}

KResult MFReader::GetState(KMediaState* pValue) {
  const std::lock_guard guard(lock);
  *pValue = state;
  return 0;
}

KResult MFReader::ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) {
  return Read(*this, video, pTimeStamp, pDuration, phImage);
}

KResult MFReader::ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKSoundBuffer* phSoundBuffer) {
  return Read(*this, audio, pTimeStamp, pDuration, phSoundBuffer);
}
