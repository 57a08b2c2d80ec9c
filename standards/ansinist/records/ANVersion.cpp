#include "standards/ansinist/records/ANVersion.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KFormat.h"

bool ANVersionIsKnown(KVersion version) {
  return std::ranges::find(anVersions, version) != std::end(anVersions);
}

KResult ANVersionParse(const KText& value, KVersion* pValue) {
  KBoolean isRead;
  K_TRY(ANVersionTryParse(value, pValue, &isRead));
  return isRead ? KResult(0)
                : KErrorReportW(keArgumentFormat,
                                u"The specified string is not a valid ANSI/NIST version value");
}

KResult ANVersionTryParse(const KText& value, KVersion* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  const std::string_view text = KStringViewA(value);
  *pResult = text.size() == 4 && std::ranges::all_of(text, KACharIsDigit);
  if (!*pResult) return 0;
  const auto number = [text](KSizeType i) { return KUInt8((text[i] - '0') * 10 + text[i + 1] - '0'); };
  *pValue = {number(0), number(2)};
  return 0;
}

KResult ANVersionToString(KVersion version, HKString* phValue) {
  return KStringFormatW(phValue, u"{I:D2}{I:D2}", version.Major(), version.Minor());
}
