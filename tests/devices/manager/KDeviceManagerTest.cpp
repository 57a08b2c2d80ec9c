#include "devices/manager/KDeviceManager.h"

#include "core/object/KProperty.h"
#include "devices/manager/KdmHost.h"
#include "platform/DeviceRegistry.h"
#include "tests/KTest.h"

namespace {

// A module of its own making: it has one device, which the program connects.
struct Gate {
  HKPlugin hPlugin;
  void* pOwner;
  KInt32 brightness;
} gate;
const HKdmDevice gateHandle = reinterpret_cast<HKdmDevice>(&gate);

KResult GiveText(HKdmDevice, HKString* phValue) { return KStringCreate(u"Gate", phValue); }
KResult GiveType(HKdmDevice, KDeviceType* pValue) { return *pValue = KDeviceType::FingerScanner, KResult(0); }

KResult GetBrightness(HKdmDevice hDevice, HKValue* phValue, void*) {
  return KValueFromInt32(reinterpret_cast<Gate*>(hDevice)->brightness, KAttributes::None, phValue);
}
KResult SetBrightness(HKdmDevice hDevice, HKValue hValue, void*) {
  return KValueToInt32(hValue, KAttributes::None, nullptr, &reinterpret_cast<Gate*>(hDevice)->brightness);
}
KResult GiveProperties(HKdmDevice, HKPropertyDescriptor** parhProperties, KInt32* pCount) {
  KRef<KCallback> get, set;
  KRef<KPropertyDescriptor> property;
  K_TRY(KCallbackCreate(GetBrightness, nullptr, get.Out()));
  K_TRY(KCallbackCreate(SetBrightness, nullptr, set.Out()));
  K_TRY(KDevicePropertyDescriptorCreate(KDeviceTypeOf, u"Brightness", KInt32TypeOf, KAttributes::Public, get,
                                        set, property.Out()));
  return KObjectsToArray(std::vector{property}, parhProperties, pCount);
}

KdmInterface MakeInterface() {
  KdmInterface table{};
  table.getSupportedDeviceTypes = [](KDeviceType* pValue) { return GiveType(nullptr, pValue); };
  table.refreshDevices = [] { return KResult(0); };
  table.getDeviceType = GiveType;
  table.getDeviceId = table.getDeviceDisplayName = GiveText;
  table.cancelBiometricDevice = [](HKdmDevice, void*) { return KResult(0); };
  table.captureFScanner = [](auto...) { return KResult(0); };
  table.isConnectToDeviceSupported = [](KBoolean* pValue) { return *pValue = true, KResult(0); };
  table.getConnectToDeviceParameters = [](auto...) { return KResult(0); };
  table.connectToDevice = [](HKPropertyBag, HKdmDevice* phDevice, void* pOwner) {
    *phDevice = gateHandle;
    gate.pOwner = pOwner;
    return kdmHost.notifyDeviceAdded(gateHandle, gate.hPlugin, pOwner);
  };
  table.disconnectFromDevice = [](HKdmDevice hDevice, void* pOwner) {
    EXPECT_EQ(pOwner, gate.pOwner);
    K_TRY(kdmHost.notifyDeviceLost(hDevice, gate.hPlugin, pOwner));
    return kdmHost.notifyDeviceRemoved(hDevice, gate.hPlugin, pOwner);
  };
  table.getDeviceProperties = GiveProperties;
  return table;
}
const KdmInterface gateInterface = MakeInterface();
const KInterfaceVersion gateVersions[] = {{0x01000107, &gateInterface}};

KResult GateModuleOf(HKModule* phModule) {
  static constexpr KModuleDeclaration declaration{.name = u"Gate"};
  static std::atomic<HKModule> variable;
  return KModuleRegister(
      [](HKModule* phNew) {
        const KPluginDeclaration plugin{.pluginName = u"Gate",
                                        .interfaceType = u"KDeviceManager",
                                        .interfaceVersions = gateVersions,
                                        .plug = [](HKString, KUInt16, const void*, HKPlugin hPlugin) {
                                          return gate.hPlugin = hPlugin, KResult(0);
                                        }};
        return KPluginModuleCreateDeclared(plugin, declaration, phNew);
      },
      variable, phModule);
}

}  // namespace

TEST(KDeviceManagerTest, ConnectsToWhatTheProgramNames) {
  KRef<KDeviceManager> manager, second;
  K_OK(KDeviceManagerCreate(manager.Out()));
  K_FAILS("-7 There is another device manager", KDeviceManagerCreate(second.Out()));
  HKModule hModule;
  K_OK(GateModuleOf(&hModule));
  KRef<KPlugin> plugin;
  K_OK(KPluginManagerAddPluginW(manager->pluginManager, hModule, u"Gate", plugin.Out()));
  KRef<KDevice> device, found;
  K_FAILS("-6 Operation is not supported",  // it isn't plugged yet
          KDeviceManagerConnectToDevice(manager, plugin, nullptr, device.Out()));
  K_OK(KPluginPlug(plugin));
  K_OK(KDeviceManagerConnectToDevice(manager, plugin, nullptr, device.Out()));
  EXPECT_EQ(KInt32(device->deviceType), 2 | 4 | 8);
  K_OK(KDeviceManagerGetDeviceById(manager, u"Gate", found.Out()));
  EXPECT_EQ(HKDevice(found), HKDevice(device));

  KInt32 brightness = 0;
  K_OK(KObjectSetProperty(device, u"Brightness", KInt32(7)));
  K_OK(KObjectGetProperty(device, u"Brightness", &brightness));
  EXPECT_EQ(brightness, 7);

  K_OK(KDeviceManagerDisconnectFromDevice(manager, device));
  K_FAILS("-7 Device is not available any more", KObjectGetProperty(device, u"Brightness", &brightness));
  K_FAILS("-7 Device is not available any more", KDeviceManagerDisconnectFromDevice(manager, device));
}

TEST(KDeviceManagerTest, EndsInAForkedProcess) {
  KRef<KDeviceManager> manager;
  K_OK(KDeviceManagerCreate(manager.Out()));
  const auto end = [&] {
    alarm(10);
    _exit(manager.Release());
  };
  K_OK(KPluginManagerRunLocked(manager->pluginManager, [&] {  // as its thread does, which looks for scanners
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
    return KResult(0);
  }));
}

TEST(KDeviceManagerTest, RefusesIncompleteModules) {
  KdmInterface table = gateInterface;
  K_OK(KdmCheckInterface(table));
  table.connectToDevice = nullptr;
  K_FAILS("-10 Some connect to device functions are missing", KdmCheckInterface(table));
  table = gateInterface;
  table.getBiometricDeviceSpoofDetection = [](auto...) { return KResult(0); };
  K_FAILS("-10 Some spoof detection functions are missing", KdmCheckInterface(table));
  table = gateInterface;
  table.captureFScanner = nullptr;
  K_FAILS("-10 CaptureFScanner is missing", KdmCheckInterface(table));
}

TEST(KDeviceManagerTest, TellsModulesWhatIsPresent) {
  platform::SetSystemDevicesRoot("/nowhere");
  platform::AddDevice(
      {.path = "a", .vendorId = "1491", .maker = "Futronic Technology", .name = "Scanner 80"});
  const KdmDeviceFilter isOfMaker = [](HKPropertyBag hDevice, void* pMaker, KBoolean* pMatches) {
    KRef<KString> maker;
    K_TRY(KObjectGetProperty(hDevice, u"MFG", maker.Out()));
    *pMatches = KTestText(maker).find(static_cast<const char*>(pMaker)) != std::string::npos;
    return KResult(0);
  };
  char maker[] = "Futronic", otherMaker[] = "Upek";
  const struct {
    const KWChar* vendorId;
    char* maker;
    bool isPresent;
  } usbCases[] = {{u"1491", nullptr, true},     {u"147E", nullptr, false}, {nullptr, maker, true},
                  {nullptr, otherMaker, false}, {u"147E", maker, false},   {nullptr, nullptr, true}};
  for (const auto& c : usbCases) {
    KBoolean isPresent;
    K_OK(kdmHost.isUsbDevicePresent(c.vendorId, c.maker ? isOfMaker : nullptr, c.maker, &isPresent));
    EXPECT_EQ(bool(isPresent), c.isPresent) << &c - usbCases;
  }
  const struct {
    const KWChar *deviceClass, *maker, *name;
    bool isPresent;
  } nameCases[] = {{u"USB", u"Futronic", u"80", true},
                   {u"", nullptr, u"Scanner", true},
                   {u"WINDOWS_PORTABLE_DEVICE", nullptr, nullptr, false},
                   {nullptr, u"Futronic", u"Camera", false}};
  for (const auto& c : nameCases) {
    KBoolean isPresent;
    K_OK(kdmHost.isDevicePresentByName(c.deviceClass, c.maker, c.name, &isPresent));
    EXPECT_EQ(bool(isPresent), c.isPresent) << &c - nameCases;
  }
  KBoolean isPresent;
  K_FAILS("-6 Device class not supported.",
          kdmHost.isDevicePresentByName(u"USB;WINDOWS_PORTABLE_DEVICE", nullptr, nullptr, &isPresent));
  K_FAILS("-11 hPlugin is NULL (hPlugin)",
          kdmHost.notifyDevicePropertyChanged(gateHandle, nullptr, u"SpoofDetection", nullptr));
  platform::RemoveDevice("a");
}
