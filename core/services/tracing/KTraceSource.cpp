#include "core/services/tracing/KTraceSource.h"

#include "core/object/KCore.h"
#include "core/services/tracing/KTrace.h"

static constexpr KMethod constructors[] = {KMethodOf<KTraceSourceCreate>(u"KTraceSourceCreate")};

K_OBJECT_TYPE(KTraceSource, KObject, .constructors = constructors)

static bool IsLevel(KTraceEventType value) { return value == KTraceLevelOff || KEnumIsValid(value); }

KResult KTraceSourceCreate(const KText& name, KTraceEventType traceLevel, HKTraceSource* phSource) {
  if (KStringIsNullOrEmpty(name))
    return KErrorReportW(keArgument, u"hName is NULL or an empty string", u"hName");
  K_ARGUMENT(IsLevel(traceLevel), traceLevel, keArgumentEnum, "is an invalid enum value");
  K_NOT_NULL(phSource);
  KRef<KTraceSource> source;
  K_TRY(KCreate(source.Out()));
  K_TRY(KStringGet(name, source->name.Out()));
  source->level = traceLevel;
  K_TRY(KTraceApplyToSource(source));
  *phSource = source.Detach();
  return 0;
}

KResult KTraceSourceCreateA(const KText& name, HKTraceSource* phSource) {
  return KTraceSourceCreate(name, KTraceLevelOff, phSource);
}

KResult KTraceSourceGetName(HKTraceSource hSource, HKString* phValue) { K_GET(hSource, name, phValue); }

KResult KTraceSourceGetLevel(HKTraceSource hSource, KTraceEventType* pValue) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(pValue);
  *pValue = hSource->level;
  return 0;
}

KResult KTraceSourceSetLevel(HKTraceSource hSource, KTraceEventType value) {
  K_NOT_NULL(hSource);
  K_ARGUMENT(IsLevel(value), value, keArgumentEnum, "is an invalid enum value");
  hSource->level = value;
  return 0;
}

KResult KTraceSourceAddListener(HKTraceSource hSource, HKTraceListener hValue, KInt32* pIndex) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(hValue);
  const KMonitorGuard guard(hSource->lock);
  K_TRY(hSource->listeners.Add(KRef<KTraceListener>(hValue)));
  if (pIndex) *pIndex = hSource->listeners.count - 1;
  return 0;
}

KResult KTraceSourceRemoveListener(HKTraceSource hSource, const KText& name, KInt32* pIndex) {
  K_NOT_NULL(hSource);
  KRef<KTraceListener> removed;  // ends without the lock
  {
    const KMonitorGuard guard(hSource->lock);
    const KInt32 index = KTraceListenerIndexOf(hSource->listeners, name);
    if (pIndex) *pIndex = index;
    if (index < 0) return 0;
    removed = hSource->listeners[index];
    K_TRY(hSource->listeners.RemoveAt(index));
  }
  return removed.Release();
}

KResult KTraceSourceClearListeners(HKTraceSource hSource) {
  K_NOT_NULL(hSource);
  KTraceListenerList removed;  // end without the lock
  {
    const KMonitorGuard guard(hSource->lock);
    removed = std::move(hSource->listeners);
  }
  return removed.Clear();
}

static KResult Deliver(HKTraceSource hSource, KTraceEventCache& eventCache, KTraceEventType eventType,
                       KInt32 id, HKString hMessage) {
  KTraceListenerList listeners;  // those of this moment: they may be removed meanwhile
  {
    const KMonitorGuard guard(hSource->lock);
    K_TRY(listeners.CopyFrom(hSource->listeners));
  }
  KBoolean usesGlobalLock, autoFlush;
  K_TRY(KTraceGetUseGlobalLock(&usesGlobalLock));
  K_TRY(KTraceGetAutoFlush(&autoFlush));
  std::optional<KMonitorGuard> guard;
  if (usesGlobalLock) guard.emplace(KTraceLock());
  for (const KRef<KTraceListener>& listener : listeners) {
    K_TRY(listener->TraceEvent(&eventCache, hSource->name, eventType, id, hMessage));
    if (autoFlush) K_TRY(listener->Flush());
  }
  return 0;
}

KResult KTraceSourceTraceEvent(HKTraceSource hSource, KTraceEventType eventType, KInt32 id,
                               const KText& message) {
  K_NOT_NULL(hSource);
  K_VALID_ENUM(eventType);
  if (eventType > hSource->level.load(std::memory_order_relaxed)) return 0;
  KTraceEventCache eventCache;
  if (!KCoreIsLocked()) return Deliver(hSource, eventCache, eventType, id, message);
  // Another thread may be delivering, with a listener that waits for the core's lock.
  KRef<KString> text;
  K_TRY(KStringGet(message, text.Out()));
  eventCache.Fill();
  KCorePostpone(
      [=, source = KRef(hSource)]() mutable { (void)Deliver(source, eventCache, eventType, id, text); });
  return 0;
}

KResult KTraceSourceTraceInformationA(HKTraceSource hSource, const KText& message) {
  return KTraceSourceTraceEvent(hSource, KTraceEventType::Information, 0, message);
}
