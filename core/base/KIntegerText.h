// Integers as text. Without a format they are decimal, and white space and a sign may be read; pointers are
// hexadecimal with eight digits or more.

#pragma once

#include "core/base/KValueText.h"

K_VALUE_TEXT(KInt8, KInt8);
K_VALUE_TEXT(KUInt8, KUInt8);
K_VALUE_TEXT(KInt16, KInt16);
K_VALUE_TEXT(KUInt16, KUInt16);
K_VALUE_TEXT(KInt32, KInt32);
K_VALUE_TEXT(KUInt32, KUInt32);
K_VALUE_TEXT(KInt64, KInt64);
K_VALUE_TEXT(KUInt64, KUInt64);
K_VALUE_TEXT(KSizeType, KSizeType);
K_VALUE_TEXT(KSSizeType, KSSizeType);
K_VALUE_TEXT(KPointer, KPointer);
K_VALUE_TEXT(KResult, KResult);
