// Readers and writers handle narrow or wide characters: the first one decides, for their whole life. Whole
// texts suit both.

#pragma once

#include "core/base/KString.h"

enum class KCharMode { None, Ansi, Wide };

template <class C>
inline constexpr KCharMode KCharModeOf = sizeof(C) == sizeof(KAChar) ? KCharMode::Ansi : KCharMode::Wide;

// `refusals`: what is said of a mode that was decided otherwise, the narrow one first.
template <class C>
KResult KCharModeSelect(KCharMode* pMode, const KWChar* const (&refusals)[2]) {
  if (*pMode == KCharMode::None) *pMode = KCharModeOf<C>;
  return *pMode == KCharModeOf<C> ? KResult(0)
                                  : KErrorReportW(keInvalidOperation, refusals[*pMode == KCharMode::Wide]);
}

// The mode that takes the text as it is there.
inline KCharMode KCharModeOfString(HKString hString) {
  return KStringHasBufferA(hString) && !KStringHasBufferW(hString) ? KCharMode::Ansi : KCharMode::Wide;
}

template <class C>
std::basic_string_view<C> KStringView(HKString hString) {
  if constexpr (KCharModeOf<C> == KCharMode::Ansi)
    return KStringViewA(hString);
  else
    return KStringViewW(hString);
}
