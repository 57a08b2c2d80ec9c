// Boxed arrays: a value that holds any number of elements.

#pragma once

#include "core/object/KValue.h"

struct KArray final : KValue {};
using HKArray = KArray*;
K_DECLARE_TYPE(KArray);

KResult KValueCreateArray(KTypeArgument hType, const void* arValues, KSizeType valuesSize,
                          KInt32 valuesLength, KAttributes attributes, HKArray* phArray);
inline constexpr auto& KArrayCreateFromTypeOf = KValueCreateArray;
KResult KArrayCreateFromObjects(KTypeArgument hType, const HKObject* arhValues, KInt32 valuesLength,
                                KAttributes attributes, HKArray* phArray);
KResult KArrayCreateFromStrings(const HKString* arhValues, KInt32 valuesLength, KAttributes attributes,
                                HKArray* phArray);

KResult KArrayGetLength(HKValue hArray, KInt32* pValue);
KResult KArrayGetValue(HKValue hArray, KInt32 index, KTypeArgument hType, KAttributes attributes,
                       const KText& format, void* pValue, KSizeType valueSize);
inline constexpr auto& KArrayGetValueAsTypeOf = KArrayGetValue;
KResult KArrayGetUInt32(HKValue hArray, KInt32 index, KAttributes attributes, const KText& format,
                        KUInt32* pValue);

// All elements, converted, into an array of the same length.
KResult KValueToTypeOfArray(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                            void* arValues, KSizeType valuesSize, KInt32 valuesLength);
template <class T>
KResult KValueToArrayOf(HKValue hValue, KAttributes attributes, const KText& format, T* arValues,
                        KInt32 valuesLength) {
  K_NOT_NEGATIVE(valuesLength);
  return KValueToTypeOfArray(hValue, KTypeLink<T>::typeOf, attributes, format, arValues,
                             sizeof(T) * KSizeType(valuesLength), valuesLength);
}
inline constexpr auto& KValueToBooleanArray = KValueToArrayOf<KBoolean>;
inline constexpr auto& KValueToByteArray = KValueToArrayOf<KUInt8>;
inline constexpr auto& KValueToUInt16Array = KValueToArrayOf<KUInt16>;
