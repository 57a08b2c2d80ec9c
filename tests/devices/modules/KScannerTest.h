// A family of scanners with the one that tests play (ScriptedScanner.h).

#pragma once

#include "biometrics/samples/KFinger.h"
#include "devices/manager/KFScanner.h"
#include "devices/modules/KScannerFamilies.h"
#include "platform/DeviceRegistry.h"
#include "tests/KTest.h"
#include "tests/devices/modules/ScriptedScanner.h"

class KScannerTest : public testing::Test {
 protected:
  KScannerTest() {
    platform::SetSystemDevicesRoot("/nowhere");
    scanner.Reset();
    EXPECT_GE(KDeviceManagerCreate(manager.Out()), 0) << KTestLastError();
    EXPECT_GE(KFingerCreate(finger.Out()), 0) << KTestLastError();
  }
  ~KScannerTest() override { platform::RemoveDevice("scanner"); }

  void PlugIn(const char* vendorId, const char* maker = "", int count = 1) {
    scanner.PlugIn(count);
    platform::AddDevice({.path = "scanner", .vendorId = vendorId, .maker = maker});
    K_OK(KDeviceManagerRefresh(manager));
    KRef<KDevice> found;
    K_OK(KDeviceManagerGetDevice(manager, 0, found.Out()));
    device = dynamic_cast<HKFScanner>(HKDevice(found));
  }

  ScriptedScanner& scanner = *TheScriptedScanner();
  KRef<KDeviceManager> manager;
  KRef<KFScanner> device;
  KRef<KFinger> finger;
  KBiometricStatus status = KBiometricStatus::None;
};
