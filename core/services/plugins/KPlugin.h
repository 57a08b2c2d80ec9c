// One plug-in of a host: the module that implements it, the version of the interface that both sides speak,
// and how far it got.

#pragma once

#include <optional>

#include "core/object/KError.h"
#include "core/object/KEvent.h"
#include "core/object/KExpandableObject.h"
#include "core/object/KPluginModule.h"
#include "core/object/KTimeSpan.h"
#include "core/object/KTypeDescriptor.h"
#include "core/object/KVersion.h"

struct KPluginManager;

// Those below Unplugged are for good, and only Plugged ones are used.
K_ENUM(KPluginState, "KPS", None = 0, LoadError = 1, NotRecognized = 2, InvalidModule = 3,
       InterfaceTypeMismatch = 4, InterfaceVersionMismatch = 5, InvalidInterface = 6, Unplugged = 64,
       Unused = 65, Disabled = 66, Duplicate = 67, IncompatibleWithOtherPlugins = 68, PluggingError = 69,
       Plugged = 128);

struct KPlugin final : KExpandableObject {
  KWeakReference manager;
  KRef<KString> name, fileName;
  KRef<KPluginModule> module;  // NULL: it is none
  KVersion interfaceVersion;
  const void *pInterface = nullptr, *pHostInterface = nullptr;  // the tables of that version
  KTimeSpan loadTime;

  // These change under the lock.
  KPluginState state = KPluginState::None;
  KRef<KError> error;  // why it is in this state
  KTimeSpan plugTime;
  std::optional<KDescriptors> members;  // that the module adds; asked for once

  KEvent stateChanging, stateChanged;

  KResult GetOwner(HKObject* phOwner) override;
  KResult GetPropertyValue(HKString hName, HKValue* phValue) override;
  KResult SetPropertyValue(HKString hName, HKValue hValue) override;
  KResult AddRuntimeMembers(KDescriptors* pDescriptors) override;
};
using HKPlugin = KPlugin*;
K_DECLARE_TYPE(KPlugin);

// For the manager. Either a module or the file that holds one is given; a plug-in that can't be used says so
// by its state.
KResult KPluginCreate(KPluginManager* hPluginManager, HKModule hModule, const KText& hFileName,
                      const KText& hName, HKPlugin* phPlugin);

// A module file exports its module's getter under this name.
extern "C" KResult KPluginModuleOf(HKModule* phModule);

KResult KPluginGetName(HKPlugin hPlugin, HKString* pValue);
KResult KPluginGetFileName(HKPlugin hPlugin, HKString* pValue);
KResult KPluginGetState(HKPlugin hPlugin, KPluginState* pValue);
KResult KPluginGetError(HKPlugin hPlugin, HKError* pValue);
KResult KPluginGetLoadTime(HKPlugin hPlugin, KTimeSpan* pValue);
KResult KPluginGetModule(HKPlugin hPlugin, HKPluginModule* pValue);
KResult KPluginGetSelectedInterfaceVersion(HKPlugin hPlugin, KVersion* pValue);
KResult KPluginGetInterface(HKPlugin hPlugin, const void** ppValue);
KResult KPluginGetPlugTime(HKPlugin hPlugin, KTimeSpan* pValue);

// A plug-in that can't be plugged is no failure: its state and its error tell.
KResult KPluginPlug(HKPlugin hPlugin);
KResult KPluginUnplug(HKPlugin hPlugin);
