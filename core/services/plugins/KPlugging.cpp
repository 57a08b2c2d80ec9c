#include "core/services/plugins/KPlugging.h"

#include <algorithm>
#include <ranges>

#include "core/services/system/KStopwatch.h"

namespace {

template <class V>
void Set(KPlugin& plugin, V KPlugin::*field, const std::type_identity_t<V>& value) {
  const platform::Guard guard(plugin.lock);
  plugin.*field = value;
}

void Suppress(KResult result) {
  if (result < 0) KErrorSuppressed(result);
}

void KeepError(KPlugin& plugin, KResult result) {  // the first one tells why
  if (result >= 0) return;
  if (plugin.error) return KErrorSuppressed(result);
  KRef<KError> error;
  if (KErrorGetForCode(result, error.Out()) >= 0) Set(plugin, &KPlugin::error, error);
}

// ---- Who may run beside whom ----

bool Names(HKString hNames, HKString hName) {
  return std::ranges::any_of(std::views::split(KStringViewW(hNames), u';'),
                             [=](const auto& name) { return std::ranges::equal(name, KStringViewW(hName)); });
}

bool IsDisabled(const KPluginManager& manager, const KPluginModule& module) {
  return std::ranges::find(manager.disabledPlugins, module.pluginName) != manager.disabledPlugins.end();
}

// What the plug-in comes to: Plugged when nothing is against it.
KPluginState Judge(KPluginManager& manager, const KPlugin& plugin) {
  const KMonitorGuard guard(manager.lock);
  const KPluginModule& own = *plugin.module;
  if (IsDisabled(manager, own)) return KPluginState::Disabled;
  for (const HKPlugin hOther : manager.plugins) {
    if (hOther == &plugin || !hOther->module) continue;
    const KPluginModule& other = *hOther->module;
    const bool yields = other.priority > own.priority;
    if ((hOther->state > KPluginState::Duplicate || yields) && other.pluginName == own.pluginName)
      return KPluginState::Duplicate;
    if (hOther->state != KPluginState::Plugged && (!yields || IsDisabled(manager, other))) continue;
    if (Names(other.incompatiblePlugins, own.pluginName) || Names(own.incompatiblePlugins, other.pluginName))
      return KPluginState::IncompatibleWithOtherPlugins;
  }
  return KPluginState::Plugged;
}

// ---- Plugging ----

KResult Stop(const KPluginManager& manager, KPlugin& plugin) {
  if (plugin.module->unplug) KeepError(plugin, KCatchShortage(plugin.module->unplug));
  const KResult result = KPluginCall(manager.callbacks.unplugged, &plugin);
  Set(plugin, &KPlugin::state, KPluginState::Unused);
  return result;
}

KResult Reset(const KPluginManager& manager, KPlugin& plugin) {
  Set(plugin, &KPlugin::error, nullptr);
  Set(plugin, &KPlugin::plugTime, {});
  if (plugin.state == KPluginState::Plugged) {
    K_TRY(KPluginCall(manager.callbacks.unplugging, &plugin));  // the host may keep it
    return Stop(manager, plugin);
  }
  Set(plugin, &KPlugin::state, KPluginState::Unused);
  return 0;
}

KResult Start(const KPluginManager& manager, KPlugin& plugin) {
  K_TRY(KCatchShortage([&] {
    return plugin.module->plug(plugin.name, plugin.interfaceVersion.value, plugin.pHostInterface, &plugin);
  }));
  return KPluginCall(manager.callbacks.plugged, &plugin);
}

KResult Plug(KPluginManager& manager, KPlugin& plugin) {
  const KPluginState state = Judge(manager, plugin);
  if (state != KPluginState::Plugged) {
    Set(plugin, &KPlugin::state, state);
    return 0;
  }
  KRef<KStopwatch> stopwatch;
  K_TRY(KStopwatchStartNew(stopwatch.Out()));
  Set(plugin, &KPlugin::state, KPluginState::Plugged);
  if (const KResult result = Start(manager, plugin); result < 0) {
    KeepError(plugin, result);
    Suppress(KPluginCall(manager.callbacks.unplugging, &plugin));  // no one can keep it now
    Suppress(Stop(manager, plugin));
    Set(plugin, &KPlugin::state, KPluginState::PluggingError);
  }
  KTimeSpan plugTime;
  K_TRY(KStopwatchGetElapsed(stopwatch, &plugTime));
  Set(plugin, &KPlugin::plugTime, plugTime);
  return 0;
}

KResult IsUsed(const KPluginManager& manager, KPlugin& plugin, KBoolean* pResult) {
  *pResult = true;
  const HKCallback hCallback = manager.callbacks.isPluginUsed;
  return hCallback ? reinterpret_cast<KPluginIsUsedProc>(hCallback->proc)(&plugin, pResult, hCallback->param)
                   : KResult(0);
}

KResult MoveTo(KPluginManager& manager, KPlugin& plugin, KPluginState target, bool* pHasChanged) {
  const KPluginState before = plugin.state;
  K_TRY(KEventRaise<KObjectProc>(&plugin.stateChanging, &plugin));
  KResult result = Reset(manager, plugin);
  if (plugin.state == KPluginState::Plugged) return result;
  if (target == KPluginState::Plugged)
    KKeepFirst(result, Plug(manager, plugin));
  else
    Set(plugin, &KPlugin::state, target);
  KKeepFirst(result, KEventRaise<KObjectProc>(&plugin.stateChanged, &plugin));
  if (plugin.state == before) return result;
  *pHasChanged = true;
  for (const KWChar* name : {u"State", u"PlugTime", u"Error"})
    KKeepFirst(result, KObjectOnPropertyChangedW(&plugin, name));
  return result;
}

KResult Change(KPluginManager& manager, KPlugin& plugin, const KPluginChange& change, bool* pHasChanged) {
  const KPluginState before = plugin.state;
  const bool stays = !manager.allowsUnplug && before == KPluginState::Plugged;
  if (before < KPluginState::Unplugged || before < change.lowestState || stays) return 0;
  const bool isPlugging = change.target > KPluginState::Unplugged;
  KBoolean isUsed = false;
  if (isPlugging) K_TRY(IsUsed(manager, plugin, &isUsed));
  const KPluginState idle = isPlugging ? KPluginState::Unused : KPluginState::Unplugged;
  if (isUsed ? before > change.target : before == idle) return 0;
  return MoveTo(manager, plugin, isUsed ? KPluginState::Plugged : idle, pHasChanged);
}

}  // namespace

KResult KPluginsChange(HKPluginManager hPluginManager, HKPlugin hPlugin, const KPluginChange& change) {
  bool hasChanged = false;
  KResult result = KPluginManagerRunLocked(hPluginManager, [&] {
    if (hPlugin) return Change(*hPluginManager, *hPlugin, change, &hasChanged);
    KListOf<KRef<KPlugin>> plugins;  // callbacks may add some
    {
      const KMonitorGuard guard(hPluginManager->lock);
      K_TRY(plugins.CopyFrom(hPluginManager->plugins));
    }
    KResult first = 0;
    for (const KRef<KPlugin>& plugin : plugins)
      KKeepFirst(first, Change(*hPluginManager, *plugin, change, &hasChanged));
    return first;
  });
  if (hasChanged) KKeepFirst(result, KObjectOnPropertyChangedW(hPluginManager, u"Plugins"));
  return result;
}
