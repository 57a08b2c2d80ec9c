// Texts compared, searched and taken apart. Indexes and lengths count wide characters; ignoring case compares
// upper-cased characters.

#pragma once

#include "core/base/KString.h"

KResult KStringEquals(const KText& string1, const KText& string2, KBoolean ignoreCase, KBoolean* pResult);

// The text as an array that is the caller's from now on.
KResult KStringToArrayA(const KText& string, KBoolean addTerminator, KAChar** parValue, KInt32* pValueLength);
KResult KStringToArrayW(const KText& string, KBoolean addTerminator, KWChar** parValue, KInt32* pValueLength);

template <class C>
KResult KCharsToArray(std::basic_string_view<C> text, bool addTerminator, C** parValue,
                      KInt32* pValueLength) {
  void* pBlock;
  K_TRY(KMemoryAllocArray(sizeof(C), KInt32(text.size()) + addTerminator, &pBlock));
  *parValue = static_cast<C*>(pBlock);
  text.copy(*parValue, text.size());
  if (addTerminator) (*parValue)[text.size()] = C();
  if (pValueLength) *pValueLength = KInt32(text.size());
  return 0;
}
