// The format of types whose text has a few fixed forms: one letter.

#pragma once

#include <string_view>

#include "core/base/KResult.h"

// `letters` are those that the type knows, the one for an empty format first.
KResult KFormatLetterParse(std::u16string_view format, std::u16string_view letters, const KWChar* szTypeName,
                           KWChar* pLetter);
