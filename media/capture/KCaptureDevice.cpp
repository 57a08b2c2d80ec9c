#include "media/capture/KCaptureDevice.h"

#include <algorithm>

#include "core/base/KStringOperations.h"
#include "core/object/KError.h"

namespace {

bool IsOfType(const platform::Device& device, KMediaType mediaType) {
  return device.kind ==
         (mediaType == KMediaType::Video ? platform::DeviceKind::Camera : platform::DeviceKind::Microphone);
}

// The system may tell of another interface of the device, or put the device's id into a longer path.
bool HasId(const platform::Device& device, std::u16string_view id) {
  if (device.kind == platform::DeviceKind::Other || device.interfacePath.empty()) return false;
  const std::string deviceItself = device.interfacePath.substr(0, device.interfacePath.find("#{")) + '#';
  KBoolean isStart = false;
  KInt32 index = -1;
  (void)KStringStartsWith(std::u16string(id) + u'#', deviceItself, true, &isStart);
  (void)KStringIndexOfW(device.interfacePath, id, true, &index);
  return isStart || index >= 0;
}

}  // namespace

std::vector<platform::DevicePointer> KCaptureDevicesGet(KMediaType mediaType) {
  std::vector<platform::DevicePointer> devices = platform::PresentDevices();
  std::erase_if(devices, [&](const platform::DevicePointer& device) {
    return !IsOfType(*device, mediaType) || device->interfacePath.empty() || device->name.empty();
  });
  return devices;
}

KResult KCaptureDeviceOpen(const KText& id, std::unique_ptr<KMediaStream>* pStream) {
  const std::vector<platform::DevicePointer> devices = platform::PresentDevices();
  const auto device = std::ranges::find_if(devices, [&](const platform::DevicePointer& candidate) {
    return candidate->kind != platform::DeviceKind::Other && candidate->interfacePath == KStringViewA(id);
  });
  if (device == devices.end()) return KErrorReportN(keIO, "The device is not connected", id);
  return KMediaStreamOpenDevice(**device, pStream);
}

KResult KCaptureDeviceWatch::Start(const KText& newId, std::function<void()> newOnGone) {
  Stop();
  id = KStringViewW(newId);
  onGone = std::move(newOnGone);
  arrival = 0;
  for (const platform::DevicePointer& device : platform::PresentDevices())
    if (HasId(*device, id)) arrival = std::max(arrival, device->arrival);
  if (const platform::Error error = platform::SubscribeToDevices(Tell, this, &subscription))
    return KErrorReportWin32W(error);
  return 0;
}

void KCaptureDeviceWatch::Stop() {
  if (const int last = std::exchange(subscription, 0)) platform::UnsubscribeFromDevices(last);
}

void KCaptureDeviceWatch::Tell(const platform::Device& device, bool isPresent, void* pWatch) {
  const KCaptureDeviceWatch& watch = *static_cast<KCaptureDeviceWatch*>(pWatch);
  if (!isPresent && device.arrival >= watch.arrival && HasId(device, watch.id)) watch.onGone();
}
