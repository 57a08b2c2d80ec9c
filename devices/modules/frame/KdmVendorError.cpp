#include "devices/modules/frame/KdmVendorError.h"

#include <algorithm>

KResult KdmReportVendorError(const KdmVendorErrors& errors, KInt32 code, const KWChar* function,
                             const KText& message) {
  constexpr KUInt32 skipsThisFrame = 1 << kefSkippedFramesShift;
  const auto row = std::ranges::find(errors.rows, code, &KdmVendorError::code);
  const KdmVendorError error =
      row == errors.rows.end() ? KdmVendorError{code, keExternal, errors.unknownMessage} : *row;
  const KText ownMessage(error.message);
  const HKString hMessage = KStringIsNullOrEmpty(message) ? ownMessage : message;
  const std::u16string callStack = u"   at " + std::u16string(function) + u"\r\n";
  const bool isExternal = error.result == keExternal;
  (void)KErrorReportN(keExternal, hMessage, nullptr, code, callStack,
                      skipsThisFrame | isExternal * kefNoCallStack);
  if (isExternal) return keExternal;
  return KErrorReportN(error.result, hMessage, nullptr, 0, nullptr, skipsThisFrame | kefKeepPrevious);
}
