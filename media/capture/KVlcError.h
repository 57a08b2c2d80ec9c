// Failures of libVLC as the system's own.

#pragma once

#include "core/base/KString.h"

// Reports libVLC's code and the call that gave it, then what it means here, which is the result.
KResult KVlcErrorReport(KInt32 vlcCode, const KAChar* szMessage, const KAChar* szCallStack);
