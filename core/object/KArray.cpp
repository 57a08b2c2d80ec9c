#include "core/object/KArray.h"

#include "core/object/KError.h"

K_OBJECT_TYPE(KArray, KValue, .typeCode = KTypeCodeArray)

KResult KValueCreateArray(KTypeArgument hType, const void* arValues, KSizeType valuesSize,
                          KInt32 valuesLength, KAttributes attributes, HKArray* phArray) {
  HKValue hValue;
  K_NOT_NULL(phArray);
  K_TRY(KValueCreate(hType, (attributes & ~KAttributes::Nullable) | KAttributes::Array, arValues, valuesSize,
                     valuesLength, true, &hValue));
  *phArray = static_cast<HKArray>(hValue);
  return 0;
}

KResult KArrayCreateFromObjects(KTypeArgument hType, const HKObject* arhValues, KInt32 valuesLength,
                                KAttributes attributes, HKArray* phArray) {
  K_TYPE(hType);
  if (!(hType.type->declaration.kind & ktkObject))
    return KErrorReportW(keArgument, u"The specified type is non-object");
  K_NOT_NEGATIVE(valuesLength);
  return KValueCreateArray(hType, arhValues, sizeof(HKObject) * KSizeType(valuesLength), valuesLength,
                           attributes, phArray);
}

KResult KArrayCreateFromStrings(const HKString* arhValues, KInt32 valuesLength, KAttributes attributes,
                                HKArray* phArray) {
  K_NOT_NEGATIVE(valuesLength);
  return KValueCreateArray(KStringTypeOf, arhValues, sizeof(HKString) * KSizeType(valuesLength), valuesLength,
                           attributes, phArray);
}

KResult KArrayGetLength(HKValue hArray, KInt32* pValue) { K_GET(hArray, valuesLength, pValue); }

KResult KArrayGetValue(HKValue hArray, KInt32 index, KTypeArgument hType, KAttributes attributes,
                       const KText& format, void* pValue, KSizeType valueSize) {
  K_NOT_NULL(hArray);
  K_INDEX(index, hArray->valuesLength);
  K_TYPE(hType);
  const KValueRun all = hArray->Contents();
  const KValueRun element{all.type, all.attributes & ~KAttributes::Array, all.At(index), all.ElementSize()};
  KValueRun made{hType,
                 attributes & ~(KAttributes::Array | KAttributes::Nullable | KAttributes::StdValues |
                                KAttributes::StdValuesExclusive),
                 pValue, valueSize};
  return KTypeConvertValue(element, &made, format);
}

KResult KArrayGetUInt32(HKValue hArray, KInt32 index, KAttributes attributes, const KText& format,
                        KUInt32* pValue) {
  return KArrayGetValue(hArray, index, KUInt32TypeOf, attributes, format, pValue, sizeof *pValue);
}

KResult KValueToTypeOfArray(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                            void* arValues, KSizeType valuesSize, KInt32 valuesLength) {
  K_NOT_NEGATIVE(valuesLength);
  return KValueToArray(hValue, hType, attributes | KAttributes::Array, format, arValues, valuesSize,
                       valuesLength);
}
