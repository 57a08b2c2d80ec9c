// Reporting failures: the report becomes the calling thread's last error, with what it followed from inside.
//
// Reports never fail towards their caller: they return the code that they were given, those of the operating
// system the code that it maps to.

#pragma once

#include <vector>

#include "core/object/KObject.h"

struct KError final : KObject {
  KInt32 code = 0;
  KRef<KString> message, param;  // the name of the offending parameter
  KInt32 externalError = 0;      // the operating system's number
  KRef<KString> externalCallStack;
  std::vector<void*> frames;  // symbols are looked up when the stack is printed
  std::vector<KRef<KError>> innerErrors;

  KResult ToString(HKString hFormat, HKString* phValue) override;  // the line of the error log
};
using HKError = KError*;
K_DECLARE_TYPE(KError);

enum : KUInt32 {               // of every reporting operation
  kefKeepPrevious = 0x1,       // the last error becomes the new one's inner error
  kefNoCallStack = 0x2,        // the error object is stored as it is
  kefRemote = 0x4,             // it comes from elsewhere, and its call stack ends there
  kefSkippedFramesShift = 24,  // what the captured stack leaves out
};

KResult KErrorCreate(KInt32 code, const KText& message, const KText& param, KInt32 externalError,
                     const KText& externalCallStack, const HKError* arhInnerErrors, KInt32 innerErrorCount,
                     HKError* phError);
KResult KErrorGetCode(HKError hError, KInt32* pValue);
KResult KErrorGetMessage(HKError hError, HKString* phValue);
KResult KErrorGetParam(HKError hError, HKString* phValue);
KResult KErrorGetExternalError(HKError hError, KInt32* pValue);
KResult KErrorGetExternalCallStack(HKError hError, HKString* phValue);
KResult KErrorGetCallStack(HKError hError, HKString* phValue);
KResult KErrorGetInnerErrorCount(HKError hError, KInt32* pValue);
KResult KErrorGetInnerError(HKError hError, KInt32 index, HKError* phValue);

KResult KErrorReportN(KInt32 code, const KText& message = nullptr, const KText& paramName = nullptr,
                      KInt32 externalError = 0, const KText& externalCallStack = nullptr, KUInt32 flags = 0);
inline constexpr auto& KErrorReportExA = KErrorReportN;
inline constexpr auto& KErrorReportMixedW = KErrorReportN;

KResult KErrorReportWin32W(KInt32 systemError, const KText& message = nullptr,
                           const KText& paramName = nullptr, const KText& externalCallStack = nullptr,
                           KUInt32 flags = 0);
inline constexpr auto& KErrorReportWin32ExW = KErrorReportWin32W;
inline constexpr auto& KErrorReportWin32A = KErrorReportWin32W;
KResult KErrorReportComW(KInt32 hresult, const KText& message = nullptr, const KText& paramName = nullptr,
                         const KText& externalCallStack = nullptr, KUInt32 flags = 0);
inline constexpr auto& KErrorReportComA = KErrorReportComW;

KResult KErrorSetLast(KInt32 code, const KText& message, const KText& paramName, KInt32 externalError,
                      const KText& externalCallStack, KUInt32 flags);
KResult KErrorSetLastObject(HKError hError, KUInt32 flags);
KResult KErrorGetLast(KUInt32 reserved, HKError* phError);  // takes it: the thread has none afterwards
KResult KErrorThrow(HKError hError);
KResult KErrorGetForCode(KInt32 code, HKError* phError);
const KWChar* KErrorGetDefaultMessage(KInt32 code);

// The error log. Whoever keeps logs takes the errors; the debug output has them when its switch is on.
using KErrorLogProc = void (*)(const KWChar* szSource, HKError hError);
void KErrorSetLog(KErrorLogProc pProc);
std::u16string KErrorGetLogLine(const KError& error);
void KErrorWriteLine(const std::u16string& line);     // to the debug output, in one piece
std::string KCallStackCapture(KInt32 skippedFrames);  // of the caller

KResult KErrorsStart();  // the core's start and shut-down
void KErrorsStop();
