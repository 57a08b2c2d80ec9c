// Which fields may hold characters beyond ASCII, or switch to another character set for a while:
// "\2=003...\3".

#pragma once

#include "standards/ansinist/records/ANCheck.h"

KResult ANCheckCharacters(const ANCheck& check);

// Tells in the Type-1 record that there are such characters, which are always written as UTF-8.
KResult ANTemplateAddUtf8Charset(ANTemplate* hTemplate);
