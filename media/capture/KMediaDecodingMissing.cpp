// In place of KMediaDecoding.cpp where FFmpeg's headers were missing when the library was built.

#include "core/object/KError.h"
#include "media/capture/KMediaStream.h"

static KResult Refuse() {
  return KErrorReportW(keNotSupported,
                       u"The library was built without libavformat-dev, which films and cameras need");
}

bool KMediaDecodingIsThere() { return false; }
KResult KMediaStreamOpenFile(const KText&, KMediaType, std::unique_ptr<KMediaStream>*) { return Refuse(); }
KResult KMediaStreamOpenDriver(const platform::Device&, std::unique_ptr<KMediaStream>*) { return Refuse(); }
KResult KMediaDecoderCreate(const KText&, std::unique_ptr<KMediaDecoder>*) { return Refuse(); }
