#include "media/capture/KVlcError.h"

#include <algorithm>

#include "core/object/KError.h"

namespace {

struct Failure {
  KInt32 vlcCode;
  KInt32 code;
  const KAChar* message;
};

constexpr Failure failures[] = {
    {-1, keFailed, "Unspecified error"},
    {-2, keOutOfMemory, "Not enough memory"},
    {-3, keTimeout, "Timeout"},
    {-4, keFileNotFound, "Module not found"},
    {-5, keKeyNotFound, "Object not found"},
    {-6, keKeyNotFound, "Variable not found"},
    {-7, keArgument, "No event process"},
    {-8, keKeyNotFound, "Bad variable value"},
    {0, keExternal, "Unknown Vlc error occured"},  // and all others
};

}  // namespace

KResult KVlcErrorReport(KInt32 vlcCode, const KAChar* szMessage, const KAChar* szCallStack) {
  constexpr KUInt32 withoutThisFrame = 1u << kefSkippedFramesShift;
  const auto* failure = std::ranges::find(failures, vlcCode, &Failure::vlcCode);
  if (failure == std::end(failures)) failure--;
  const KText message(szMessage ? szMessage : failure->message);
  const bool isExternal = failure->code == keExternal;
  const KResult result = KErrorReportN(keExternal, message, nullptr, vlcCode, szCallStack,
                                       withoutThisFrame | isExternal * kefNoCallStack);
  return isExternal
             ? result
             : KErrorReportN(failure->code, message, nullptr, 0, nullptr, withoutThisFrame | kefKeepPrevious);
}
