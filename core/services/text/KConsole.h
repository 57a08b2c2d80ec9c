// The process's standard output as a writer of text, shared by all threads.

#pragma once

#include "core/services/text/KTextWriter.h"

KResult KConsoleTypeOf(HKType* phType);
KResult KConsoleGetOut(HKTextWriter* phWriter);
