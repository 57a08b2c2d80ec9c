#include "media/capture/KMediaStream.h"

#include "core/object/KError.h"

KResult KMediaStream::Choose(KInt32) { return KErrorReportW(keNotSupported); }
KResult KMediaStream::Seek(KTimeSpan) {
  return KErrorReportW(keInvalidOperation, u"Seeking is not supported for this stream");
}

KResult KMediaStreamOpenDevice(const platform::Device& device, std::unique_ptr<KMediaStream>* pStream) {
  K_NOT_NULL(pStream);
  if (!device.captureDriver.empty()) return KMediaStreamOpenDriver(device, pStream);
  if (!device.openStream) return KErrorReportN(keNotSupported, "The device has no stream", device.name);
  std::unique_ptr<platform::CaptureStream> stream;
  if (const platform::Error error = device.openStream(&stream))
    return KErrorReportWin32W(error, nullptr, device.name);
  auto* opened = dynamic_cast<KMediaStream*>(stream.get());
  if (!opened) return KErrorReportN(keNotSupported, "The device has no stream", device.name);
  (void)stream.release();
  pStream->reset(opened);
  return 0;
}
