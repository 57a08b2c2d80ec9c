#include "core/services/plugins/KPlugin.h"

#include <algorithm>

#include "core/services/plugins/KPlugging.h"
#include "core/services/system/KPath.h"
#include "core/services/system/KStopwatch.h"
#include "platform/System.h"

namespace {

constexpr KMember properties[] = {
    KPropertyOf<KPluginGetName>(u"Name"),         KPropertyOf<KPluginGetFileName>(u"FileName"),
    KPropertyOf<KPluginGetState>(u"State"),       KPropertyOf<KPluginGetError>(u"Error"),
    KPropertyOf<KPluginGetLoadTime>(u"LoadTime"), KPropertyOf<KPluginGetModule>(u"Module"),
    KPropertyOf<KPluginGetPlugTime>(u"PlugTime"), KPropertyOf<KPluginGetSelectedInterfaceVersion>(u"Version"),
};
constexpr KMethod methods[] = {KMethodOf<KPluginPlug>(u"Plug"), KMethodOf<KPluginUnplug>(u"Unplug")};

KResult FailWith(KPlugin& plugin, KPluginState state, KResult result) {
  plugin.state = state;
  return KErrorGetForCode(result, plugin.error.Out());
}

// The file stays loaded once it has given a module, which lives as long as the program.
KResult LoadModule(KPlugin& plugin, HKModule* phModule) {
  platform::Library* pLibrary;
  if (const auto error = platform::LoadLibrary(KPathToSystem(plugin.fileName).c_str(), &pLibrary))
    return FailWith(plugin, KPluginState::LoadError,
                    KErrorReportWin32W(error, nullptr, plugin.fileName, u"   at LoadLibraryW\r\n"));
  void* pModuleOf;
  if (platform::FindSymbol(pLibrary, "KPluginModuleOf", &pModuleOf)) {
    plugin.state = KPluginState::NotRecognized;
    (void)platform::FreeLibrary(pLibrary);
    return 0;
  }
  const KResult result = reinterpret_cast<KModuleOfProc>(pModuleOf)(phModule);
  return result < 0 ? FailWith(plugin, KPluginState::LoadError, result) : KResult(0);
}

// The newest version that both sides speak; none leaves 0.
void SelectInterface(KPlugin& plugin, const KPluginManager& manager) {
  for (const KInterfaceVersion& offered : plugin.module->interfaceVersions) {
    const KUInt32 lowest = offered.versions >> 16, highest = offered.versions & 0xFFFF;
    if (lowest <= plugin.interfaceVersion.value) continue;
    const auto known = std::ranges::find_if(manager.interfaceVersions, [=](const KInterfaceVersion& host) {
      const KUInt32 hostLowest = host.versions >> 16, hostHighest = host.versions & 0xFFFF;
      return hostLowest >> 8 == lowest >> 8 && lowest <= hostHighest && hostLowest <= highest;
    });
    if (known == manager.interfaceVersions.end()) continue;
    plugin.interfaceVersion.value = KUInt16(std::min(highest, known->versions & 0xFFFF));
    plugin.pInterface = offered.pInterface;
    plugin.pHostInterface = known->pInterface;
  }
}

KResult Evaluate(KPlugin& plugin, HKModule hModule, const KPluginManager& manager) {
  plugin.module = dynamic_cast<HKPluginModule>(hModule);
  if (!plugin.module || !plugin.module->isRegistered) {
    plugin.module = nullptr;
    plugin.state = KPluginState::InvalidModule;
    return 0;
  }
  if (plugin.module->interfaceType != manager.interfaceType) {
    plugin.state = KPluginState::InterfaceTypeMismatch;
    return 0;
  }
  SelectInterface(plugin, manager);
  if (plugin.interfaceVersion == KVersion()) {
    plugin.state = KPluginState::InterfaceVersionMismatch;
    return 0;
  }
  if (const KResult result = KPluginCall(manager.callbacks.checkInterface, &plugin); result < 0)
    return FailWith(plugin, KPluginState::InvalidInterface, result);
  plugin.state = KPluginState::Unplugged;
  return 0;
}

template <class Descriptor>
KResult Own(const std::vector<KRef<Descriptor>>& descriptors, HKPlugin hPlugin, const KWChar* failure) {
  for (const KRef<Descriptor>& descriptor : descriptors) {
    KRef<KObject> owner;
    K_TRY(KObjectGetOwner(descriptor, owner.Out()));
    if (owner) return KErrorReportW(keInvalidOperation, failure);
    K_TRY(descriptor->owner.Set(hPlugin));
  }
  return 0;
}

KResult AskForMembers(KPlugin& plugin) {
  const platform::Guard guard(plugin.lock);
  if (plugin.members) return 0;
  KDescriptors members;
  if (plugin.module && plugin.module->addMembers) K_TRY(plugin.module->addMembers(&plugin, &members));
  K_TRY(Own(members.events, &plugin, u"Retrieved KPlugin event is already owned"));
  K_TRY(Own(members.methods, &plugin, u"Retrieved KPlugin method is already owned"));
  K_TRY(Own(members.properties, &plugin, u"Retrieved KPlugin property is already owned"));
  plugin.members = std::move(members);
  return 0;
}

KResult FindProperty(KPlugin& plugin, HKString hName, HKPropertyDescriptor* phProperty) {
  K_TRY(AskForMembers(plugin));
  const auto& added = plugin.members->properties;
  const auto property = std::ranges::find_if(
      added, [=](HKPropertyDescriptor h) { return KStringViewW(h->name) == KStringViewW(hName); });
  *phProperty = property == added.end() ? nullptr : *property;
  return 0;
}

}  // namespace

K_ENUM_TYPE(KPluginState)
K_OBJECT_TYPE(KPlugin, KExpandableObject, .methods = methods, .properties = properties,
              .ownerTypeOf = KPluginManagerTypeOf)

KResult KPlugin::GetOwner(HKObject* phOwner) {
  *phOwner = manager.Get().Detach();
  return 0;
}

KResult KPlugin::GetPropertyValue(HKString hName, HKValue* phValue) {
  HKPropertyDescriptor hProperty;
  K_TRY(FindProperty(*this, hName, &hProperty));
  return hProperty ? hProperty->GetValue(this, phValue) : KExpandableObject::GetPropertyValue(hName, phValue);
}

KResult KPlugin::SetPropertyValue(HKString hName, HKValue hValue) {
  HKPropertyDescriptor hProperty;
  K_TRY(FindProperty(*this, hName, &hProperty));
  return hProperty ? hProperty->SetValue(this, hValue) : KExpandableObject::SetPropertyValue(hName, hValue);
}

KResult KPlugin::AddRuntimeMembers(KDescriptors* pDescriptors) {
  K_TRY(AskForMembers(*this));
  const auto add = [](const auto& source, auto& target) {
    target.insert(target.end(), source.begin(), source.end());
  };
  add(members->methods, pDescriptors->methods);
  add(members->properties, pDescriptors->properties);
  add(members->events, pDescriptors->events);
  return KExpandableObject::AddRuntimeMembers(pDescriptors);
}

KResult KPluginCreate(HKPluginManager hPluginManager, HKModule hModule, const KText& hFileName,
                      const KText& hName, HKPlugin* phPlugin) {
  if (!hModule && !hFileName) return KErrorReportW(keArgument, u"Both hFileName and hModule are NULL");
  if (hModule && hFileName) return KErrorReportW(keArgument, u"Both hFileName and hModule are not NULL");
  K_NOT_NULL(phPlugin);
  KRef<KPlugin> plugin;
  K_TRY(KCreate(plugin.Out()));
  K_TRY(plugin->manager.Set(hPluginManager));
  K_TRY(KStringGet(hName, plugin->name.Out()));
  K_TRY(KStringGet(hFileName, plugin->fileName.Out()));
  if (hFileName) {
    KRef<KStopwatch> stopwatch;
    K_TRY(KStopwatchStartNew(stopwatch.Out()));
    K_TRY(LoadModule(*plugin, &hModule));
    K_TRY(KStopwatchGetElapsed(stopwatch, &plugin->loadTime));
  }
  if (plugin->state == KPluginState::None) K_TRY(Evaluate(*plugin, hModule, *hPluginManager));
  *phPlugin = plugin.Detach();
  return 0;
}

KResult KPluginGetName(HKPlugin hPlugin, HKString* pValue) { K_GET(hPlugin, name, pValue); }
KResult KPluginGetFileName(HKPlugin hPlugin, HKString* pValue) { K_GET(hPlugin, fileName, pValue); }
KResult KPluginGetLoadTime(HKPlugin hPlugin, KTimeSpan* pValue) { K_GET(hPlugin, loadTime, pValue); }
KResult KPluginGetModule(HKPlugin hPlugin, HKPluginModule* pValue) { K_GET(hPlugin, module, pValue); }
KResult KPluginGetSelectedInterfaceVersion(HKPlugin hPlugin, KVersion* pValue) {
  K_GET(hPlugin, interfaceVersion, pValue);
}
KResult KPluginGetInterface(HKPlugin hPlugin, const void** ppValue) { K_GET(hPlugin, pInterface, ppValue); }

#define K_GET_CHANGING(field)                   \
  K_NOT_NULL(hPlugin);                          \
  const platform::Guard guard((hPlugin)->lock); \
  K_GET(hPlugin, field, pValue)
KResult KPluginGetState(HKPlugin hPlugin, KPluginState* pValue) { K_GET_CHANGING(state); }
KResult KPluginGetError(HKPlugin hPlugin, HKError* pValue) { K_GET_CHANGING(error); }
KResult KPluginGetPlugTime(HKPlugin hPlugin, KTimeSpan* pValue) { K_GET_CHANGING(plugTime); }

KResult KPluginPlug(HKPlugin hPlugin) {
  K_NOT_NULL(hPlugin);
  const KRef<KObject> manager = hPlugin->manager.Get();
  if (!manager) return KErrorReportW(keInvalidOperation, u"KPluginManager is uninitialized");
  return KPluginsChange(static_cast<HKPluginManager>(HKObject(manager)), hPlugin, KPluginPlugging);
}

KResult KPluginUnplug(HKPlugin hPlugin) {
  K_NOT_NULL(hPlugin);
  const KRef<KObject> owner = hPlugin->manager.Get();
  const auto manager = static_cast<HKPluginManager>(HKObject(owner));
  if (!manager || !manager->isInitialized) return 0;
  if (!manager->allowsUnplug) return KErrorReportW(keNotSupported);
  return KPluginsChange(manager, hPlugin, KPluginUnplugging);
}
