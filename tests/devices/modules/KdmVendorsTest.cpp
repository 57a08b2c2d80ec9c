// What single families do beyond the others.

#include "tests/devices/modules/KScannerTest.h"

namespace {

using Status = KBiometricStatus;

class KdmFutronicTest : public KScannerTest {
 protected:
  void SetUp() override {
    K_OK(KScannerFamiliesPlug(manager, "Futronic"));
    PlugIn("1491", "Futronic");
  }
};

TEST_F(KdmFutronicTest, RollsFingers) {
  KFImpressionType* arTypes;
  KInt32 count;
  K_OK(KFScannerGetSupportedImpressionTypes(device, &arTypes, &count));
  EXPECT_EQ(count, 2);
  KMemoryFree(arTypes);
  scanner.BringFinger(5);
  finger->impressionType = KFImpressionType::LiveScanRolled;
  K_OK(KFScannerCapture(device, finger, -1, &status));
  EXPECT_EQ(status, Status::Ok);
  EXPECT_EQ(scanner.CallsOf("ftrScanRollAbort"), 1);
  EXPECT_EQ(scanner.CallsOf("ftrScanGetFrame"), 0);
  finger->captureOptions = KBiometricCaptureOptions::Manual;
  K_FAILS("-7 Non-automatic roll capture is not supported", KFScannerCapture(device, finger, -1, &status));
}

TEST_F(KdmFutronicTest, ClosesTheScannerWhateverFails) {
  K_FAILS("-6 Scanner does not support LFD", KFScannerSetSpoofDetection(device, true));
  scanner.Answer("ftrScanGetImageSize", 0x20000004);
  K_FAILS("-6 The device does not support the requested feature",
          KFScannerCapture(device, finger, -1, &status));
  scanner.Answer("ftrScanGetImageSize", 5);  // a number of the system's
  EXPECT_EQ(KFScannerCapture(device, finger, -1, &status), keSecurity);
  EXPECT_EQ(scanner.CallsOf("ftrScanOpenDeviceOnInterface"), scanner.CallsOf("ftrScanCloseDevice"));
}

class KdmUpekTest : public KScannerTest {
 protected:
  void SetUp() override { K_OK(KScannerFamiliesPlug(manager, "Upek")); }
};

TEST_F(KdmUpekTest, TellsTheLibrarysErrors) {
  PlugIn("0483");
  scanner.Answer("ABSRawGrabImage", -5002);
  EXPECT_EQ(KFScannerCapture(device, finger, -1, &status), keFailed);
  KRef<KError> error;
  K_OK(KErrorGetLast(0, error.Out()));
  EXPECT_EQ(KTestText(error->message), "Internal error");
  ASSERT_EQ(error->innerErrors.size(), 1u);
  EXPECT_EQ(error->innerErrors[0]->externalError, -5002);
  EXPECT_EQ(KTestText(error->innerErrors[0]->externalCallStack), "   at ABSRawGrabImage\r\n");
}

TEST_F(KdmUpekTest, LeavesOutAScannerThatDoesNotOpen) {
  scanner.Answer("ABSListImageFormats", -5001);
  scanner.PlugIn();
  platform::AddDevice({.path = "scanner", .vendorId = "147E"});
  K_OK(KDeviceManagerRefresh(manager));
  KInt32 count;
  K_OK(KDeviceManagerGetDeviceCount(manager, &count));
  EXPECT_EQ(count, 0);
  K_OK(manager.Release());  // and with it the thread that refreshes
  EXPECT_GT(scanner.CallsOf("ABSOpen"), 0);
  EXPECT_EQ(scanner.CallsOf("ABSOpen"), scanner.CallsOf("ABSClose"));
}

}  // namespace
