// A plug-in in a file of its own, for KPluginManagerTest.

#include "core/services/plugins/KPlugin.h"

static constexpr int table = 0;
static constexpr KInterfaceVersion versions[] = {{0x01000105, &table}};
static constexpr KPluginDeclaration plugin{
    .pluginName = u"FromFile",
    .interfaceType = u"Scanners",
    .interfaceVersions = versions,
    .plug = [](HKString, KUInt16, const void*, HKPlugin) -> KResult { return 0; },
};
K_PLUGIN_MODULE_GETTER(KPluginModuleOf, plugin, .name = u"FromFile")
