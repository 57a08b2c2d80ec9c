// What texts are written in: UTF-8. Which fields may hold characters beyond ASCII, or switch to another
// character set for a while: "\2=003...\3".

#pragma once

#include "standards/ansinist/records/ANCheck.h"

// The text of a file's item. Bytes that aren't UTF-8 are taken as a character each: Latin-1.
KResult ANTextFromBytes(std::string_view bytes, bool* pIsUtf8, HKString* phText);
inline constexpr KWChar anNotUtf8[] = u"Not supported character encoding";

KResult ANCheckCharacters(const ANCheck& check);

// Tells in the Type-1 record that there are such characters, which are always written as UTF-8.
KResult ANTemplateAddUtf8Charset(ANTemplate* hTemplate);
