// The debug output: text for whoever watches the program run. It goes to the terminal at standard error, and
// nowhere when there is none.

#pragma once

#include "core/object/KObject.h"

KResult KDebugTypeOf(HKType* phType);

K_ENUM(KTraceEventType, "KTET", Critical = 1, Error = 2, Warning = 4, Information = 8, Verbose = 16,
       Start = 256, Stop = 512, Suspend = 1024, Resume = 2048, Transfer = 4096);

KResult KDebugWrite(const KText& text);  // as it stands
inline constexpr auto& KDebugWriteW = KDebugWrite;
KResult KDebugWriteLine(KTraceEventType level, const KText& category,
                        const KText& text);                                        // "ERROR: Core: text"
void KDebugWriteLevelRaw(KInt32 level, const KText& category, const KText& text);  // never fails
bool KDebugOutputA(const KAChar* szText);
bool KDebugOutputW(const KWChar* szText);
