// Values that go by a name: booleans ("True", "False") and the constants of enumerations. In a set, names are
// joined by ", ". A value without a name is its number.

#pragma once

#include "core/base/KValueText.h"

K_VALUE_TEXT(KBoolean, KBoolean);

KResult KEnumToString(const KEnumText& enumeration, KInt32 value, HKString* phValue);
KResult KEnumParse(const KEnumText& enumeration, const KText& text, KInt32* pValue);

template <KEnumeration T>
KResult KEnumToString(T value, HKString* phValue) {
  return KEnumToString(KEnumLink<T>::text, KInt32(value), phValue);
}
