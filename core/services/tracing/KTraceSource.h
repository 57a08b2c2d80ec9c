// A named channel that a component reports through. Events up to the source's level go to its listeners; both
// come from the program's trace settings (KTrace.h).

#pragma once

#include "core/services/tracing/KTraceListener.h"

// Of a source: nothing, or that type of events and those with a smaller number.
inline constexpr KTraceEventType KTraceLevelOff = KTraceEventType(0);

struct KTraceSource final : KObject {
  KRef<KString> name;
  std::atomic<KTraceEventType> level{KTraceLevelOff};
  KTraceListenerList listeners;
  KMonitor lock = KMonitorReady;  // of the listeners
};
using HKTraceSource = KTraceSource*;
K_DECLARE_TYPE(KTraceSource);

KResult KTraceSourceCreate(const KText& name, KTraceEventType traceLevel, HKTraceSource* phSource);
inline constexpr auto& KTraceSourceCreateExA = KTraceSourceCreate;
KResult KTraceSourceCreateA(const KText& name, HKTraceSource* phSource);  // off, unless the settings say more

KResult KTraceSourceGetName(HKTraceSource hSource, HKString* phValue);
KResult KTraceSourceGetLevel(HKTraceSource hSource, KTraceEventType* pValue);
KResult KTraceSourceSetLevel(HKTraceSource hSource, KTraceEventType value);
KResult KTraceSourceAddListener(HKTraceSource hSource, HKTraceListener hValue, KInt32* pIndex);
KResult KTraceSourceRemoveListener(HKTraceSource hSource, const KText& name, KInt32* pIndex);  // -1: none
KResult KTraceSourceClearListeners(HKTraceSource hSource);

// The first listener that fails ends the delivery. What the start of a type or a module tells is delivered
// when it is over: nothing waits for a listener that waits for that type.
KResult KTraceSourceTraceEvent(HKTraceSource hSource, KTraceEventType eventType, KInt32 id,
                               const KText& message);
inline constexpr auto& KTraceSourceTraceEventA = KTraceSourceTraceEvent;
KResult KTraceSourceTraceInformationA(HKTraceSource hSource, const KText& message);
