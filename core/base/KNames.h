// Values that go by a name: booleans ("True", "False") and the constants of enumerations. In a set, names are
// joined by ", ". A value without a name is its number.

#pragma once

#include "core/base/KValueText.h"

K_VALUE_TEXT(KBoolean, KBoolean);

KResult KEnumAppendName(const KEnumText& enumeration, KInt32 value, KStringBuilder& builder);
KTextDefect KEnumParseName(const KEnumText& enumeration, std::u16string_view text, KInt32* pValue);

template <KEnumeration T>
KResult KEnumToString(T value, HKString* phValue) {
  KStringBuilder builder;
  K_TRY(KEnumAppendName(KEnumLink<T>::text, KInt32(value), builder));
  return builder.ToString(phValue);
}
