#include "devices/modules/frame/KdmVendorError.h"

#include <algorithm>
#include <new>

static KdmVendorError ErrorOf(const KdmVendorErrors& errors, KInt32 code) {
  const auto row = std::ranges::find(errors.rows, code, &KdmVendorError::code);
  return row == errors.rows.end() ? KdmVendorError{code, keExternal, errors.unknownMessage} : *row;
}

KResult KdmReportVendorError(const KdmVendorErrors& errors, KInt32 code, const KWChar* function,
                             const KText& message) try {
  constexpr KUInt32 skipsThisFrame = 1 << kefSkippedFramesShift;
  const KdmVendorError error = ErrorOf(errors, code);
  const KText ownMessage(error.message);
  const HKString hMessage = KStringIsNullOrEmpty(message) ? ownMessage : message;
  const std::u16string callStack = u"   at " + std::u16string(function) + u"\r\n";
  const bool isExternal = error.result == keExternal;
  (void)KErrorReportN(keExternal, hMessage, nullptr, code, callStack,
                      skipsThisFrame | isExternal * kefNoCallStack);
  if (isExternal) return keExternal;
  return KErrorReportN(error.result, hMessage, nullptr, 0, nullptr, skipsThisFrame | kefKeepPrevious);
} catch (const std::bad_alloc&) {  // libraries call back, and don't know exceptions
  return ErrorOf(errors, code).result;
}

KResult KdmCheckConnected(bool isConnected) {
  return isConnected ? KResult(0) : KErrorReportW(keInvalidOperation, u"Lost connection to scanner");
}
