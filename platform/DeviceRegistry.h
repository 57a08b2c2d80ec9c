// The devices that are present: those that the system found on its USB ports, its cameras and microphones,
// and those that programs add.

#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/SystemError.h"

namespace platform {

// What answers the requests to a device's driver.
struct DeviceDriver {
  virtual ~DeviceDriver() = default;
  virtual Error Control(std::uint32_t request, const void* pInput, std::size_t inputSize, void* pOutput,
                        std::size_t outputSize, std::int32_t milliseconds, std::size_t* pReturned) = 0;
};

// What a camera or microphone delivers: media/capture/KMediaStream.h says more.
struct CaptureStream {
  virtual ~CaptureStream() = default;
};
enum class DeviceKind { Other, Camera, Microphone };
struct CaptureFormat {
  std::uint32_t code = 0;  // of pictures: four characters, the first lowest, as the system spells them
  std::uint32_t width = 0, height = 0;
  std::uint32_t channelCount = 0;           // of sound
  std::uint32_t rate = 0, rateDivisor = 0;  // pictures or samples a second; 0: not known
};

struct Device {
  std::string path;  // no other device has it at the same time
  std::uint64_t arrival =
      0;  // told by the registry: differs from that of the device that had the path before
  std::string deviceClass = "USB";
  std::string vendorId, productId;  // four hexadecimal digits, "147E"
  std::string maker, name, serialNumber;
  std::string interfaceClass;                                       // of its driver, "{E2B5183A-...}"
  std::function<Error(std::unique_ptr<DeviceDriver>*)> openDriver;  // empty: it has none
  DeviceKind kind = DeviceKind::Other;
  std::string
      interfacePath;  // of a camera or microphone, which programs know it by: "usb#046d#1#{65E8773D-...}"
  std::function<Error(std::unique_ptr<CaptureStream>*)> openStream;  // empty: it has none, or a driver:
  std::string captureDriver, captureAddress;  // as FFmpeg's libavdevice calls them: "v4l2", "/dev/video0"
  std::function<Error(std::vector<CaptureFormat>*)> listFormats;  // that the driver offers; may be empty
};
using DevicePointer = std::shared_ptr<const Device>;

std::vector<DevicePointer> PresentDevices();
void AddDevice(Device device);  // in place of the added one that had the path
void RemoveDevice(const std::string& path);

// Tells of each device that comes, and of each that goes, within a second. Calls come from one thread; they
// neither subscribe nor unsubscribe. Whoever subscribes first and lists the present devices then misses none.
using DeviceProc = void (*)(const Device& device, bool isPresent, void* pParam);
Error SubscribeToDevices(DeviceProc proc, void* pParam, int* pSubscription);
void UnsubscribeFromDevices(int subscription);  // returns when no call runs any more

bool IsDriverLoaded(const std::string& name);

// Where the system describes its devices, and where it has their files.
void SetSystemDevicesRoot(const std::string& path, const std::string& nodesPath = "/dev");
std::string ReadAttribute(const std::string& device, const char* name);  // of a description

}  // namespace platform
