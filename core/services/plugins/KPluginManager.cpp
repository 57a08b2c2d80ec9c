#include "core/services/plugins/KPluginManager.h"

#include <algorithm>

#include "core/services/lists/KCollection.h"
#include "core/services/plugins/KPlugging.h"
#include "core/services/system/KPath.h"

namespace {

KMonitor managersLock = KMonitorReady;
HKPluginManager firstManager;  // the newest one

constexpr KMethod constructors[] = {
    KMethodOf<KPluginManagerCreate>(u"KPluginManagerCreate"),
};
constexpr KMethod methods[] = {
    KMethodOf<KPluginManagerEnsurePluginSearchPerformed>(u"EnsurePluginSearchPerformed"),
    KMethodOf<KPluginManagerRefresh>(u"Refresh"),
    KMethodOf<KPluginManagerPlugAll>(u"PlugAll"),
    KMethodOf<KPluginManagerUnplugAll>(u"UnplugAll"),
    KMethodOf<KPluginManagerAllowsUnplug>(u"AllowsUnplug"),
    KMethodOf<KPluginManagerAddPluginN>(u"AddPlugin"),
    KMethodOf<KPluginManagerAddPluginFromFileN>(u"AddPluginFromFile"),
    KMethodOf<KPluginManagerGetPluginByNameN>(u"GetPluginByName"),
    KMethodOf<KPluginManagerAddDisabledPluginN>(u"AddDisabledPlugin"),
    KMethodOf<KPluginManagerRemoveDisabledPluginN>(u"RemoveDisabledPlugin"),
};
constexpr KMember properties[] = {
    KPropertyOf<KPluginManagerGetPluginSearchPathN, KPluginManagerSetPluginSearchPathN>(u"PluginSearchPath"),
    KPropertyOf<KPluginManagerGetInterfaceTypeN>(u"InterfaceType"),
};
constexpr KCollectionMember collections[] = {
    KCollectionOf<KPluginManagerGetPluginCount, KPluginManagerGetPlugin>(u"Plugins")
        .Changed(
            KEventOf<KPluginManagerAddPluginsCollectionChanged, KPluginManagerRemovePluginsCollectionChanged>(
                u"PluginsCollectionChanged")),
    KCollectionOf<KPluginManagerGetDisabledPluginCount, KPluginManagerGetDisabledPluginN, nullptr, nullptr,
                  nullptr, nullptr, KPluginManagerRemoveDisabledPluginAt, KPluginManagerClearDisabledPlugins>(
        u"DisabledPlugins")
        .Changed(KEventOf<KPluginManagerAddDisabledPluginsCollectionChanged,
                          KPluginManagerRemoveDisabledPluginsCollectionChanged>(
            u"DisabledPluginsCollectionChanged")),
};

// The folder of the host's module, or else that of the core.
KResult GetDefaultSearchPath(HKModule hHostModule, HKString* phValue) {
  KRef<KString> file;
  K_TRY(KModuleGetFileName(hHostModule, file.Out()));
  if (KStringIsNullOrEmpty(file)) {
    HKModule hCore;
    K_TRY(KCoreModuleOf(&hCore));
    K_TRY(KModuleGetFileName(hCore, file.Out()));
  }
  return KPathGetDirectory(file, phValue);
}

// Reads what changes under the lock.
template <class Read>
KResult ReadLocked(HKPluginManager hPluginManager, Read read) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  const KMonitorGuard guard(hPluginManager->lock);
  return read();
}

// `check` looks at the arguments once the host is locked.
template <class Check>
KResult AddPlugin(HKPluginManager hPluginManager, HKModule hModule, const KText& hFileName,
                  const KText& hName, HKPlugin* phPlugin, Check check) {
  KRef<KPlugin> plugin;
  KInt32 index = 0;
  K_TRY(KPluginManagerRunLocked(hPluginManager, [&] {
    K_TRY(check());
    K_NOT_NULL(phPlugin);
    KRef<KString> searchPath, path;
    K_TRY(KPluginManagerGetPluginSearchPathN(hPluginManager, searchPath.Out()));
    K_TRY(KPathCombine(searchPath, hName, path.Out()));
    K_TRY(KEventRaise<KPluginManagerProc>(&hPluginManager->pluginAdding, hPluginManager));
    K_TRY(KPluginCreate(hPluginManager, hModule, hFileName ? path : KRef<KString>(), path, plugin.Out()));
    {
      const KMonitorGuard guard(hPluginManager->lock);
      index = hPluginManager->plugins.count;
      K_TRY(hPluginManager->plugins.Add(plugin));
    }
    return KEventRaise<KPluginManagerProc>(&hPluginManager->pluginAdded, hPluginManager);
  }));
  K_TRY(KObjectRaiseItemAdded(hPluginManager, index, &plugin, &hPluginManager->pluginsChanged));
  *phPlugin = plugin.Detach();
  return 0;
}

// `find` gives an index in the list; the list's count is none.
template <class Find>
KResult RemoveDisabledPlugin(HKPluginManager hPluginManager, Find find) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  KRef<KString> name;
  KResult index;
  {
    const KMonitorGuard guard(hPluginManager->lock);
    auto& names = hPluginManager->disabledPlugins;
    K_TRY(index = find(names));
    if (index == names.count) return 0;
    name = names[index];
    K_TRY(names.RemoveAt(index));
  }
  return KObjectRaiseItemRemoved(hPluginManager, index, &name, &hPluginManager->disabledPluginsChanged);
}

}  // namespace

K_OBJECT_TYPE(KPluginManager, KObject, .constructors = constructors, .methods = methods,
              .properties = properties, .collections = collections)

KResult KPluginManager::Close() {
  const KMonitorGuard guard(managersLock);
  for (HKPluginManager* p = &firstManager; *p; p = &(*p)->next)
    if (*p == this) {
      *p = next;
      break;
    }
  return KObject::Close();
}

KResult KPluginManagerCheck(HKPluginManager hPluginManager) {
  K_NOT_NULL(hPluginManager);
  return hPluginManager->isInitialized
             ? KResult(0)
             : KErrorReportW(keInvalidOperation, u"KPluginManager is uninitialized");
}

KResult KPluginManagerCreate(HKModule hHostModule, const KText& hInterfaceType,
                             const KInterfaceVersion* arInterfaceVersions, KInt32 interfaceVersionCount,
                             const KText& hPluginNamePrefix, KBoolean allowsUnplug,
                             HKCallback hCheckInterface, HKCallback hIsPluginUsed, HKCallback hPlugged,
                             HKCallback hUnplugging, HKCallback hUnplugged, HKCallback hLock,
                             HKCallback hUnlock, HKPluginManager* phPluginManager) {
  K_NOT_NULL(hHostModule);
  K_ARGUMENT(!KStringIsNullOrEmpty(hInterfaceType), hInterfaceType, keArgument, "is NULL or an empty string");
  K_TRY(KInterfaceVersionsCheck(arInterfaceVersions, interfaceVersionCount));
  K_NOT_NULL(hCheckInterface);
  K_NOT_NULL(hLock);
  K_NOT_NULL(hUnlock);
  K_NOT_NULL(phPluginManager);
  KRef<KPluginManager> manager;
  K_TRY(KCreate(manager.Out()));
  manager->hostModule = hHostModule;
  K_TRY(KStringGet(hInterfaceType, manager->interfaceType.Out()));
  manager->interfaceVersions.assign(arInterfaceVersions, arInterfaceVersions + interfaceVersionCount);
  K_TRY(KStringGet(hPluginNamePrefix, manager->pluginNamePrefix.Out()));
  K_TRY(GetDefaultSearchPath(hHostModule, manager->pluginSearchPath.Out()));
  manager->allowsUnplug = allowsUnplug;
  manager->callbacks = {KRef(hCheckInterface), KRef(hIsPluginUsed), KRef(hPlugged), KRef(hUnplugging),
                        KRef(hUnplugged),      KRef(hLock),         KRef(hUnlock)};
  const KMonitorGuard guard(managersLock);
  manager->next = std::exchange(firstManager, manager);
  manager->isInitialized = true;
  *phPluginManager = manager.Detach();
  return 0;
}

KResult KPluginManagerCreateWithProcs(
    KModuleOfProc pHostModuleOf, const KText& hInterfaceType, const KInterfaceVersion* arInterfaceVersions,
    KInt32 interfaceVersionCount, const KText& hPluginNamePrefix, KBoolean allowsUnplug,
    KPluginProc pCheckInterface, void* pCheckInterfaceParam, KPluginIsUsedProc pIsPluginUsed,
    void* pIsPluginUsedParam, KPluginProc pPlugged, void* pPluggedParam, KPluginProc pUnplugging,
    void* pUnpluggingParam, KPluginProc pUnplugged, void* pUnpluggedParam, KPluginManagerProc pLock,
    void* pLockParam, KPluginManagerProc pUnlock, void* pUnlockParam, HKPluginManager* phPluginManager) {
  K_NOT_NULL(pHostModuleOf);
  HKModule hHostModule;
  K_TRY(pHostModuleOf(&hHostModule));
  KPluginManagerCallbacks c;
  K_TRY(KCallbackCreate(pCheckInterface, pCheckInterfaceParam, c.checkInterface.Out()));
  K_TRY(KCallbackCreate(pIsPluginUsed, pIsPluginUsedParam, c.isPluginUsed.Out()));
  K_TRY(KCallbackCreate(pPlugged, pPluggedParam, c.plugged.Out()));
  K_TRY(KCallbackCreate(pUnplugging, pUnpluggingParam, c.unplugging.Out()));
  K_TRY(KCallbackCreate(pUnplugged, pUnpluggedParam, c.unplugged.Out()));
  K_TRY(KCallbackCreate(pLock, pLockParam, c.lock.Out()));
  K_TRY(KCallbackCreate(pUnlock, pUnlockParam, c.unlock.Out()));
  return KPluginManagerCreate(hHostModule, hInterfaceType, arInterfaceVersions, interfaceVersionCount,
                              hPluginNamePrefix, allowsUnplug, c.checkInterface, c.isPluginUsed, c.plugged,
                              c.unplugging, c.unplugged, c.lock, c.unlock, phPluginManager);
}

KResult KPluginManagerGetInstances(HKPluginManager** parhValues, KInt32* pValueCount) {
  K_NOT_NULL(parhValues);
  K_NOT_NULL(pValueCount);
  std::vector<KRef<KPluginManager>> managers;
  const KMonitorGuard guard(managersLock);
  for (HKPluginManager hManager = firstManager; hManager; hManager = hManager->next)
    if (KObjectWeakRef(hManager) > 0) *managers.emplace_back().Out() = hManager;  // not one that is ending
  std::ranges::reverse(managers);
  return KObjectsToArray(managers, parhValues, pValueCount);
}

KResult KPluginManagerGetInterfaceTypeN(HKPluginManager hPluginManager, HKString* phValue) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  K_GET(hPluginManager, interfaceType, phValue);
}

KResult KPluginManagerGetInterfaceVersions(HKPluginManager hPluginManager, KInterfaceVersion* arValues,
                                           KInt32 valuesLength) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  const auto& versions = hPluginManager->interfaceVersions;
  if (!arValues) return KInt32(versions.size());
  K_ARGUMENT(valuesLength >= KInt32(versions.size()), valuesLength, keArgumentOutOfRange, "is insufficient");
  std::ranges::copy(versions, arValues);
  return KInt32(versions.size());
}

KResult KPluginManagerAllowsUnplug(HKPluginManager hPluginManager, KBoolean* pValue) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  K_GET(hPluginManager, allowsUnplug, pValue);
}

KResult KPluginManagerGetPluginSearchPathN(HKPluginManager hPluginManager, HKString* phValue) {
  return ReadLocked(hPluginManager, [=] { K_GET(hPluginManager, pluginSearchPath, phValue); });
}

KResult KPluginManagerSetPluginSearchPathN(HKPluginManager hPluginManager, const KText& hValue) {
  return KPluginManagerRunLocked(hPluginManager, [&] {
    K_ARGUMENT(!KStringIsNullOrEmpty(hValue), hValue, keArgument, "is NULL or an empty string");
    {
      const KMonitorGuard guard(hPluginManager->lock);
      K_TRY(KStringGet(hValue, hPluginManager->pluginSearchPath.Out()));
    }
    return KObjectOnPropertyChangedW(hPluginManager, u"PluginSearchPath");
  });
}

KResult KPluginManagerAddPluginN(HKPluginManager hPluginManager, HKModule hModule, const KText& hName,
                                 HKPlugin* phPlugin) {
  return AddPlugin(hPluginManager, hModule, nullptr, hName, phPlugin, [=] {
    K_NOT_NULL(hModule);
    return KResult(0);
  });
}

KResult KPluginManagerAddPluginFromFileN(HKPluginManager hPluginManager, const KText& hFileName,
                                         HKPlugin* phPlugin) {
  return AddPlugin(hPluginManager, nullptr, hFileName, hFileName, phPlugin, [&] {
    K_ARGUMENT(!KStringIsNullOrEmpty(hFileName), hFileName, keArgument, "is NULL or an empty string");
    return KResult(0);
  });
}

KResult KPluginManagerEnsurePluginSearchPerformed(HKPluginManager hPluginManager) {
  return KPluginManagerCheck(hPluginManager);
}
KResult KPluginManagerPlugAll(HKPluginManager hPluginManager) {
  return KPluginsChange(hPluginManager, nullptr, KPluginPlugging);
}
KResult KPluginManagerUnplugAll(HKPluginManager hPluginManager) {
  return KPluginsChange(hPluginManager, nullptr, KPluginUnplugging);
}
KResult KPluginManagerRefresh(HKPluginManager hPluginManager) {
  return KPluginsChange(hPluginManager, nullptr, KPluginRefreshing);
}

KResult KPluginManagerGetPluginCount(HKPluginManager hPluginManager, KInt32* pValue) {
  return ReadLocked(hPluginManager, [=] { return KListGetCount(&hPluginManager->plugins, pValue); });
}

KResult KPluginManagerGetPlugin(HKPluginManager hPluginManager, KInt32 index, HKPlugin* phValue) {
  return ReadLocked(hPluginManager,
                    [=] { return KCollectionGetObject(hPluginManager->plugins, index, phValue); });
}

KResult KPluginManagerGetPlugins(HKPluginManager hPluginManager, HKPlugin** parhValues, KInt32* pValueCount) {
  return ReadLocked(hPluginManager,
                    [=] { return KObjectsToArray(hPluginManager->plugins.Span(), parhValues, pValueCount); });
}

KResult KPluginManagerGetPluginByNameN(HKPluginManager hPluginManager, const KText& hName,
                                       HKPlugin* phValue) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  K_NOT_NULL(phValue);
  *phValue = nullptr;
  if (KStringIsNullOrEmpty(hName)) return 0;
  const KMonitorGuard guard(hPluginManager->lock);
  const auto& plugins = hPluginManager->plugins;
  const auto plugin = std::ranges::find_if(plugins, [&](HKPlugin hPlugin) {
    return hPlugin->module && KStringViewW(hPlugin->module->pluginName) == KStringViewW(hName);
  });
  return plugin == plugins.end() ? KResult(0) : KCopyOut(*plugin, phValue);
}

KResult KPluginManagerGetDisabledPluginCount(HKPluginManager hPluginManager, KInt32* pValue) {
  return ReadLocked(hPluginManager, [=] { return KListGetCount(&hPluginManager->disabledPlugins, pValue); });
}

KResult KPluginManagerGetDisabledPluginN(HKPluginManager hPluginManager, KInt32 index, HKString* phValue) {
  return ReadLocked(hPluginManager,
                    [=] { return KCollectionGetObject(hPluginManager->disabledPlugins, index, phValue); });
}

KResult KPluginManagerGetDisabledPlugins(HKPluginManager hPluginManager, HKString** parhValues,
                                         KInt32* pValueCount) {
  return ReadLocked(hPluginManager, [=] {
    K_NOT_NULL(parhValues);
    K_NOT_NULL(pValueCount);
    const auto& names = hPluginManager->disabledPlugins;
    return KListToArrayRange(&names, 0, names.count, sizeof(HKString), nullptr,
                             reinterpret_cast<void**>(parhValues), pValueCount);
  });
}

KResult KPluginManagerAddDisabledPluginN(HKPluginManager hPluginManager, const KText& hValue) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  K_TRY(KPluginNameCheck(hValue));
  KRef<KString> name;
  K_TRY(KStringGet(hValue, name.Out()));
  KInt32 index;
  {
    const KMonitorGuard guard(hPluginManager->lock);
    index = hPluginManager->disabledPlugins.count;
    K_TRY(hPluginManager->disabledPlugins.Add(name));
  }
  return KObjectRaiseItemAdded(hPluginManager, index, &name, &hPluginManager->disabledPluginsChanged);
}

KResult KPluginManagerRemoveDisabledPluginN(HKPluginManager hPluginManager, const KText& hValue) {
  return RemoveDisabledPlugin(hPluginManager, [&](const auto& names) {
    const auto name =
        std::ranges::find(names, KStringViewW(hValue), [](HKString h) { return KStringViewW(h); });
    return KResult(KInt32(name - names.begin()));
  });
}

KResult KPluginManagerRemoveDisabledPluginAt(HKPluginManager hPluginManager, KInt32 index) {
  return RemoveDisabledPlugin(hPluginManager, [=](const auto& names) {
    K_INDEX(index, names.count);
    return KResult(index);
  });
}

KResult KPluginManagerClearDisabledPlugins(HKPluginManager hPluginManager) {
  K_TRY(KPluginManagerCheck(hPluginManager));
  {
    const KMonitorGuard guard(hPluginManager->lock);
    if (hPluginManager->disabledPlugins.count == 0) return 0;
    K_TRY(hPluginManager->disabledPlugins.Clear());
  }
  return KObjectRaiseReset(hPluginManager, &hPluginManager->disabledPluginsChanged);
}

K_COLLECTION_CHANGED(KPluginManager, hPluginManager, Plugins, hPluginManager->pluginsChanged)
K_COLLECTION_CHANGED(KPluginManager, hPluginManager, DisabledPlugins, hPluginManager->disabledPluginsChanged)
