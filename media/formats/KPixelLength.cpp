#include "media/formats/KPixelLength.h"

#include <algorithm>

#include "core/object/KError.h"

KResult KCheckPixelLength(HKStream hStream, KUInt64 pixelBytes, KUInt64 maxCompression) {
  if (!hStream->canSeek) return 0;
  KInt64 position, length;
  K_TRY(KStreamGetPosition(hStream, &position));
  K_TRY(KStreamGetLength(hStream, &length));
  const KUInt64 rest = std::max<KInt64>(length - position, 0);
  return pixelBytes / maxCompression > rest ? KErrorReportW(keEndOfStream) : KResult(0);
}

KResult KCheckBlankLength(KUInt64 fileBytes, KUInt64 pixelBytes) {
  constexpr KUInt64 alwaysAllowed = 1 << 26, maxCompression = 2000;
  return pixelBytes > alwaysAllowed && pixelBytes / maxCompression > fileBytes ? KErrorReportW(keEndOfStream)
                                                                               : KResult(0);
}
