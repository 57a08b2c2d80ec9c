#include "media/capture/windows/KCombinedWinReader.h"

#include "core/object/KError.h"

static constexpr KMethod constructors[] = {KMethodOf<KCombinedWinReaderCreate>(u"KCombinedWinReaderCreate")};

K_OBJECT_TYPE(KCombinedWinReader, KMediaReader, .constructors = constructors)

static KResult CreateBase(const WindowsMediaSource& source, KMediaType mediaType, KUInt32 flags,
                          HKMediaReader* phReader) {
  const auto create = [&](const WindowsMediaSource::Choice& choice) {
    return KMediaFrameworkCreateReader(choice.framework, choice.source, mediaType, flags, phReader);
  };
  const KResult result = create(source.primary);
  const bool isRefused = result == keTimeout || result == keExternal;  // the other stack would be, too
  if (result >= 0 || isRefused || !source.secondary.source) return result;
  KRef<KError> failure;  // tells more than that of the makeshift
  K_TRY(KErrorGetForCode(result, failure.Out()));
  const KResult secondResult = create(source.secondary);
  if (secondResult >= 0) return 0;
  KErrorSuppressed(secondResult);
  return KErrorThrow(failure);
}

KResult KCombinedWinReaderCreate(HKWindowsMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                                 HKMediaReader* phReader) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phReader);
  KRef<KCombinedWinReader> reader;
  K_TRY(KCreate(reader.Out()));
  K_TRY(KMediaReaderInit(reader, "CombinedWindowsMedia", hSource, mediaType, flags));
  K_TRY(CreateBase(*hSource, mediaType, flags, reader->base.Out()));
  *phReader = reader.Detach();
  return 0;
}

KResult KCombinedWinReader::GetMediaFormats(KMediaType type, HKMediaFormat** parhMediaFormats,
                                            KInt32* pFormatCount) {
  return base->GetMediaFormats(type, parhMediaFormats, pFormatCount);
}
KResult KCombinedWinReader::GetCurrentMediaFormat(KMediaType type, HKMediaFormat* phMediaFormat) {
  return base->GetCurrentMediaFormat(type, phMediaFormat);
}
KResult KCombinedWinReader::SetCurrentMediaFormat(KMediaType type, HKMediaFormat hMediaFormat) {
  return base->SetCurrentMediaFormat(type, hMediaFormat);
}
KResult KCombinedWinReader::GetLength(KTimeSpan* pValue) { return base->GetLength(pValue); }
KResult KCombinedWinReader::GetPosition(KTimeSpan* pValue) { return base->GetPosition(pValue); }
KResult KCombinedWinReader::SetPosition(KTimeSpan value) { return base->SetPosition(value); }
KResult KCombinedWinReader::Start() { return base->Start(); }
KResult KCombinedWinReader::ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) {
  return base->ReadVideoSample(pTimeStamp, pDuration, phImage);
}
KResult KCombinedWinReader::ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration,
                                            HKSoundBuffer* phSoundBuffer) {
  return base->ReadAudioSample(pTimeStamp, pDuration, phSoundBuffer);
}
KResult KCombinedWinReader::Stop() { return base->Stop(); }
KResult KCombinedWinReader::Pause() { return base->Pause(); }
KResult KCombinedWinReader::GetState(KMediaState* pValue) { return base->GetState(pValue); }
