// Failures where a media stack passes on numbers (HRESULT) only. Beside them each thread keeps a text, which
// whoever reports the number takes.

#pragma once

#include "core/base/KString.h"

KInt32 ComSetError(KInt32 hresult, const KText& description);  // NULL leaves the text; gives the number back
inline constexpr auto& ComSetErrorW = ComSetError;
KInt32 ComErrorFromResult(KResult result);  // with the thread's last error, which it takes, as text

KResult MFFormatError(KInt32 hresult, const KText& message, const KText& callStack);
inline constexpr auto& DSFormatError = MFFormatError;
