#include "media/capture/ComError.h"

#include <algorithm>
#include <string>

#include "core/object/KError.h"

namespace {

struct Translation {
  KInt32 code;
  KUInt32 hresult;
};
constexpr Translation translations[] = {
    {keSecurity, 0x80070005},      {keFileNotFound, 0x80030002}, {keDirectoryNotFound, 0x80030003},
    {keDriveNotFound, 0x80030003}, {keArgumentEnum, 0x80070057}, {keArgumentOutOfRange, 0x80070057},
    {keArgumentNull, 0x80070057},  {keArgument, 0x80070057},     {keNotImplemented, 0x80004001},
    {keOutOfMemory, 0x8007000E},
};
constexpr KUInt32 unspecified = 0x80004005;

thread_local std::u16string text;

}  // namespace

KInt32 ComSetError(KInt32 hresult, const KText& description) {
  if (description) text = KStringViewW(description);
  return hresult;
}

KInt32 ComErrorFromResult(KResult result) {
  KRef<KError> error;
  (void)KErrorGetForCode(result, error.Out());
  const auto* row = std::ranges::find(translations, result.code, &Translation::code);
  const KUInt32 hresult = row == std::end(translations) ? unspecified : row->hresult;
  return ComSetError(KInt32(hresult), error ? HKString(error->message) : nullptr);
}

KResult MFFormatError(KInt32 hresult, const KText& message, const KText& callStack) {
  const std::u16string description = std::exchange(text, {});
  const KText kept(description);
  const bool isTold = message || description.empty();
  return KErrorReportComW(hresult, isTold ? HKString(message) : HKString(kept), nullptr, callStack);
}
