#include "core/services/tracing/KDebug.h"

#include "tests/KTerminal.h"

static void WriteLines() {
  K_OK(KDebugWriteFormat(u"{I} of {NS}\r\n", 2, KText(u"three")));
  K_OK(KDebugWriteLevelW(KTraceEventType::Error, u"Core", u"{AS}", "x"));
  K_OK(KDebugWriteLevelW(KTraceEventType::Verbose, nullptr, u"y"));
  KDebugWriteLevelRaw(32, u"Core", u"z");
  K_FAILS("-16 level is an invalid enum value (level)", KDebugWriteLevelW(KTraceEventType(3), u"", u"no"));
  K_FAILS("-5 Operation is not implemented", KDebugWriteLevelW(KTraceEventType::Start, u"", u"no"));
}

TEST(KDebugTest, WritesLinesForWhoeverWatches) {
  K_AT_TERMINAL(shown, WriteLines);
  std::erase(shown, '\r');  // the terminal adds some of its own
  EXPECT_EQ(shown, "2 of three\nERROR: Core: x\nVERBOSE: y\nOTHER: Core: z\n");
}
