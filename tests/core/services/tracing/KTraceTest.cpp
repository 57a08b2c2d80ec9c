#include "core/services/tracing/KTrace.h"

#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>

#include "core/object/KObjectPart.h"
#include "core/object/KTypeMembers.h"
#include "core/services/text/KStringWriter.h"
#include "platform/Thread.h"
#include "tests/KTerminal.h"

static std::atomic<bool> lampIsStarting, listenerIsCalled;

static void WaitFor(const std::atomic<bool>& event) {
  while (!event) std::this_thread::yield();
}

struct KLamp final : KObject {};  // whose type can't be started
K_DECLARE_TYPE(KLamp);
K_OBJECT_TYPE(
    KLamp, KObject, .initialize = []() -> KResult {
      lampIsStarting = true;
      WaitFor(listenerIsCalled);
      KErrorSuppressed(keTimeout);
      return KErrorReportW(keIO, u"no current");
    })

struct KMoth final : KObject {};  // that only the listener uses
K_DECLARE_TYPE(KMoth);
K_OBJECT_TYPE(KMoth, KObject)

namespace {

struct Recorder final : KTraceListener {  // keeps the lines
  std::string lines;
  int flushes = 0;
  KResult result = 0;

  KResult Write(HKString hLine) override {
    lines += KTestText(hLine);
    return result;
  }
  KResult Flush() override {
    flushes++;
    return 0;
  }
};

std::string Path(const char* name) {  // no other process uses it
  return std::filesystem::temp_directory_path() / (name + std::to_string(platform::CurrentProcessId()));
}

void ReadSettings(const std::string& text) {
  const std::string path = Path("k-trace-settings");
  std::ofstream(path) << text;
  K_OK(KTraceReadSettings(path));
  std::filesystem::remove(path);
}

// The source's level and the names of its listeners.
std::string Settings(const KText& sourceName) {
  KRef<KTraceSource> source;
  EXPECT_EQ(KTraceSourceCreateA(sourceName, source.Out()), 0);
  std::string text = std::to_string(KInt32(source->level.load()));
  for (const auto& listener : source->listeners) text += " " + KTestText(listener->name);
  return text;
}

std::string FileText(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// A copy of this program with settings beside it, which reports two errors when it runs.
const std::filesystem::path programFolder = Path("k-traced");

void MakeProgram(const std::string& settings) {
  std::filesystem::create_directory(programFolder);
  std::filesystem::copy_file("/proc/self/exe", programFolder / "program.exe",
                             std::filesystem::copy_options::overwrite_existing);
  std::ofstream(programFolder / "program.k.ini") << settings;
}

void RunProgram(const std::filesystem::path& folder) {
  const std::string command =
      (folder / "program.exe").string() +
      " --gtest_also_run_disabled_tests --gtest_filter=KTraceTest.DISABLED_ReportsErrors >/dev/null";
  EXPECT_EQ(std::system(command.c_str()), 0);
}

}  // namespace

TEST(KTraceTest, SourcesPassEventsUpToTheirLevel) {
  Recorder recorder;
  KRef<KTraceSource> source;
  K_FAILS("-10 hName is NULL or an empty string (hName)", KTraceSourceCreateA("", source.Out()));
  K_FAILS("-16 traceLevel is an invalid enum value (traceLevel)",
          KTraceSourceCreate("a", KTraceEventType(3), source.Out()));
  K_OK(KTraceSourceCreateExA("Doors", KTraceEventType::Warning, source.Out()));
  K_OK(KTraceSourceClearListeners(source));
  K_OK(KTraceListenerSetName(&recorder, "recorder"));
  KInt32 index;
  K_OK(KTraceSourceAddListener(source, &recorder, &index));
  EXPECT_EQ(index, 0);
  K_OK(KTraceSourceTraceEventA(source, KTraceEventType::Warning, 7, u"klemmt für immer"));
  K_OK(KTraceSourceTraceInformationA(source, "opened"));
  K_OK(KTraceSourceSetLevel(source, KTraceLevelOff));
  K_OK(KTraceSourceTraceEvent(source, KTraceEventType::Critical, 0, "gone"));
  EXPECT_EQ(recorder.lines, "WARNING: Doors: klemmt für immer\r\n");
  K_FAILS("-16 eventType is an invalid enum value (eventType)",
          KTraceSourceTraceEvent(source, KTraceEventType(0), 0, ""));
  K_OK(KTraceSourceRemoveListener(source, "Recorder", &index));
  EXPECT_EQ(index, -1);
  K_OK(KTraceSourceRemoveListener(source, "recorder", &index));
  EXPECT_EQ(index, 0);
  EXPECT_EQ(source->listeners.count, 0);
}

TEST(KTraceTest, AFailingListenerEndsTheDelivery) {
  Recorder first, failing, last;
  KRef<KTraceSource> source;
  K_OK(KTraceSourceCreate("Doors", KTraceEventType::Verbose, source.Out()));
  K_OK(KTraceSourceClearListeners(source));
  failing.result = keIO;
  for (Recorder* recorder : {&first, &failing, &last})
    K_OK(KTraceSourceAddListener(source, recorder, nullptr));
  K_OK(KTraceSetAutoFlush(true));
  EXPECT_EQ(KTraceSourceTraceInformationA(source, "x"), keIO);
  K_OK(KTraceSetAutoFlush(false));
  EXPECT_EQ(first.flushes, 1);
  EXPECT_EQ(failing.flushes, 0);
  EXPECT_EQ(last.lines, "");
}

TEST(KTraceTest, ListenersFilterAndTellWhenAndWho) {
  KRef<KStringWriter> writer;
  K_OK(KStringWriterCreate(writer.Out()));
  KRef<KTextWriterTraceListener> listener;
  K_OK(KTextWriterTraceListenerCreate(writer, listener.Out()));
  K_OK(KTraceListenerSetFilter(listener, KInt32(KTraceEventType::Error) | KInt32(KTraceEventType::Start)));
  K_OK(KTraceListenerSetOptions(listener, KTraceOptions::DateTime | KTraceOptions::Timestamp |
                                              KTraceOptions::ProcessId | KTraceOptions::ThreadId));
  KTraceEventCache event;
  for (const auto type : {KTraceEventType::Error, KTraceEventType::Warning, KTraceEventType::Start})
    K_OK(listener->TraceEvent(&event, KText("A"), type, 0, KText("b")));
  KRef<KString> text;
  K_OK(KObjectToStringN(writer, nullptr, text.Out()));
  const std::string when =
      R"((\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3} \[Timestamp: \d+\] \[PID: \d+\] \[TID: \d+\] ))";
  EXPECT_TRUE(std::regex_match(KTestText(text), std::regex(when + "ERROR: A: b\r\n\\1OTHER: A: b\r\n")))
      << KTestText(text);
}

TEST(KTraceTest, TheFirstSettingsThatFitASourceAreApplied) {
  ReadSettings(R"(
; a comment
AutoFlush = True
[KTrace]
UseGlobalLock = False
Unknown = 1
[KTrace.Listeners.Clear]
[KTrace.Listeners.Add]
Type = KDefaultTraceListener
Name = Default
[KTrace.Listeners.Add]
Type = KDefaultTraceListener
Name = Second
FilterEventTypes = Error, Warning
[KTrace.Listeners.Add]
Type = KUnknownTraceListener
Name = Third
[KTrace.Listeners.Add]
Type = KTextWriterTraceListener
Name = Fourth
[KTrace.Listeners.Remove]
Name = Fourth
[Somebody.Else]
Name = Fifth
[KTrace.Source]
Name = Core*
Level = Information
AddListener = Second
RemoveListener = Default
[KTrace.Source]
Name = Core.Errors
Level = Verbose
[KTrace.Source]
Name = Quiet
Level = Loud
ClearListeners
)");
  KInt32 count;
  K_OK(KTraceListenersGetCount(&count));
  EXPECT_EQ(count, 2);
  KRef<KTraceListener> listener;
  K_OK(KTraceListenersFind("Second", listener.Out()));
  EXPECT_EQ(listener->filter, 6);
  EXPECT_EQ(Settings("Core.Errors"), "8 Second");
  EXPECT_EQ(Settings("core"), "0 Default");
  EXPECT_EQ(Settings("Quiet"), "0");
  KBoolean isOn;
  K_OK(KTraceGetUseGlobalLock(&isOn));
  EXPECT_FALSE(isOn);
  K_OK(KTraceGetAutoFlush(&isOn));
  EXPECT_FALSE(isOn);  // it stood in no section
  K_OK(KTraceSetUseGlobalLock(true));
}

TEST(KTraceTest, ProgramsReachTheListenersByName) {
  const KTypeArgument hType(KTraceTypeOf);
  const KCollectionMember* pListeners;
  K_OK(KTypeFindCollection(hType, u"Listeners", true, false, &pListeners));
  KRef<KCollection> listeners;
  K_OK(KCollectionCreate(pListeners, nullptr, listeners.Out()));
  KInt32 count, countBefore;
  K_OK(KCollectionGetCount(listeners, &countBefore));
  KRef<KTraceListener> listener, found;
  K_OK(KDefaultTraceListenerCreate(listener.Out()));
  K_OK(KTraceListenerSetName(listener, u"new"));
  K_OK(pListeners->insert(nullptr, countBefore, &listener));
  K_OK(pListeners->get(nullptr, countBefore, found.Out()));
  EXPECT_EQ(HKTraceListener(found), HKTraceListener(listener));
  K_OK(KCollectionRemoveAt(listeners, countBefore));
  K_OK(KCollectionGetCount(listeners, &count));
  EXPECT_EQ(count, countBefore);
}

TEST(KTraceTest, ALogFileGrowsAndMayChange) {
  const std::string path = Path("k-trace-log");
  std::ofstream(path) << "before\r\n";
  ReadSettings("[KTrace.Listeners.Add]\nType=KTextWriterTraceListener\nName=Log\nFileName=" + path +
               "\n[KTrace.Source]\nName=Logged\nLevel=Warning\nAddListener=Log");
  KRef<KTraceSource> source;
  K_OK(KTraceSourceCreateA("Logged", source.Out()));
  K_OK(KTraceSourceTraceEvent(source, KTraceEventType::Error, 0, u"für"));
  EXPECT_EQ(FileText(path), "before\r\nERROR: Logged: für\r\n");  // at once
  ReadSettings("[KTrace.Listeners.Edit]\nName=Log\nFilterEventTypes=Error\nFileName=" + path + "2");
  K_OK(KTraceSourceTraceEvent(source, KTraceEventType::Warning, 0, "left out"));
  K_OK(KTraceSourceTraceEvent(source, KTraceEventType::Error, 0, "elsewhere"));
  EXPECT_EQ(FileText(path), "before\r\nERROR: Logged: für\r\n");
  EXPECT_EQ(FileText(path + "2"),
            "\xEF\xBB\xBF"
            "ERROR: Logged: elsewhere\r\n");
  K_OK(KTraceListenersRemoveByName("Log", nullptr));
  std::filesystem::remove(path);
  std::filesystem::remove(path + "2");
}

TEST(KTraceTest, DISABLED_ReportsErrors) {  // run by the next ones, in a process of its own
  K_OK(KCoreInit());
  (void)KErrorReportW(keIO, u"schwer");
  KErrorSuppressed(keTimeout);
}

TEST(KTraceTest, ErrorsAreTracedWhenTheSettingsBesideTheProgramSaySo) {
  const std::string log = programFolder / "log";
  MakeProgram(
      "; f\xFCr alle, in Latin-1\n[KTrace.Listeners.Add]\nType=Unknown\n"
      "[KTrace.Listeners.Add]\nType=KTextWriterTraceListener\nName=Log\nFileName=" +
      log + "\n[KTrace.Source]\nName=Core/*\nLevel=Error\nAddListener=Log");
  RunProgram(programFolder);
  const std::string about =
      "\\[TID: \\d+\\] \\(-1\\) Unknown trace listener type specified in configuration\r\n";
  const std::regex lines(
      "\xEF\xBB\xBF"
      "ERROR: Core/Error: " +
      about + "ERROR: Core/ErrorSuppressed: " + about +
      "ERROR: Core/Error: \\[TID: \\d+\\] \\(-14\\) schwer\r\n"
      "ERROR: Core/ErrorSuppressed: \\[TID: \\d+\\] \\(-30\\) Operation timed out\r\n");
  EXPECT_TRUE(std::regex_match(FileText(log), lines)) << FileText(log);
  std::filesystem::remove_all(programFolder);
}

TEST(KTraceTest, AProgramWorksWhateverIsWrongWithItsSettings) {
  const auto expectAtTerminal = [](std::string_view wanted, int expectedCount) {
    K_AT_TERMINAL(
        shown, [] { RunProgram(KTerminalArgument()); }, programFolder);
    int count = 0;
    for (KSizeType i = 0; (i = shown.find(wanted, i)) != shown.npos; i++) count++;
    EXPECT_EQ(count, expectedCount) << wanted << " in " << shown;
  };
  MakeProgram(
      "[KTrace.Listeners.Add]\nType=KTextWriterTraceListener\nName=Log\nFileName=/no/such/folder/log");
  expectAtTerminal("ERROR: Core/ErrorSuppressed: ", 2);  // this one, and what the program reports
  expectAtTerminal("Directory not found. Param: /no/such/folder/log", 1);
  std::filesystem::resize_file(programFolder / "program.k.ini", 1ull << 40);
  expectAtTerminal("(-8) Overflow occurred. Param: " + programFolder.string(), 1);
  std::filesystem::remove(programFolder / "program.k.ini");
  ASSERT_EQ(mkfifo((programFolder / "program.k.ini").c_str(), 0600), 0);  // nobody will ever write to it
  expectAtTerminal("ERROR: Core/ErrorSuppressed: ", 1);
  std::filesystem::remove_all(programFolder);
}

TEST(KTraceTest, AFullDiskIsToldOnce) {
  K_AT_TERMINAL(shown, [] {
    KRef<KTextWriterTraceListener> listener;
    K_OK(KTextWriterTraceListenerCreate(nullptr, listener.Out()));
    K_OK(KTraceListenerSetName(listener, "Log"));
    K_OK(KTextWriterTraceListenerSetFileName(listener, "/dev/full"));
    KRef<KTraceSource> source;
    K_OK(KTraceSourceCreate("Doors", KTraceEventType::Verbose, source.Out()));
    K_OK(KTraceSourceClearListeners(source));
    K_OK(KTraceSourceAddListener(source, listener, nullptr));
    for (int i = 0; i < 5000; i++) EXPECT_EQ(KTraceSourceTraceInformationA(source, "open"), keIO);
  });
  EXPECT_EQ(shown.rfind("ERROR: Log: IO error occurred\r"), 0u) << shown;
}

TEST(KTraceTest, AListenerMayWaitForATypeWhoseStartReportsAnError) {
  struct Listener final : KTraceListener {
    KResult Write(HKString) override {
      listenerIsCalled = true;
      WaitFor(lampIsStarting);
      KRef<KMoth> moth;
      return KCreate(moth.Out());
    }
  } listener;
  KRef<KTraceSource> source;
  K_OK(KTraceSourceCreate("Doors", KTraceEventType::Verbose, source.Out()));
  K_OK(KTraceSourceAddListener(source, &listener, nullptr));
  static bool isTold;
  KRef<KCallback> told;
  const KErrorSuppressedProc tell = [](KInt32, HKObject, void*) -> KResult {
    isTold = !KCoreIsLocked();
    return KErrorReportW(keFailed, u"of the one who is told");
  };
  K_OK(KCallbackCreate(tell, nullptr, told.Out()));
  K_OK(KCoreAddErrorSuppressed(told));
  std::thread starting([] {
    KRef<KLamp> lamp;
    K_FAILS("-14 no current", KCreate(lamp.Out()));
  });
  K_OK(KTraceSourceTraceInformationA(source, "open"));
  starting.join();
  K_OK(KCoreRemoveErrorSuppressed(told));
  EXPECT_TRUE(isTold);
}

TEST(KTraceTest, ListenersGoWhileEventsAreDelivered) {
  KRef<KTraceSource> source;
  K_OK(KTraceSourceCreate("Busy", KTraceEventType::Verbose, source.Out()));
  K_OK(KTraceSourceClearListeners(source));
  std::atomic<bool> isDone = false;
  std::thread tracing([&] {
    while (!isDone) EXPECT_EQ(KTraceSourceTraceInformationA(source, "x"), 0);
  });
  for (int i = 0; i < 300; i++) {
    KRef<KTextWriterTraceListener> listener;
    K_OK(KTextWriterTraceListenerCreate(nullptr, listener.Out()));
    K_OK(KTraceSourceAddListener(source, listener, nullptr));
    K_OK(KTraceSourceClearListeners(source));
  }
  isDone = true;
  tracing.join();
}
