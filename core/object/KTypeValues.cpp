// What generic code does with values of a type that it knows by its record.

#include "core/base/KNames.h"
#include "core/object/KCore.h"
#include "core/object/KError.h"
#include "core/object/KType.h"

namespace {

KResult Operations(HKType hType, const KValueOperations** ppOperations) {
  K_TRY(KTypeCheckAvailable(hType));
  if (!hType->declaration.value) return KErrorReportW(keNotSupported);
  *ppOperations = hType->declaration.value;
  return 0;
}

#define K_VALUE(pointer, sizeName)                   \
  do {                                               \
    K_NOT_NULL(pointer);                             \
    K_VALID(sizeName == operations->size, sizeName); \
  } while (0)

// The first type of the chain that says how.
template <class Proc>
Proc Inherited(HKType hType, Proc KTypeDeclaration::*member) {
  for (; hType; hType = hType->baseType)
    if (const Proc proc = hType->declaration.*member) return proc;
  return nullptr;
}

bool IsObject(HKType hType) { return hType->declaration.kind & ktkObject; }

HKObject ObjectAt(const void* pValue) { return *static_cast<const HKObject*>(pValue); }

KResult PutValue(HKType hType, const void* pSrcValue, KSizeType srcValueSize, void* pDstValue,
                 KSizeType dstValueSize,
                 KResult (*put)(const KValueOperations& operations, const void* pSource, void* pValue)) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pSrcValue, srcValueSize);
  K_VALUE(pDstValue, dstValueSize);
  return put(*operations, pSrcValue, pDstValue);
}

}  // namespace

KResult KAssignValue(const KValueOperations& operations, const void* pSource, void* pValue) {
  if (pSource == pValue) return 0;
  if (!operations.copy) return KCopyValue(operations, pSource, pValue);
  constexpr KSizeType smallSize = 256;
  alignas(std::max_align_t) char small[smallSize];
  void* pCopy = small;  // made first: the source may hang on the value that is replaced
  if (operations.size > smallSize) K_TRY(KMemoryAlloc(operations.size, &pCopy));
  KResult result = operations.copy(pSource, pCopy);
  if (result >= 0) {
    result = operations.dispose(pValue);
    KMoveValue(operations, pCopy, pValue);
  }
  if (pCopy != small) KMemoryFree(pCopy);
  return result;
}

KResult KTypeGetValueSize(HKType hType, KSizeType* pValue) {
  const KValueOperations* operations = nullptr;
  K_TRY(Operations(hType, &operations));
  K_GET(operations, size, pValue);
}

KResult KTypeCopyValue(HKType hType, const void* pSrcValue, KSizeType srcValueSize, void* pDstValue,
                       KSizeType dstValueSize) {
  return PutValue(hType, pSrcValue, srcValueSize, pDstValue, dstValueSize, KCopyValue);
}

KResult KTypeSetValue(HKType hType, const void* pSrcValue, KSizeType srcValueSize, void* pDstValue,
                      KSizeType dstValueSize) {
  return PutValue(hType, pSrcValue, srcValueSize, pDstValue, dstValueSize, KAssignValue);
}

KResult KTypeDisposeValue(HKType hType, void* pValue, KSizeType valueSize) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue, valueSize);
  const KResult result = KDisposeValue(*operations, pValue);
  std::memset(pValue, 0, valueSize);
  return result;
}

KResult KTypeValueEquals(HKType hType, const void* pValue1, KSizeType value1Size, const void* pValue2,
                         KSizeType value2Size, KBoolean* pResult) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue1, value1Size);
  K_VALUE(pValue2, value2Size);
  K_NOT_NULL(pResult);
  if (IsObject(hType)) return KObjectEquals(ObjectAt(pValue1), ObjectAt(pValue2), pResult);
  *pResult = KEqualValues(*operations, pValue1, pValue2);
  return 0;
}

KResult KTypeCompareValues(HKType hType, const void* pValue1, KSizeType value1Size, const void* pValue2,
                           KSizeType value2Size, KInt32* pResult) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue1, value1Size);
  K_VALUE(pValue2, value2Size);
  K_NOT_NULL(pResult);
  KInt32 order = 0;
  if (IsObject(hType))
    K_TRY(KObjectCompare(ObjectAt(pValue1), ObjectAt(pValue2), &order));
  else if (operations->compare)
    order = operations->compare(pValue1, pValue2);
  else
    return KErrorReportW(keNotSupported);
  const bool isHandle = hType->declaration.kind & ktkHandle;  // plain values are told the other way round
  *pResult = isHandle ? order : (order < 0) - (order > 0);
  return 0;
}

KResult KTypeGetValueHashCode(HKType hType, const void* pValue, KSizeType valueSize, KInt32* pResult) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue, valueSize);
  K_NOT_NULL(pResult);
  if (IsObject(hType)) {
    *pResult = 0;
    return ObjectAt(pValue) ? KObjectGetHashCode(ObjectAt(pValue), pResult) : KResult(0);
  }
  const auto getHashCode = Inherited(hType, &KTypeDeclaration::getHashCode);
  return getHashCode ? getHashCode(pValue, pResult) : KErrorReportW(keNotSupported);
}

KResult KTypeValueToString(HKType hType, const void* pValue, KSizeType valueSize, const KText& format,
                           HKString* phValue) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue, valueSize);
  K_NOT_NULL(phValue);
  if (IsObject(hType)) {
    *phValue = nullptr;
    return ObjectAt(pValue) ? KObjectToStringN(ObjectAt(pValue), format, phValue) : KResult(0);
  }
  if (const KEnumText* enumeration = hType->declaration.enumeration)
    return KEnumToString(*enumeration, *static_cast<const KInt32*>(pValue), phValue);
  const auto toString = Inherited(hType, &KTypeDeclaration::toString);
  return toString ? toString(pValue, format, phValue) : KStringGet(hType->name, phValue);
}

KResult KTypeParseValue(HKType hType, const KText& text, const KText& format, void* pValue,
                        KSizeType valueSize) {
  const KValueOperations* operations;
  K_TRY(Operations(hType, &operations));
  K_VALUE(pValue, valueSize);
  if (const KEnumText* enumeration = hType->declaration.enumeration)
    return KEnumParse(*enumeration, text, static_cast<KInt32*>(pValue));
  const bool isParsable = hType->declaration.abilities & ktaParsable;
  const auto parse = isParsable ? Inherited(hType, &KTypeDeclaration::parse) : nullptr;
  return parse ? parse(text, format, pValue) : KErrorReportW(keNotSupported);
}
