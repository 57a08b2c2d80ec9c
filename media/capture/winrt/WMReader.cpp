#include "media/capture/winrt/WMReader.h"

#include "core/object/KError.h"
#include "media/capture/ComError.h"
#include "media/image/KImageRotateFlip.h"

namespace {

constexpr std::chrono::milliseconds firstSampleWait(100);

// For whoever holds the tablet: pictures of the front camera are those of a mirror.
KImageRotateFlipType TurnOf(WMOrientation orientation, WMPanel panel) {
  using enum KImageRotateFlipType;
  constexpr struct {
    WMOrientation orientation;
    KImageRotateFlipType front, other;
  } turns[] = {
      {WMOrientation::Portrait, Rotate270, Rotate90},
      {WMOrientation::LandscapeFlipped, Rotate180, Rotate180},
      {WMOrientation::PortraitFlipped, Rotate90, Rotate270},
  };
  const bool isFront = panel == WMPanel::Front;
  KImageRotateFlipType turn = None;
  for (const auto& row : turns)
    if (row.orientation == orientation) turn = isFront ? row.front : row.other;
  return isFront ? turn | FlipX : turn;
}

}  // namespace

static constexpr KMethod constructors[] = {KMethodOf<WMReaderCreate>(u"WMReaderCreate")};
K_OBJECT_TYPE(WMReader, KMediaStreamReader, .constructors = constructors)

KResult WMReaderCreate(HKWMWinRTEngine hEngine, HKWMDeviceSource hSource, KMediaType mediaType,
                       KBoolean isLive, HKMediaReader* phReader) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phReader);
  if (mediaType != KMediaType::Video && mediaType != KMediaType::Audio)
    return KErrorReportW(keArgument, u"Unknown media type", u"mediaType");
  K_TRY(WMPermissionsRequest(hEngine));
  KRef<WMReader> reader;
  K_TRY(KCreate(reader.Out()));
  reader->engine = hEngine;
  reader->isOnTablet = mediaType == KMediaType::Video && WMMachineGet().isSlateTablet;
  K_TRY(WMWinRTEnginePerform(hEngine, [&] {
    return KMediaStreamReaderInit(reader, "WindowsMedia", hSource, mediaType, isLive ? 1 : 0, true);
  }));
  *phReader = reader.Detach();
  return 0;
}

KResult WMReader::ReportMissing(KMediaType) {
  return KErrorReportW(keFailed, u"No supported media formats are found");
}

KResult WMReader::ReportFailure(KResult result) {
  const KInt32 hresult = ComErrorFromResult(result);
  const std::lock_guard guard(lock);
  Track& track = TrackOf(mediaType);
  track.format = track.formats.front();
  track.chosen = nullptr;  // it may be to blame
  return MFFormatError(hresult, nullptr, "   at MediaCapture_Failure\r\n");
}

KResult WMReader::FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted,
                             KInt32* pIndex) {
  for (KSizeType i = 0; i < formats.size(); i++) {
    KBoolean isEqual;
    K_TRY(KObjectEquals(formats[i], hWanted, &isEqual));
    if (isEqual) return KCopyOut(KInt32(i), pIndex);
  }
  return KErrorReportW(keInvalidOperation, u"Media format is not supported");
}

KResult WMReader::Close() {
  return engine ? WMWinRTEnginePerform(engine, [this] { return KMediaStreamReader::Close(); })
                : KMediaStreamReader::Close();
}

KResult WMReader::SetCurrentMediaFormat(KMediaType type, HKMediaFormat hMediaFormat) {
  return WMWinRTEnginePerform(engine, [=, this] {
    const std::lock_guard guard(control);
    return ChangeFormat(TrackOf(type), hMediaFormat);
  });
}

KResult WMReader::Start() {
  K_TRY(WMPermissionsRequest(engine));
  return WMWinRTEnginePerform(engine, [this] {
    const std::lock_guard guard(control);
    if (IsRunning()) return KResult(0);
    K_TRY(Play());
    TrackOf(mediaType).sink.AwaitSample(firstSampleWait);
    return TakeFailure();
  });
}

KResult WMReader::Stop() {
  return WMWinRTEnginePerform(engine, [this] { return KMediaStreamReader::Stop(); });
}

KResult WMReader::ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) {
  K_ARGUMENT_AS(mediaType == KMediaType::Video, u"streamType", keArgumentEnum, "is an invalid enum value");
  KRef<KImage> image;
  K_TRY(KMediaStreamReader::ReadVideoSample(pTimeStamp, pDuration, image.Out()));
  const WMPanel panel = static_cast<HKWMDeviceSource>(HKMediaSource(source))->panel;
  const auto turn = isOnTablet ? TurnOf(WMMachineGet().orientation, panel) : KImageRotateFlipType::None;
  if (image && turn != KImageRotateFlipType::None) return KImageRotateFlip(image, turn, phImage);
  *phImage = image.Detach();
  return 0;
}

KResult WMReader::ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKSoundBuffer* phSoundBuffer) {
  K_ARGUMENT(mediaType == KMediaType::Audio, mediaType, keArgumentEnum, "is an invalid enum value");
  return KMediaStreamReader::ReadAudioSample(pTimeStamp, pDuration, phSoundBuffer);
}
