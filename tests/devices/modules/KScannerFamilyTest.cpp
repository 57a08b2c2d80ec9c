// What every family does with its scanner: a row says how the scanner shows itself.

#include <thread>

#include "tests/devices/modules/KScannerTest.h"

namespace {

using Status = KBiometricStatus;

struct Family {
  const char *name, *vendorId, *maker;
  std::string displayName, id, make, model, serialNumber;
  int width = ScriptedScanner::width, height = ScriptedScanner::height;
  int resolution = ScriptedScanner::resolution;
};

void PrintTo(const Family& family, std::ostream* pStream) { *pStream << family.name; }

const Family families[] = {
    {"Futronic", "1491", "Futronic Technology", "Futronic Model 8 #5", "Futronic Model 8 F-77", "Futronic",
     "Model 8", "F-77"},
    {"HFSecurity", "2009", "", "HFSecurity FingerScanner", "HFSecurity FingerScanner", "HFSecurity",
     "FingerScanner", "", 256, 288},
    {"Hongda", "7D45", "", "Hongda S680 S #1", "Hongda S680 S #1", "Hongda", "S680 S", ""},
    {"Id3Certis", "", "", "Certis V2 Bio #1", "Certis V2 Bio #1", "Certis", "V2 Bio", ""},
    {"Jenetric", "152A", "", "Jenetric LIVETOUCH quattro Compact", "Jenetric LIVETOUCH quattro Compact J-1",
     "Jenetric", "LIVETOUCH quattro Compact", "J-1"},
    {"Koehlke", "04D9", "", "Koehlke KIAU-5110B3", "Koehlke KIAU-5110B3", "Koehlke", "KIAU-5110B3", ""},
    {"NextBiometrics", "298D", "", "NEXT Biometrics NB-1010-U #1", "NEXT Biometrics NB-1010-U {X-1}", "NEXT",
     "NB-1010-U", "X-1", nextWidth, nextHeight, nextResolution},
    {"Nitgen", "0A86", "", "NITGEN Test reader (FDU05) #1", "NITGEN Test reader (FDU05) #1", "NITGEN",
     "Test reader (FDU05)", ""},
    {"NitgenNBioScan", "0A86", "", "Test reader (DFDU-500P) #1", "Test reader (DFDU-500P) #1", "NITGEN",
     "Test reader (DFDU-500P)", ""},
    {"SecuGen", "1162", "", "SecuGen Hamster Plus #1", "SecuGen Hamster Plus {S-1}", "SecuGen",
     "Hamster Plus", "S-1"},
    {"Startek", "0BCA", "", "Startek FC320U #1", "Startek FC320U #1", "Startek", "FC320U", ""},
    {"SupremaBioMini", "16D1", "", "Suprema BioMini Slim 2 #1", "Suprema BioMini Slim 2 {B-12}", "Suprema",
     "BioMini Slim 2", "B-12"},
    {"Upek", "147E", "", "Upek TCS3C #1", "Upek TCS3C usb:1", "Upek", "TCS3C", ""},
};

class KScannerFamilyTest : public KScannerTest, public testing::WithParamInterface<Family> {
 protected:
  void SetUp() override { K_OK(KScannerFamiliesPlug(manager, GetParam().name)); }

  void PlugIn() { KScannerTest::PlugIn(GetParam().vendorId, GetParam().maker); }
  void PullOut() {
    scanner.Unplug();
    platform::RemoveDevice("scanner");
  }
  KInt32 DeviceCount() {
    KInt32 count = -1;
    EXPECT_GE(KDeviceManagerGetDeviceCount(manager, &count), 0);
    return count;
  }
  bool IsCapturing() {
    const KMonitorGuard guard(device->lock);
    return device->capture != nullptr;
  }
  template <class Act>
  KResult CaptureWhile(Act act, KInt32 timeout = -1) {  // on another thread
    std::thread other([&] {
      for (int i = 0; i < 5000 && !IsCapturing(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      act();
    });
    const KResult result = KFScannerCapture(device, finger, timeout, &status);
    other.join();
    return result;
  }
};

TEST_P(KScannerFamilyTest, ListsItsScanner) {
  EXPECT_EQ(DeviceCount(), 0);
  PlugIn();
  ASSERT_TRUE(device);
  const Family& family = GetParam();
  EXPECT_EQ(KTestText(device->displayName), family.displayName);
  EXPECT_EQ(KTestText(device->id), family.id);
  EXPECT_EQ(KTestText(device->make), family.make);
  EXPECT_EQ(KTestText(device->model), family.model);
  EXPECT_EQ(KTestText(device->serialNumber), family.serialNumber);
  K_OK(KDeviceManagerRefresh(manager));
  EXPECT_EQ(DeviceCount(), 1);
  PullOut();
  K_OK(KDeviceManagerRefresh(manager));
  EXPECT_EQ(DeviceCount(), 0);
  K_FAILS("-7 Device is not available any more", KFScannerCapture(device, finger, -1, &status));
}

TEST_P(KScannerFamilyTest, CapturesAFinger) {
  PlugIn();
  for (int i = 0; i < 2; i++) {
    scanner.BringFinger(12);
    K_OK(KFScannerCapture(device, finger, -1, &status));
    EXPECT_EQ(status, Status::Ok);
    const KRef<KImage> image = finger->image.Get();
    ASSERT_TRUE(image);
    const Family& family = GetParam();
    ASSERT_EQ(image->width, KUInt32(family.width));
    ASSERT_EQ(image->height, KUInt32(family.height));
    EXPECT_EQ(image->horzResolution, family.resolution);
    const auto print = ScriptedScanner::PrintOf(family.width, family.height);
    EXPECT_EQ(std::memcmp(image->Row(0), print.data(), print.size()), 0);
    K_OK(KFrictionRidgeSetImage(finger, nullptr));
  }
}

TEST_P(KScannerFamilyTest, CapturesOnceAtATimeAndUntilItIsCancelled) {
  PlugIn();
  K_OK(CaptureWhile([this] {
    KRef<KFinger> other;
    Status otherStatus;
    K_OK(KFingerCreate(other.Out()));
    K_FAILS("-7 Scanner is already capturing", KFScannerCapture(device, other, 5000, &otherStatus));
    K_OK(KDeviceManagerRefresh(manager));
    K_OK(KFScannerCancel(device));
  }));
  EXPECT_EQ(status, Status::Canceled);
  K_OK(KFScannerCancel(device));
  scanner.BringFinger(12);  // the cancel was for that capture alone
  K_OK(KFScannerCapture(device, finger, -1, &status));
  EXPECT_EQ(status, Status::Ok);
}

TEST_P(KScannerFamilyTest, EndsWhenTheTimeIsOver) {
  PlugIn();
  K_OK(KFScannerCapture(device, finger, 50, &status));
  EXPECT_EQ(status, Status::Timeout);
}

TEST_P(KScannerFamilyTest, EndsWhenTheScannerIsUnplugged) {
  PlugIn();
  const KResult result = CaptureWhile([this] { PullOut(); });
  if (result >= 0)
    EXPECT_EQ(status, Status::InternalError);  // all that some libraries say
  else
    EXPECT_NE(KTestLastError(), "none");
}

TEST_P(KScannerFamilyTest, TakesFingersAgainAfterALooseContact) {
  PlugIn();
  const auto capture = [this] {
    scanner.BringFinger(12);
    return KFScannerCapture(device, finger, 5000, &status);
  };
  (void)CaptureWhile([this] { scanner.Replug(); }, 300);  // fails, or waits in vain
  K_OK(capture());
  EXPECT_EQ(status, Status::Ok);
  scanner.Replug();
  (void)capture();  // some notice it only now, and fail
  K_OK(capture());
  EXPECT_EQ(status, Status::Ok);
}

INSTANTIATE_TEST_SUITE_P(, KScannerFamilyTest, testing::ValuesIn(families),
                         [](const auto& info) { return info.param.name; });

}  // namespace
