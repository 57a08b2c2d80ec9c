#include "platform/DeviceRegistry.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <mutex>

namespace platform {
namespace {

class DeviceRegistryTest : public testing::Test {
 protected:
  DeviceRegistryTest() {
    char pattern[] = "/tmp/k-devices-XXXXXX";
    root = mkdtemp(pattern);
    SetSystemDevicesRoot(root);
  }
  ~DeviceRegistryTest() override {
    SetSystemDevicesRoot("/sys");
    std::filesystem::remove_all(root);
  }

  void Write(const std::string& device, const std::string& attribute, const std::string& value) {
    const auto folder = root / "bus/usb/devices" / device;
    std::filesystem::create_directories(folder);
    std::ofstream(folder / attribute) << value << '\n';
  }

  std::filesystem::path root;
};

class Listener {
 public:
  Listener() { EXPECT_EQ(SubscribeToDevices(Hear, this, &subscription), 0); }
  ~Listener() { UnsubscribeFromDevices(subscription); }

  std::string Next() {
    std::unique_lock guard(lock);
    if (!changed.wait_for(guard, std::chrono::seconds(30), [this] { return !heard.empty(); }))
      return "nothing";
    std::string first = heard.front();
    heard.erase(heard.begin());
    return first;
  }

 private:
  static void Hear(const Device& device, bool isPresent, void* pParam) {
    auto* listener = static_cast<Listener*>(pParam);
    std::lock_guard guard(listener->lock);
    listener->heard.push_back((isPresent ? "+" : "-") + device.name);
    listener->changed.notify_all();
  }

  int subscription;
  std::mutex lock;
  std::condition_variable changed;
  std::vector<std::string> heard;
};

TEST_F(DeviceRegistryTest, ReadsWhatTheSystemFound) {
  EXPECT_TRUE(PresentDevices().empty());
  Write("1-2", "idVendor", "147e");
  Write("1-2", "idProduct", "2016");
  Write("1-2", "manufacturer", "Reader Works");
  Write("1-2", "product", "Touch 2");
  Write("1-2:1.0", "bInterfaceClass", "ff");
  const auto devices = PresentDevices();
  ASSERT_EQ(devices.size(), 1u);
  EXPECT_EQ(devices[0]->vendorId + ":" + devices[0]->productId, "147E:2016");
  EXPECT_EQ(devices[0]->maker, "Reader Works");
  EXPECT_EQ(devices[0]->name, "Touch 2");
  EXPECT_EQ(devices[0]->serialNumber, "");
}

TEST_F(DeviceRegistryTest, SubscribersHearWhatComesAndGoes) {
  Write("1-1", "idVendor", "0001");
  Write("1-1", "product", "old");
  Write("1-1", "devnum", "4");
  Listener listener;
  AddDevice({.path = "test", .name = "added"});
  EXPECT_EQ(listener.Next(), "+added");
  AddDevice({.path = "test", .name = "exchanged"});  // plugged again before anybody looked
  EXPECT_EQ(listener.Next(), "-added");
  EXPECT_EQ(listener.Next(), "+exchanged");
  RemoveDevice("test");
  EXPECT_EQ(listener.Next(), "-exchanged");
  Write("1-1", "devnum", "5");
  EXPECT_EQ(listener.Next(), "-old");
  EXPECT_EQ(listener.Next(), "+old");
}

TEST_F(DeviceRegistryTest, NobodyHearsWhatWasBefore) {
  {
    Listener former;
    Write("1-1", "product", "old");
    Write("1-1", "idVendor", "0001");  // by which it is a device
    EXPECT_EQ(former.Next(), "+old");
  }
  std::filesystem::remove_all(root / "bus");
  Listener listener;
  AddDevice({.path = "test", .name = "added"});
  EXPECT_EQ(listener.Next(), "+added");
  RemoveDevice("test");
}

// Whoever may not open them is told of them all the same, and then hears why.
TEST_F(DeviceRegistryTest, TellsOfCamerasAndMicrophones) {
  SetSystemDevicesRoot(root, root / "dev");
  Listener listener;
  const auto describe = [&](const std::string& path, const char* attribute, const char* value) {
    std::filesystem::create_directories(root / "class" / path);
    std::ofstream(root / "class" / path / attribute) << value << '\n';
  };
  describe("video4linux/video7", "name", "Webcam");
  describe("video4linux/video7", "index", "0");
  EXPECT_EQ(listener.Next(), "+Webcam");
  describe("video4linux/video8", "index", "1");  // tells more about the pictures
  describe("sound/card2", "id", "Headset");
  describe("sound/pcmC2D0p", "pcm_class", "generic");
  describe("sound/pcmC2D0c", "pcm_class", "generic");
  EXPECT_EQ(listener.Next(), "+Headset, 0");
  const auto devices = PresentDevices();
  ASSERT_EQ(devices.size(), 2u);
  EXPECT_EQ(devices[0]->kind, DeviceKind::Camera);
  EXPECT_EQ(devices[1]->kind, DeviceKind::Microphone);
  std::filesystem::remove_all(root / "class/video4linux/video7");
  EXPECT_EQ(listener.Next(), "-Webcam");
}

TEST_F(DeviceRegistryTest, KnowsLoadedDrivers) {
  std::filesystem::create_directories(root / "module/reader");
  EXPECT_TRUE(IsDriverLoaded("reader"));
  EXPECT_FALSE(IsDriverLoaded("other"));
  EXPECT_FALSE(IsDriverLoaded(""));
  EXPECT_FALSE(IsDriverLoaded("../module"));
}

}  // namespace
}  // namespace platform
