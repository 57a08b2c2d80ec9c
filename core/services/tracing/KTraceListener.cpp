#include "core/services/tracing/KTraceListener.h"

#include "core/object/KError.h"
#include "core/services/streams/KFileStream.h"
#include "core/services/text/KConsole.h"
#include "core/services/text/KStreamWriter.h"
#include "platform/System.h"
#include "platform/Thread.h"

namespace {

KResult AppendOptions(KTraceEventCache& event, KTraceOptions options, KStringBuilder& line) {
  if (KHas(options, KTraceOptions::DateTime)) {
    KRef<KString> time;
    K_TRY(KDateTimeToString(event.DateTime(), u"o", time.Out()));
    K_TRY(KStringBuilderAppendFormatW(&line, u"{NS} ", HKString(time)));
  }
  if (KHas(options, KTraceOptions::Timestamp))
    K_TRY(KStringBuilderAppendFormatW(&line, u"[Timestamp: {L}] ", event.Timestamp()));
  if (KHas(options, KTraceOptions::ProcessId))
    K_TRY(KStringBuilderAppendFormatW(&line, u"[PID: {I}] ", event.ProcessId()));
  if (KHas(options, KTraceOptions::ThreadId))
    K_TRY(KStringBuilderAppendFormatW(&line, u"[TID: {I}] ", event.ThreadId()));
  return 0;
}

}  // namespace

K_ENUM_TYPE(KTraceOptions)
K_OBJECT_TYPE(KTraceListener, KObject, .attributes = KAttributes::Public | KAttributes::Abstract)
K_OBJECT_TYPE(KDefaultTraceListener, KTraceListener)
K_OBJECT_TYPE(KTextWriterTraceListener, KTraceListener)
K_OBJECT_TYPE(KConsoleTraceListener, KTextWriterTraceListener)

KDateTime KTraceEventCache::DateTime() {
  if (!dateTime) (void)KDateTimeGetNow(&dateTime.emplace());
  return *dateTime;
}
KInt64 KTraceEventCache::Timestamp() {
  if (!timestamp) timestamp = platform::MonotonicTime();
  return *timestamp;
}
KInt32 KTraceEventCache::ProcessId() const { return platform::CurrentProcessId(); }
KInt32 KTraceEventCache::ThreadId() const { return platform::CurrentThreadId(); }
const std::string& KTraceEventCache::CallStack() {
  if (!callStack) callStack = KCallStackCapture(0);
  return *callStack;
}
void KTraceEventCache::Fill() {
  (void)DateTime();
  (void)Timestamp();
  (void)CallStack();
}

KResult KTraceListener::TraceEvent(KTraceEventCache* pEventCache, HKString hSource, KTraceEventType eventType,
                                   KInt32, HKString hMessage) {
  if (!(filter & KInt32(eventType))) return 0;
  KStringBuilder line;
  K_TRY(AppendOptions(*pEventCache, options, line));
  K_TRY(line.Append(KDebugGetLine(eventType, hSource, hMessage)));
  if (KHas(options, KTraceOptions::Callstack)) K_TRY(line.Append(pEventCache->CallStack()));
  KRef<KString> text;
  K_TRY(line.ToString(text.Out()));
  return Write(text);
}

KResult KTraceListener::Write(HKString) { return KErrorReportW(keNotImplemented); }

KResult KDefaultTraceListener::Write(HKString hLine) { return KDebugWrite(hLine); }

KResult KTextWriterTraceListener::Write(HKString hLine) {
  const KMonitorGuard guard(lock);
  const KResult result = writer ? KTextWriterWriteString(writer, hLine) : KResult(0);
  if (result < 0 && !hasFailed)  // whoever traces may not look at the result
    KDebugWriteLevelRaw(KInt32(KTraceEventType::Error), name, KErrorGetDefaultMessage(result));
  hasFailed = result < 0;
  return result;
}

KResult KTextWriterTraceListener::Flush() {
  const KMonitorGuard guard(lock);
  return writer ? KTextWriterFlush(writer) : KResult(0);
}

KResult KTextWriterTraceListener::SetWriter(HKTextWriter hValue) {
  const KMonitorGuard guard(lock);
  const KResult result = writer.Release();
  writer = hValue;
  hasFailed = false;
  return result;
}

KResult KConsoleTraceListener::Init() {
  KRef<KTextWriter> console;
  K_TRY(KConsoleGetOut(console.Out()));
  return SetWriter(console);
}

template <class T>
static KResult Create(HKTraceListener* phListener) {
  K_NOT_NULL(phListener);
  T* hListener;
  K_TRY(KCreate(&hListener));
  *phListener = hListener;
  return 0;
}

KResult KDefaultTraceListenerCreate(HKTraceListener* phListener) {
  return Create<KDefaultTraceListener>(phListener);
}
KResult KConsoleTraceListenerCreate(HKTraceListener* phListener) {
  return Create<KConsoleTraceListener>(phListener);
}

KResult KTextWriterTraceListenerCreate(HKTextWriter hWriter, HKTextWriterTraceListener* phListener) {
  K_NOT_NULL(phListener);
  KRef<KTextWriterTraceListener> listener;
  K_TRY(KCreate(listener.Out()));
  K_TRY(listener->SetWriter(hWriter));
  *phListener = listener.Detach();
  return 0;
}

KResult KTextWriterTraceListenerSetFileName(HKTextWriterTraceListener hListener, const KText& fileName) {
  K_NOT_NULL(hListener);
  KRef<KFileStream> stream;
  constexpr KSizeType bufferSize = 0x10000;  // lines go in one piece: several processes may have one log
  K_TRY(KFileStreamCreateEx(fileName, KFileMode::Append, KFileAccess::Write, KFileShare::ReadWrite,
                            bufferSize, stream.Out()));
  KRef<KStreamWriter> writer;
  K_TRY(KStreamWriterCreate(stream, writer.Out()));
  K_TRY(KStreamWriterSetAutoFlush(writer, true));
  return hListener->SetWriter(writer);
}

KResult KTraceListenerGetName(HKTraceListener hListener, HKString* phValue) {
  K_GET(hListener, name, phValue);
}

KResult KTraceListenerSetName(HKTraceListener hListener, const KText& value) {
  K_NOT_NULL(hListener);
  return KStringGet(value, hListener->name.Out());
}

KResult KTraceListenerSetFilter(HKTraceListener hListener, KInt32 eventTypes) {
  K_NOT_NULL(hListener);
  hListener->filter = eventTypes;
  return 0;
}

KResult KTraceListenerSetOptions(HKTraceListener hListener, KTraceOptions value) {
  K_NOT_NULL(hListener);
  K_VALID_ENUM(value);
  hListener->options = value;
  return 0;
}

KInt32 KTraceListenerIndexOf(const KTraceListenerList& listeners, HKString hName) {
  const std::u16string_view name = KStringViewW(hName);
  for (KInt32 i = 0; i < listeners.count && !name.empty(); i++)
    if (KStringViewW(listeners[i]->name) == name) return i;
  return -1;
}
