/*
 * Turns libwebp's result codes into reported errors. The overloads for enums return 0 on success
 * and hand the rest to Report, which looks the status up in the table of its enum; the one for
 * bool reports keFailed. Report first records the raw status with the call, then the code that
 * callers can act on. The tables are indexed by the enums' numbers, so entries must keep that
 * order.
 */
#include "media/formats/webp/WebPStatus.h"

#include <string>

#include "core/object/KError.h"

namespace {

struct Failure {
  const char* message = nullptr;
  // Left as it is, this tells Report that there is no better code, and the first report stands
  // alone.
  KInt32 code = keExternal;
};

// The empty entry takes the place of 0, which is success, so that the others sit at their own
// numbers.
constexpr Failure decoderFailures[] = {
    {},
    {"Out of memory", keOutOfMemory},
    {"Invalid parameter", keArgument},
    {"Bitstream error", keFailed},
    {"Unsupported feature", keNotSupported},
    {"Suspended", keFailed},
    {"User abort", keCanceled},
    {"Not enough data", keFailed},
};
constexpr Failure encoderFailures[] = {
    {},
    {"Memory error allocating objects", keOutOfMemory},
    {"Memory error while flushing bits", keOutOfMemory},
    {"A pointer parameter is NULL", keArgumentNull},
    {"Configuration is invalid", keFailed},
    {"Picture has invalid width/height", keArgument},
    {"Partition is bigger than 512k", keArgumentOutOfRange},
    {"Partition is bigger than 16M", keArgumentOutOfRange},
    {"Error while flushing bytes", keIO},
    {"File is bigger than 4G", keIO},
    {"Abort request by user", keCanceled},
};
// Here 0 is a failure, while success is 1 and never gets to the table. WEBP_MUX_BAD_DATA is -2 and
// finds entry 2.
constexpr Failure containerFailures[] = {
    // of 0, -1, -2 ...
    {"Not found", keFailed},         {"Invalid argument", keArgument}, {"Bad data", keFailed},
    {"Memory error", keOutOfMemory}, {"Not enough data", keFailed},
};

std::string CallStack(const char* call) { return "   at " + std::string(call) + "\r\n"; }

KResult Report(std::span<const Failure> failures, KInt32 index, KInt32 status, const char* call) {
  // A negative index turns into a huge KSizeType, so one comparison guards both ends.
  const Failure failure = KSizeType(index) < failures.size() ? failures[index] : Failure();
  const KResult result = KErrorReportN(keExternal, failure.message, nullptr, status, CallStack(call));
  return failure.code == keExternal
             ? result
             : KErrorReportN(failure.code, failure.message, nullptr, 0, nullptr, kefKeepPrevious);
}

}  // namespace

KResult WebPCheck(VP8StatusCode status, const char* call) {
  return status == VP8_STATUS_OK ? KResult(0) : Report(decoderFailures, status, status, call);
}

KResult WebPCheck(WebPEncodingError status, const char* call) {
  return status == VP8_ENC_OK ? KResult(0) : Report(encoderFailures, status, status, call);
}

KResult WebPCheck(WebPMuxError status, const char* call) {
  return status == WEBP_MUX_OK ? KResult(0) : Report(containerFailures, -status, status, call);
}

KResult WebPCheck(bool isDone, const char* call) {
  return isDone ? KResult(0) : KErrorReportN(keFailed, "A WebP error occured", nullptr, 0, CallStack(call));
}
