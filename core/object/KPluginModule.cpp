#include "core/object/KPluginModule.h"

#include <algorithm>

namespace {

KResult CheckName(const KText& hValue, bool isList) {
  K_ARGUMENT(!KStringIsNullOrEmpty(hValue), hValue, keArgument, "is NULL or an empty string");
  const std::u16string_view szValue = KStringViewW(hValue);
  constexpr KSizeType maxLength = 0x3FFFFFFF;
  if (szValue.size() > maxLength) return KErrorReportW(keOverflow);
  K_ARGUMENT(std::ranges::all_of(szValue, [](KWChar c) { return c < 128; }), szValue, keArgument,
             "contains non-ASCII characters");
  K_ARGUMENT(isList || szValue.find(u';') == szValue.npos, szValue, keArgument,
             "contains semicolon character");
  return 0;
}

constexpr KMember properties[] = {
    KPropertyOf<KPluginModuleGetPluginName, KPluginModuleSetPluginNameW>(u"PluginName"),
    KPropertyOf<KPluginModuleGetInterfaceType, KPluginModuleSetInterfaceTypeW>(u"InterfaceType"),
    KPropertyOf<KPluginModuleGetPriority, KPluginModuleSetPriority>(u"Priority"),
    KPropertyOf<KPluginModuleGetIncompatiblePlugins, KPluginModuleSetIncompatiblePluginsW>(
        u"IncompatiblePlugins"),
};

}  // namespace

K_OBJECT_TYPE(KPluginModule, KModule, .properties = properties)

KResult KPluginNameCheck(const KText& hValue) { return CheckName(hValue, false); }
KResult KPluginNamesCheck(const KText& hValue) { return CheckName(hValue, true); }

KResult KInterfaceVersionsCheck(const KInterfaceVersion* arInterfaceVersions, KInt32 interfaceVersionCount) {
  K_NOT_NULL(arInterfaceVersions);
  K_ARGUMENT(interfaceVersionCount >= 1, interfaceVersionCount, keArgumentOutOfRange, "is less than one");
  const auto refuse = [](const KWChar* message) {
    return KErrorReportW(keArgument, message, u"arInterfaceVersions");
  };
  for (KInt32 i = 0; i < interfaceVersionCount; i++) {
    const KUInt32 lowest = arInterfaceVersions[i].versions >> 16,
                  highest = arInterfaceVersions[i].versions & 0xFFFF;
    if (lowest == 0 || lowest >> 8 != highest >> 8 || highest < lowest)
      return refuse(u"One of arInterfaceVersions elements specifies invalid version range");
    for (KInt32 k = 0; k < i; k++)
      if (arInterfaceVersions[k].versions >> 24 == lowest >> 8)
        return refuse(u"Two arInterfaceVersions elements specify the same major version");
    if (!arInterfaceVersions[i].pInterface)
      return refuse(u"arInterfaceVersions element specifies NULL interface");
  }
  return 0;
}

KResult KPluginModule::Check() {
  if (!plug) return KErrorReportW(keArgument, u"KPluginModule does not contain Plug");
  return 0;
}

KResult KPluginModuleCreate(HKPluginModule* phModule) { return KCreate(phModule); }

KResult KPluginModuleCreateDeclared(const KPluginDeclaration& plugin, const KModuleDeclaration& declaration,
                                    HKModule* phModule) {
  KRef<KPluginModule> module;
  K_TRY(KPluginModuleCreate(module.Out()));
  K_TRY(KModuleDeclare(module, declaration));
  K_TRY(KPluginModuleSetPluginNameW(module, plugin.pluginName));
  K_TRY(KPluginModuleSetInterfaceTypeW(module, plugin.interfaceType));
  K_TRY(KPluginModuleSetInterfaceVersions(module, plugin.interfaceVersions.data(),
                                          KInt32(plugin.interfaceVersions.size())));
  K_TRY(KPluginModuleSetPriority(module, plugin.priority));
  K_TRY(KPluginModuleSetIncompatiblePluginsW(module, plugin.incompatiblePlugins));
  K_TRY(KPluginModuleSetPlug(module, plugin.plug));
  K_TRY(KPluginModuleSetUnplug(module, plugin.unplug));
  K_TRY(KPluginModuleSetAddMembers(module, plugin.addMembers));
  *phModule = module.Detach();
  return 0;
}

KResult KPluginModuleSetPluginNameW(HKPluginModule hModule, const KText& value) {
  K_TRY(KModuleCheckChange(hModule));
  K_TRY(KPluginNameCheck(value));
  return KStringGet(value, hModule->pluginName.Out());
}

KResult KPluginModuleSetInterfaceTypeW(HKPluginModule hModule, const KText& value) {
  K_TRY(KModuleCheckChange(hModule));
  K_ARGUMENT(!KStringIsNullOrEmpty(value), value, keArgument, "is NULL or an empty string");
  return KStringGet(value, hModule->interfaceType.Out());
}

KResult KPluginModuleSetInterfaceVersions(HKPluginModule hModule,
                                          const KInterfaceVersion* arInterfaceVersions,
                                          KInt32 interfaceVersionCount) {
  K_TRY(KModuleCheckChange(hModule));
  K_TRY(KInterfaceVersionsCheck(arInterfaceVersions, interfaceVersionCount));
  hModule->interfaceVersions.assign(arInterfaceVersions, arInterfaceVersions + interfaceVersionCount);
  return 0;
}

KResult KPluginModuleSetPriority(HKPluginModule hModule, KInt32 value) {
  return KModuleChange(hModule, &KPluginModule::priority, value);
}

KResult KPluginModuleSetIncompatiblePluginsW(HKPluginModule hModule, const KText& value) {
  K_TRY(KModuleCheckChange(hModule));
  if (value) K_TRY(KPluginNamesCheck(value));
  return KStringGet(value, hModule->incompatiblePlugins.Out());
}

KResult KPluginModuleSetPlug(HKPluginModule hModule, KPlugProc pProc) {
  K_NOT_NULL(pProc);
  return KModuleChange(hModule, &KPluginModule::plug, pProc);
}

KResult KPluginModuleSetUnplug(HKPluginModule hModule, KUnplugProc pProc) {
  return KModuleChange(hModule, &KPluginModule::unplug, pProc);
}

KResult KPluginModuleSetAddMembers(HKPluginModule hModule, KPluginMembersProc pProc) {
  return KModuleChange(hModule, &KPluginModule::addMembers, pProc);
}

KResult KPluginModuleGetPluginName(HKPluginModule hModule, HKString* phValue) {
  K_GET(hModule, pluginName, phValue);
}
KResult KPluginModuleGetInterfaceType(HKPluginModule hModule, HKString* phValue) {
  K_GET(hModule, interfaceType, phValue);
}
KResult KPluginModuleGetPriority(HKPluginModule hModule, KInt32* pValue) { K_GET(hModule, priority, pValue); }
KResult KPluginModuleGetIncompatiblePlugins(HKPluginModule hModule, HKString* phValue) {
  K_GET(hModule, incompatiblePlugins, phValue);
}
