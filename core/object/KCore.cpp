#include "core/object/KCore.h"

#include "core/object/KError.h"
#include "core/object/KEvent.h"
#include "platform/System.h"
#include "platform/Thread.h"

namespace {

enum class State { New, Starting, Running, ShutDown };

std::atomic<State> state;
platform::RecursiveLock lock = platform::readyLock;
KCoreSwitches switches;
HKModule lastModule;  // the newest of the registered ones; guarded by the lock
KEvent errorSuppressed;
thread_local KInt32 attachCount;

bool IsSet(const char* variable) { return platform::GetVariable(variable, nullptr); }

KResult Uninitialize(HKModule hModule, KBoolean partial) {
  return hModule->declaration->uninitialize ? hModule->declaration->uninitialize(partial) : KResult(0);
}

KResult Register(const KModuleDeclaration& declaration, KModuleOfProc getter,
                 std::atomic<HKModule>& variable) {
  for (const KModuleOfProc dependence : declaration.dependences) {
    HKModule hDependence;
    K_TRY(dependence(&hDependence));
  }
  KRef<KModule> module;
  K_TRY(KCreate(module.Out()));
  module->flags = kofStatic;
  module->declaration = &declaration;
  module->getter = getter;
  module->variable = &variable;
  if (declaration.initialize) K_TRY(declaration.initialize());
  module->isInitialized = true;
  if (declaration.threadAttach)
    if (const KResult result = declaration.threadAttach(); result < 0) {
      (void)Uninitialize(module, false);
      return result;
    }
  module->previous = lastModule;
  lastModule = module.Detach();
  variable.store(lastModule, std::memory_order_release);
  return 0;
}

}  // namespace

K_MODULE_GETTER(KCoreModuleOf, .name = u"KCore", .title = u"Zovilant Core 12.1", .product = u"Zovilant Core",
                .company = u"Zovilant", .id = u"Core", .nativeId = u"KCore", .version = {12, 1, 0, 0},
                .options = 36)
K_STATIC_TYPE(KCore)
K_OBJECT_TYPE(KModule, KObject)

platform::RecursiveLock& KCoreLock() { return lock; }
const KCoreSwitches& KCoreGetSwitches() { return switches; }
bool KCoreIsRunning() { return state.load(std::memory_order_acquire) == State::Running; }
bool KCoreIsShutDown() { return state.load(std::memory_order_acquire) == State::ShutDown; }

KResult KCoreInit() {
  if (KCoreIsRunning()) return 0;
  const platform::Guard guard(lock);
  if (state == State::ShutDown) return KErrorReportW(keInvalidOperation, u"KCore was shutted down");
  if (state != State::New) return 0;
  state = State::Starting;
  switches = {.coreDebugOutput = IsSet("K_CORE_USE_DEBUG_OUTPUT"),
              .errorDebugOutput = IsSet("K_ERROR_USE_DEBUG_OUTPUT"),
              .objectTrace = IsSet("K_OBJECT_TRACE"),
              .objectTraceCallStack = IsSet("K_OBJECT_TRACE_CALL_STACK")};
  const KResult result = KErrorsStart();
  state.store(result < 0 ? State::New : State::Running, std::memory_order_release);
  return result;
}

KResult KModuleRegister(const KModuleDeclaration& declaration, KModuleOfProc getter,
                        std::atomic<HKModule>& variable, HKModule* phModule) {
  K_NOT_NULL(phModule);
  *phModule = variable.load(std::memory_order_acquire);
  if (*phModule) return 0;
  if (KCoreIsShutDown())
    return KErrorReportW(keInvalidOperation, u"Can not register a module after KCore was shut down");
  K_TRY(KCoreInit());
  const platform::Guard guard(lock);
  if (!variable.load()) K_TRY(Register(declaration, getter, variable));
  *phModule = variable.load();
  return 0;
}

KResult KCoreThreadAttach() {
  if (attachCount == K_INT_MAX) return KErrorReportW(keOverflow);
  if (attachCount++ > 0) return 0;
  const platform::Guard guard(lock);
  KResult result = 0;
  for (HKModule hModule = lastModule; hModule && result >= 0; hModule = hModule->previous)
    if (hModule->declaration->threadAttach) result = hModule->declaration->threadAttach();
  if (result < 0) (void)KCoreThreadRelease();
  return result;
}

KResult KCoreThreadRelease() {
  if (attachCount == 0 || --attachCount > 0) return 0;
  KResult result = 0;
  {
    const platform::Guard guard(lock);
    for (HKModule hModule = lastModule; hModule; hModule = hModule->previous)
      if (hModule->declaration->threadDetach) KKeepFirst(result, hModule->declaration->threadDetach());
  }
  platform::ReleaseSlotValues();
  return result;
}

KResult KCoreAddErrorSuppressed(HKCallback hCallback) { return KEventAdd(&errorSuppressed, hCallback); }
KResult KCoreRemoveErrorSuppressed(HKCallback hCallback) { return KEventRemove(&errorSuppressed, hCallback); }

void KCoreTellSuppressed(KInt32 code, HKObject hError) {
  (void)KEventRaise<KErrorSuppressedProc>(&errorSuppressed, code, hError);
}

KResult KCoreShutdown(KBoolean partial) {
  const platform::Guard guard(lock);
  if (state != State::Running) return 0;
  state.store(State::ShutDown, std::memory_order_release);
  KResult result = 0;
  for (HKModule hModule = lastModule; hModule; hModule = hModule->previous) {
    KKeepFirst(result, Uninitialize(hModule, partial));
    if (!partial) hModule->variable->store(nullptr, std::memory_order_release);
  }
  if (partial) return result;
  KTypesUnregisterAll();
  KKeepFirst(result, KEventDispose(&errorSuppressed));
  KStringReleaseEmpty();
  KErrorsStop();
  return result;
}
