// A family of scanners with the one that tests play (ScriptedScanner.h).

#pragma once

#include "biometrics/samples/KFinger.h"
#include "devices/manager/KFScanner.h"
#include "devices/modules/KScannerFamilies.h"
#include "platform/DeviceRegistry.h"
#include "tests/KTest.h"
#include "tests/devices/modules/ScriptedScanner.h"
#include "tests/devices/modules/vendors/NextBiometricsDriver.h"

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
    platform::AddDevice({.path = "scanner",
                         .vendorId = vendorId,
                         .maker = maker,
                         .name = "NEXT Biometrics NB-1010-U",  // for the module that asks the driver itself
                         .interfaceClass = nextInterfaceClass,
                         .openDriver = OpenNextBiometricsDriver});
    K_OK(KDeviceManagerRefresh(manager));
    KRef<KDevice> found;
    K_OK(KDeviceManagerGetDevice(manager, 0, found.Out()));
    device = dynamic_cast<HKFScanner>(HKDevice(found));
  }

  template <class Act>
  KResult BeforeARefresh(Act act) {  // which comes at any time
    return KPluginManagerRunLocked(manager->pluginManager, [&] { return act(), KResult(0); });
  }

  // With the vendor's files in another folder; still to be plugged.
  KRef<KPlugin> AddPlugin(std::u16string_view family, const std::string& folder) {
    HKModule hModule = nullptr;
    for (const KScannerFamily& f : KScannerFamilies())
      if (f.name == family) EXPECT_GE(f.moduleOf(&hModule), 0) << KTestLastError();
    KRef<KPlugin> plugin;
    EXPECT_GE(KPluginManagerAddPluginW(manager->pluginManager, hModule, folder, plugin.Out()), 0)
        << KTestLastError();
    return plugin;
  }

  ScriptedScanner& scanner = *TheScriptedScanner();
  KRef<KDeviceManager> manager;
  KRef<KFScanner> device;
  KRef<KFinger> finger;
  KBiometricStatus status = KBiometricStatus::None;
};
