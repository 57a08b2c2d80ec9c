// The trace settings of the process: two switches, the listeners that sources may have, and what the file
// "<program>.k.ini" beside the program says. It is read once, before anything is traced:
//
//   [KTrace]                                    UseGlobalLock, AutoFlush = True or False
//   [KTrace.Listeners.Clear]
//   [KTrace.Listeners.Add]                      also .Edit and .Remove, which find a listener by its name
//   Type = KTextWriterTraceListener             or KDefaultTraceListener, KConsoleTraceListenerCreate
//   Name = Log
//   FileName = server.log
//   FilterEventTypes = Error, Warning
//   TraceOutputOptions = DateTime, ThreadId
//   [KTrace.Source]                             the first one that fits a source is applied to it
//   Name = Devices.*                            "*" at the end: all that begin so
//   Level = Warning
//   AddListener = Log                           also RemoveListener and ClearListeners, in their order
//
// The sources "Core/Error" and "Core/ErrorSuppressed" have each error that is reported. The second one also
// tells what is wrong with the file; the program goes on without what that concerns.

#pragma once

#include "core/services/tracing/KTraceSource.h"

KResult KTraceTypeOf(HKType* phType);

KResult KTraceGetUseGlobalLock(KBoolean* pValue);  // one event after the other, whatever their sources
KResult KTraceSetUseGlobalLock(KBoolean value);
KResult KTraceGetAutoFlush(KBoolean* pValue);  // listeners, after each event
KResult KTraceSetAutoFlush(KBoolean value);
KMonitor& KTraceLock();

// The first listener is called "Default": new sources have it.
KResult KTraceListenersGetCount(KInt32* pValue);
KResult KTraceListenersGetCapacity(KInt32* pValue);
KResult KTraceListenersSetCapacity(KInt32 value);
KResult KTraceListenersGet(KInt32 index, HKTraceListener* phValue);
KResult KTraceListenersSet(KInt32 index, HKTraceListener hValue);
KResult KTraceListenersToArray(HKTraceListener** parhValues, KInt32* pValueCount);
KResult KTraceListenersAdd(HKTraceListener hValue, KInt32* pIndex);
KResult KTraceListenersInsert(KInt32 index, HKTraceListener hValue);
KResult KTraceListenersRemoveAt(KInt32 index);
KResult KTraceListenersClear();
KResult KTraceListenersFind(const KText& name, HKTraceListener* phValue);  // NULL: none
KResult KTraceListenersRemoveByName(const KText& name, KInt32* pIndex);    // -1: none

KResult KTraceReadSettings(const KText& fileName);  // what is wrong in one section leaves the others alone
KResult KTraceApplyToSource(HKTraceSource hSource);
