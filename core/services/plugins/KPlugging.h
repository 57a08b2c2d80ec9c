// How plug-ins come into use: which may run beside which, and what happens when one fails.

#pragma once

#include "core/services/plugins/KPluginManager.h"

struct KPluginChange {
  KPluginState lowestState;  // those below it stay as they are
  KPluginState target;       // as far as they may get
};
inline constexpr KPluginChange KPluginPlugging{KPluginState::Unplugged, KPluginState::PluggingError};
inline constexpr KPluginChange KPluginUnplugging{KPluginState::Unused, KPluginState::Unplugged};
inline constexpr KPluginChange KPluginRefreshing{KPluginState::Unused, KPluginState::PluggingError};

// One plug-in of the manager, or all. A failure keeps none of the others from changing.
KResult KPluginsChange(HKPluginManager hPluginManager, HKPlugin hPlugin, const KPluginChange& change);
