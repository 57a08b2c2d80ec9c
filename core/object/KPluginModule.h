// Modules that a plug-in manager plugs into a host: they offer versions of an interface, each with its table.

#pragma once

#include "core/object/KModule.h"

struct KDescriptors;
struct KPlugin;

struct KInterfaceVersion {
  KUInt32 versions;        // the lowest and the highest one, each with the major number in its high byte
  const void* pInterface;  // the table of that major version
};
KResult KInterfaceVersionsCheck(const KInterfaceVersion* arInterfaceVersions, KInt32 interfaceVersionCount);

// Names of plug-ins are plain: ASCII, without semicolons, which separate them in lists.
KResult KPluginNameCheck(const KText& hValue);
KResult KPluginNamesCheck(const KText& hValue);

using KPlugProc = KResult (*)(HKString hName, KUInt16 interfaceVersion, const void* pHostInterface,
                              KPlugin* hPlugin);
using KUnplugProc = KResult (*)();
// Members that the plug-in gets beside its type's, made for it alone (core/object/KCustomDescriptor.h).
using KPluginMembersProc = KResult (*)(KPlugin* hPlugin, KDescriptors* pDescriptors);

struct KPluginDeclaration {
  const KWChar *pluginName, *interfaceType;
  std::span<const KInterfaceVersion> interfaceVersions;
  KInt32 priority = 0;                          // the higher one wins
  const KWChar* incompatiblePlugins = nullptr;  // separated by semicolons
  KPlugProc plug = nullptr;
  KUnplugProc unplug = nullptr;
  KPluginMembersProc addMembers = nullptr;
};

struct KPluginModule final : KModule {
  KRef<KString> pluginName, interfaceType, incompatiblePlugins;
  std::vector<KInterfaceVersion> interfaceVersions;
  KInt32 priority = 0;
  KPlugProc plug = nullptr;
  KUnplugProc unplug = nullptr;
  KPluginMembersProc addMembers = nullptr;

  KResult Check() override;
};
using HKPluginModule = KPluginModule*;
K_DECLARE_TYPE(KPluginModule);

KResult KPluginModuleCreate(HKPluginModule* phModule);
KResult KPluginModuleCreateDeclared(const KPluginDeclaration& plugin, const KModuleDeclaration& declaration,
                                    HKModule* phModule);

KResult KPluginModuleSetPluginNameW(HKPluginModule hModule, const KText& value);
KResult KPluginModuleSetInterfaceTypeW(HKPluginModule hModule, const KText& value);
KResult KPluginModuleSetInterfaceVersions(HKPluginModule hModule,
                                          const KInterfaceVersion* arInterfaceVersions,
                                          KInt32 interfaceVersionCount);
KResult KPluginModuleSetPriority(HKPluginModule hModule, KInt32 value);
KResult KPluginModuleSetIncompatiblePluginsW(HKPluginModule hModule, const KText& value);
KResult KPluginModuleSetPlug(HKPluginModule hModule, KPlugProc pProc);
KResult KPluginModuleSetUnplug(HKPluginModule hModule, KUnplugProc pProc);
KResult KPluginModuleSetAddMembers(HKPluginModule hModule, KPluginMembersProc pProc);

KResult KPluginModuleGetPluginName(HKPluginModule hModule, HKString* phValue);
KResult KPluginModuleGetInterfaceType(HKPluginModule hModule, HKString* phValue);
KResult KPluginModuleGetPriority(HKPluginModule hModule, KInt32* pValue);
KResult KPluginModuleGetIncompatiblePlugins(HKPluginModule hModule, HKString* phValue);

// `plugin` is a static constexpr KPluginDeclaration; the rest is as in K_MODULE_GETTER.
#define K_PLUGIN_MODULE_GETTER(Getter, plugin, ...)                                                        \
  KResult Getter(HKModule* phModule) {                                                                     \
    static constexpr KModuleDeclaration declaration{__VA_ARGS__};                                          \
    static std::atomic<HKModule> variable;                                                                 \
    return KModuleRegister(                                                                                \
        [](HKModule* phNew) { return KPluginModuleCreateDeclared(plugin, declaration, phNew); }, variable, \
        phModule);                                                                                         \
  }
