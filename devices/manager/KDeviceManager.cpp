#include "devices/manager/KDeviceManager.h"

#include <algorithm>

#include "core/services/lists/KCollection.h"
#include "devices/manager/KFScanner.h"
#include "devices/manager/KdmHost.h"
#include "platform/DeviceRegistry.h"
#include "platform/Thread.h"

KResult KDevicesModuleOf(HKModule* phModule);

namespace {

constexpr KInt32 refreshInterval = 10000;  // milliseconds, when nothing is heard of devices

KMonitor modulesLock = KMonitorReady;  // held while one is plugged, unplugged, refreshed or connects

KMonitor currentLock = KMonitorReady;
HKDeviceManager hCurrent;

constexpr KMethod methods[] = {KMethodOf<KDeviceManagerRefresh>(u"Refresh")};
constexpr KMember properties[] = {KPropertyOf<KDeviceManagerGetPluginManager>(u"PluginManager")};
constexpr KCollectionMember collections[] = {
    KCollectionOf<KDeviceManagerGetDeviceCount, KDeviceManagerGetDevice>(u"Devices")
        .Changed(
            KEventOf<KDeviceManagerAddDevicesCollectionChanged, KDeviceManagerRemoveDevicesCollectionChanged>(
                u"DevicesCollectionChanged")),
};

// NULL: there is none, or it is ending.
KRef<KDeviceManager> Current() {
  const KMonitorGuard guard(currentLock);
  KRef<KDeviceManager> manager;
  if (hCurrent && KObjectWeakRef(hCurrent) > 0) *manager.Out() = hCurrent;
  return manager;
}

KResult CheckPlugin(HKPlugin hPlugin, void*) {
  return KdmCheckInterface(*static_cast<const KdmInterface*>(hPlugin->pInterface));
}

KResult ForgetPlugin(HKPlugin hPlugin, void*) { return KDeviceManagerRemoveDevices(hPlugin); }

KResult CreatePluginManager(HKPluginManager* phPluginManager) {
  static constexpr KInterfaceVersion version{0x01000107, &kdmHost};
  constexpr KPluginManagerProc lock = [](HKPluginManager, void*) { return modulesLock.Enter(), KResult(0); },
                               unlock = [](HKPluginManager, void*) {
                                 return modulesLock.Leave(), KResult(0);
                               };
  return KPluginManagerCreateWithProcs(KDevicesModuleOf, u"KDeviceManager", &version, 1, u"Kdm", true,
                                       CheckPlugin, nullptr, nullptr, nullptr, nullptr, nullptr, ForgetPlugin,
                                       nullptr, nullptr, nullptr, lock, nullptr, unlock, nullptr,
                                       phPluginManager);
}

KResult KeepRefreshing(void* pDevicesMoved) {
  const KRef<KSyncEvent> devicesMoved(static_cast<HKSyncEvent>(pDevicesMoved));
  for (;;) {
    KBoolean hasMoved;
    K_TRY(KWaitObjectWaitFor(devicesMoved, refreshInterval, &hasMoved));
    const KRef<KDeviceManager> manager = Current();
    if (!manager || manager->devicesMoved != devicesMoved) return 0;  // the one that it works for has ended
    if (const KResult result = KDeviceManagerRefresh(manager); result < 0) KErrorSuppressed(result);
  }
}

const KdmInterface* InterfaceOf(HKPlugin hPlugin) {  // NULL: nobody may call it
  KPluginState state;
  return KPluginGetState(hPlugin, &state) >= 0 && state == KPluginState::Plugged
             ? static_cast<const KdmInterface*>(hPlugin->pInterface)
             : nullptr;
}

KResult GetConnectInterface(HKPlugin hPlugin, const KdmInterface** ppModule) {
  K_NOT_NULL(hPlugin);
  *ppModule = InterfaceOf(hPlugin);
  KBoolean isSupported = false;
  if (*ppModule && (*ppModule)->isConnectToDeviceSupported)
    K_TRY((*ppModule)->isConnectToDeviceSupported(&isSupported));
  return isSupported ? KResult(0) : KErrorReportW(keNotSupported);
}

}  // namespace

K_OBJECT_TYPE(KDeviceManager, KObject, .methods = methods, .properties = properties,
              .collections = collections)
K_COLLECTION_CHANGED(KDeviceManager, hManager, Devices, hManager->devicesChanged)

KResult KDeviceManager::Init() {
  {
    const KMonitorGuard guard(currentLock);
    if (hCurrent) return KErrorReportW(keInvalidOperation, u"There is another device manager");
    hCurrent = this;
  }
  K_TRY(CreatePluginManager(pluginManager.Out()));
  K_TRY(KSyncEventCreate(false, false, devicesMoved.Out()));
  K_TRY(KThreadCreate(KeepRefreshing, devicesMoved, refreshing.Out()));
  const auto wake = [](const platform::Device&, bool, void* pDevicesMoved) {
    (void)KSyncEventSet(static_cast<HKSyncEvent>(pDevicesMoved));
  };
  if (const auto error = platform::SubscribeToDevices(wake, devicesMoved, &subscription))
    return KErrorReportWin32W(error);
  return 0;
}

KResult KDeviceManager::Close() {
  if (subscription) platform::UnsubscribeFromDevices(subscription);
  KResult result = 0;
  for (const HKDevice hDevice : devices) KKeepFirst(result, KDeviceSetLost(hDevice));
  if (pluginManager) KKeepFirst(result, KPluginManagerUnplugAll(pluginManager));
  if (refreshing) {
    KKeepFirst(result, KSyncEventSet(devicesMoved));
    const bool isOwn = refreshing->id == platform::CurrentThreadId();  // a listener dropped the manager
    if (!isOwn) KKeepFirst(result, KThreadJoin(refreshing));
  }
  const KMonitorGuard guard(currentLock);
  if (hCurrent == this) hCurrent = nullptr;
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KDeviceManagerCreate(HKDeviceManager* phManager) { return KCreate(phManager); }
KResult KDeviceManagerGetPluginManager(HKDeviceManager hManager, HKPluginManager* phValue) {
  K_GET(hManager, pluginManager, phValue);
}

KResult KDeviceManagerRefresh(HKDeviceManager hManager) {
  K_NOT_NULL(hManager);
  return KPluginManagerRunLocked(hManager->pluginManager, [&] {
    HKPlugin* arhPlugins;
    KInt32 count;
    K_TRY(KPluginManagerGetPlugins(hManager->pluginManager, &arhPlugins, &count));
    KResult result = 0;
    for (const HKPlugin hPlugin : std::span(arhPlugins, KSizeType(count)))
      if (const KdmInterface* pModule = InterfaceOf(hPlugin)) KKeepFirst(result, pModule->refreshDevices());
    KKeepFirst(result, KObjectFreeArray(reinterpret_cast<HKObject*>(arhPlugins), count));
    return result;
  });
}

KResult KDeviceManagerGetDeviceCount(HKDeviceManager hManager, KInt32* pValue) {
  K_NOT_NULL(hManager);
  const KMonitorGuard guard(hManager->lock);
  return KListGetCount(&hManager->devices, pValue);
}

KResult KDeviceManagerGetDevice(HKDeviceManager hManager, KInt32 index, HKDevice* phValue) {
  K_NOT_NULL(hManager);
  const KMonitorGuard guard(hManager->lock);
  return KCollectionGetObject(hManager->devices, index, phValue);
}

KResult KDeviceManagerGetDevices(HKDeviceManager hManager, HKDevice** parhValues, KInt32* pValueCount) {
  K_NOT_NULL(hManager);
  const KMonitorGuard guard(hManager->lock);
  return KObjectsToArray(hManager->devices.Span(), parhValues, pValueCount);
}

KResult KDeviceManagerGetDeviceById(HKDeviceManager hManager, const KText& id, HKDevice* phValue) {
  K_NOT_NULL(hManager);
  K_NOT_NULL(phValue);
  const KMonitorGuard guard(hManager->lock);
  const auto device = std::ranges::find_if(
      hManager->devices, [&](HKDevice hDevice) { return KStringViewW(hDevice->id) == KStringViewW(id); });
  *phValue = device == hManager->devices.end() ? nullptr : KRef(*device).Detach();
  return 0;
}

KResult KDeviceManagerGetConnectToDeviceParameters(HKPlugin hPlugin, HKParameterDescriptor** parhParameters,
                                                   KInt32* pParameterCount) {
  const KdmInterface* pModule;
  K_TRY(GetConnectInterface(hPlugin, &pModule));
  return pModule->getConnectToDeviceParameters(parhParameters, pParameterCount);
}

KResult KDeviceManagerConnectToDevice(HKDeviceManager hManager, HKPlugin hPlugin, HKPropertyBag hParameters,
                                      HKDevice* phDevice) {
  K_NOT_NULL(hManager);
  K_NOT_NULL(phDevice);
  return KPluginManagerRunLocked(hManager->pluginManager, [&] {
    const KdmInterface* pModule;
    K_TRY(GetConnectInterface(hPlugin, &pModule));
    HKdmDevice handle;
    K_TRY(pModule->connectToDevice(hParameters, &handle, hManager));
    KRef<KDevice> device = KDeviceManagerFindDevice(hPlugin, handle);
    if (!device) return KErrorReportW(keFailed);  // it has gone already
    device->isConnected = true;
    *phDevice = device.Detach();
    return KResult(0);
  });
}

KResult KDeviceManagerDisconnectFromDevice(HKDeviceManager hManager, HKDevice hDevice) {
  K_NOT_NULL(hManager);
  return KPluginManagerRunLocked(hManager->pluginManager, [&] {
    K_TRY(KDeviceCheck(hDevice));
    if (!hDevice->isConnected)
      return KErrorReportW(keInvalidOperation, u"Device was not connected by the program");
    return hDevice->module->disconnectFromDevice(hDevice->handle, hManager);
  });
}

KResult KDeviceManagerAddDevice(HKPlugin hPlugin, HKdmDevice handle) {
  const KRef<KDeviceManager> manager = Current();
  if (!manager) return KErrorReportW(keInvalidOperation, u"There is no device manager");
  KRef<KFScanner> scanner;
  K_TRY(KCreate(scanner.Out()));
  K_TRY(KDeviceInit(scanner, manager, hPlugin, handle));
  const KRef<KDevice> device(scanner);
  KInt32 index;
  {
    const KMonitorGuard guard(manager->lock);
    index = manager->devices.count;
    K_TRY(manager->devices.Add(device));
  }
  return KObjectRaiseItemAdded(manager, index, &device, &manager->devicesChanged);
}

KRef<KDevice> KDeviceManagerFindDevice(HKPlugin hPlugin, HKdmDevice handle) {
  const KRef<KDeviceManager> manager = Current();
  if (!manager) return nullptr;
  const KMonitorGuard guard(manager->lock);
  const auto device = std::ranges::find_if(manager->devices, [=](HKDevice hDevice) {
    return hDevice->plugin == hPlugin && hDevice->handle == handle;
  });
  return device == manager->devices.end() ? nullptr : KRef<KDevice>(*device);
}

KResult KDeviceManagerRemoveDevices(HKPlugin hPlugin, HKdmDevice handle) {
  const KRef<KDeviceManager> manager = Current();
  KResult result = 0;
  for (KInt32 index = 0; manager;) {
    KRef<KDevice> device;
    {
      const KMonitorGuard guard(manager->lock);
      if (index >= manager->devices.count) break;
      device = manager->devices[index];
      if (device->plugin != hPlugin || (handle && device->handle != handle)) {
        index++;
        continue;
      }
      K_TRY(manager->devices.RemoveAt(index));
    }
    KKeepFirst(result, KDeviceSetLost(device));
    KKeepFirst(result, KObjectRaiseItemRemoved(manager, index, &device, &manager->devicesChanged));
  }
  return result;
}
