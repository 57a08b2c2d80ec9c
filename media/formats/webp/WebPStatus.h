// Failures of libwebp: each is reported as what libwebp says, and then as what it means to the caller.

#pragma once

#include <webp/decode.h>
#include <webp/encode.h>
#include <webp/mux.h>

#include "core/base/KResult.h"

// `call` is the name of the libwebp function.
KResult WebPCheck(VP8StatusCode status, const char* call);
KResult WebPCheck(WebPEncodingError status, const char* call);
KResult WebPCheck(WebPMuxError status, const char* call);
KResult WebPCheck(bool isDone, const char* call);
