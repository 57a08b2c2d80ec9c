#include "media/capture/mediafoundation/MFReader.h"

#include "core/object/KError.h"
#include "media/capture/KVideoFormat.h"

static constexpr KMethod constructors[] = {KMethodOf<MFReaderCreate>(u"MFReaderCreate")};
K_OBJECT_TYPE(MFReader, KMediaStreamReader, .constructors = constructors)

KResult MFReaderCreate(KMediaStreamSource* hSource, KMediaType mediaType, KUInt32 flags,
                       HKMediaReader* phReader) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phReader);
  KRef<MFReader> reader;
  K_TRY(KCreate(reader.Out()));
  const bool isFile = !KStringIsNullOrEmpty(hSource->fileName);
  K_TRY(KMediaStreamReaderInit(reader, "MediaFoundation", hSource, mediaType, flags, !isFile));
  *phReader = reader.Detach();
  return 0;
}

KResult MFReader::ReportMissing(KMediaType type) {
  return KErrorReportN(keFailed, type == KMediaType::Video ? "There is no video stream in the media source"
                                                           : "There is no audio stream in the media source");
}

// Formats that differ only in what one of them doesn't tell.
KResult MFReader::FindFormat(std::span<const KRef<KMediaFormat>> formats, HKMediaFormat hWanted,
                             KInt32* pIndex) {
  const auto rateOf = [](HKMediaFormat hFormat) {
    const auto* format = dynamic_cast<HKVideoFormat>(hFormat);
    return format ? format->frameRate : KURational{};
  };
  *pIndex = -1;
  for (KSizeType i = 0; i < formats.size() && *pIndex < 0; i++) {
    KBoolean isCompatible;
    K_TRY(KMediaFormatIsCompatibleWith(formats[i], hWanted, false, &isCompatible));
    if (isCompatible && rateOf(formats[i]) == rateOf(hWanted)) *pIndex = KInt32(i);
  }
  return *pIndex >= 0 ? KResult(0) : KErrorReportW(keArgument, u"Unsupported media format", u"hMediaFormat");
}

KResult MFReader::SetCurrentMediaFormat(KMediaType type, HKMediaFormat hMediaFormat) {
  const std::lock_guard guard(control);
  Track& track = TrackOf(type);
  if (!IsFile()) return ChangeFormat(track, hMediaFormat);
  KBoolean isCurrent;
  K_TRY(KMediaFormatIsCompatibleWith(track.format, hMediaFormat, false, &isCurrent));
  K_ARGUMENT(isCurrent, hMediaFormat, keArgument, "is not compatible with the current media stream");
  return 0;
}

KResult MFReader::SetPosition(KTimeSpan value) {
  const std::lock_guard guard(control);
  if (length < 0) return KErrorReportW(keInvalidOperation, u"Seeking is not supported for this stream");
  K_ARGUMENT(value >= 0 && value < length, value, keArgumentOutOfRange, "is out of range");
  isRewound |= CanStart();
  return Seek(value);
}

KResult MFReader::Start() {
  const std::lock_guard guard(control);
  if (!std::exchange(isRewound, false) && !CanStart())
    return KErrorReportW(keInvalidOperation, u"Already capturing");
  return Play();
}
