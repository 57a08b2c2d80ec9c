/*
 * Compares the bytes that a header promises with the bytes left in the stream, so that a reader
 * can refuse before it allocates. Streams that can't seek pass unchecked, because their rest can't
 * be measured.
 */
#include "media/formats/KPixelLength.h"

#include <algorithm>

#include "core/object/KError.h"

static KResult GetRest(HKStream hStream, KUInt64* pSize) {
  KInt64 position, length;
  K_TRY(KStreamGetPosition(hStream, &position));
  // A position beyond the end counts as no rest, not as a huge unsigned number.
  K_TRY(KStreamGetLength(hStream, &length));
  *pSize = std::max<KInt64>(length - position, 0);
  return 0;
}

KResult KCheckPixelLength(HKStream hStream, KUInt64 pixelBytes, KUInt64 maxCompression) {
  if (!hStream->canSeek) return 0;
  KUInt64 rest;
  K_TRY(GetRest(hStream, &rest));
  // The division rounds down, so a promise below maxCompression bytes passes even with nothing
  // left.
  return pixelBytes / maxCompression > rest ? KErrorReportW(keEndOfStream) : KResult(0);
}

KResult KCheckBlankLength(HKStream hStream, KUInt64 pixelBytes) {
  if (!hStream->canSeek) return 0;
  KUInt64 rest;
  K_TRY(GetRest(hStream, &rest));
  return KCheckBlankLength(rest, pixelBytes);
}

KResult KCheckBlankLength(KUInt64 fileBytes, KUInt64 pixelBytes, KUInt64 alwaysAllowed) {
  constexpr KUInt64 maxCompression = 2000;
  return pixelBytes > alwaysAllowed && pixelBytes / maxCompression > fileBytes ? KErrorReportW(keEndOfStream)
                                                                               : KResult(0);
}
