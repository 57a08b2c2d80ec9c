// Where trace events go: the debug output, a file or any other writer of text, the console.
//
// An event is one line, "WARNING: Devices: text", with what the listener's options ask for before it.

#pragma once

#include <optional>

#include "core/object/KDateTime.h"
#include "core/services/lists/KList.h"
#include "core/services/text/KTextWriter.h"
#include "core/services/tracing/KDebug.h"

K_ENUM_SET(KTraceOptions, "KTO", None = 0, DateTime = 2, Timestamp = 4, ProcessId = 8, ThreadId = 16,
           Callstack = 32);

// What the listeners of one event may ask about it. It is the same for all of them.
class KTraceEventCache {
 public:
  KDateTime DateTime();  // local time
  KInt64 Timestamp();    // as KStopwatchGetTimestamp gives it
  KInt32 ProcessId() const;
  KInt32 ThreadId() const;
  const std::string& CallStack();
  void Fill();  // for listeners that hear of the event later

 private:
  std::optional<KDateTime> dateTime;
  std::optional<KInt64> timestamp;
  std::optional<std::string> callStack;
};

struct KTraceListener : KObject {
  KRef<KString> name;
  KInt32 filter = -1;  // types of events, joined; the others are left out
  KTraceOptions options = KTraceOptions::None;

  virtual KResult TraceEvent(KTraceEventCache* pEventCache, HKString hSource, KTraceEventType eventType,
                             KInt32 id, HKString hMessage);
  virtual KResult Write(HKString hLine);
  virtual KResult Flush() { return 0; }
};
using HKTraceListener = KTraceListener*;
K_DECLARE_TYPE(KTraceListener);

struct KDefaultTraceListener final : KTraceListener {
  KResult Write(HKString hLine) override;
};
K_DECLARE_TYPE(KDefaultTraceListener);

struct KTextWriterTraceListener : KTraceListener {
  KResult Write(HKString hLine) override;
  KResult Flush() override;
  KResult SetWriter(HKTextWriter hValue);

 private:
  KRef<KTextWriter> writer;  // NULL: nowhere
  bool hasFailed = false;    // to write the last line, which was told
  KMonitor lock = KMonitorReady;
};
using HKTextWriterTraceListener = KTextWriterTraceListener*;
K_DECLARE_TYPE(KTextWriterTraceListener);

struct KConsoleTraceListener final : KTextWriterTraceListener {
  KResult Init() override;
};
K_DECLARE_TYPE(KConsoleTraceListener);

KResult KDefaultTraceListenerCreate(HKTraceListener* phListener);
KResult KConsoleTraceListenerCreate(HKTraceListener* phListener);
KResult KTextWriterTraceListenerCreate(HKTextWriter hWriter, HKTextWriterTraceListener* phListener);

// Events are added to the file, each of them at once, so that a program that breaks down leaves them behind.
KResult KTextWriterTraceListenerSetFileName(HKTextWriterTraceListener hListener, const KText& fileName);

KResult KTraceListenerGetName(HKTraceListener hListener, HKString* phValue);
KResult KTraceListenerSetName(HKTraceListener hListener, const KText& value);
KResult KTraceListenerSetFilter(HKTraceListener hListener, KInt32 eventTypes);
KResult KTraceListenerSetOptions(HKTraceListener hListener, KTraceOptions value);

// The first one of that name; -1: none, as for an empty name.
using KTraceListenerList = KListOf<KRef<KTraceListener>>;
KInt32 KTraceListenerIndexOf(const KTraceListenerList& listeners, HKString hName);
