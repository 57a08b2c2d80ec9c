#include "core/base/KFormatLetter.h"

#include <string>

KResult KFormatLetterParse(std::u16string_view format, std::u16string_view letters, const KWChar* szTypeName,
                           KWChar* pLetter) {
  if (format.size() > 1)
    return KErrorReportW(keArgumentFormat,
                         (szTypeName + std::u16string(u" format string length is greater than one")).c_str());
  *pLetter = format.empty() ? letters[0] : format[0];
  if (letters.find(*pLetter) == letters.npos)
    return KErrorReportW(
        keArgumentFormat,
        (std::u16string(u"Invalid ") + szTypeName + u" format character in format string").c_str());
  return 0;
}
