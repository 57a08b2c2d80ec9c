#include "core/base/KFormatLetter.h"

#include "core/object/KError.h"

KResult KFormatLetterParse(std::u16string_view format, std::u16string_view letters, const KWChar* szTypeName,
                           KWChar* pLetter) {
  if (format.size() > 1)
    return KErrorReportN(keArgumentFormat,
                         std::u16string(szTypeName) + u" format string length is greater than one");
  *pLetter = format.empty() ? letters[0] : format[0];
  if (letters.find(*pLetter) == letters.npos)
    return KErrorReportN(keArgumentFormat,
                         u"Invalid " + std::u16string(szTypeName) + u" format character in format string");
  return 0;
}
