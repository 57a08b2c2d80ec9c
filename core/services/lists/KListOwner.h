// For containers that keep their elements in a KList. Its checks and failures speak of "KList", and callers
// are told of the container that they know.

#pragma once

#include "core/services/lists/KList.h"

// `elementsOwner` is whose the elements are, when not the container's itself. Both end with a blank.
KResult KListReworded(KResult result, std::u16string_view container, std::u16string_view elementsOwner);
inline KResult KListReworded(KResult result, std::u16string_view container) {
  return KListReworded(result, container, container);
}

inline const KValueOperations* KListOperationsOf(HKType hType) {
  return hType ? hType->declaration.value : nullptr;
}

#define K_ITEM_TYPE(pList, valueType)                                                                    \
  do {                                                                                                   \
    K_TRY(valueType.result);                                                                             \
    if (KListOperationsOf(valueType.type) != (pList)->operations) [[unlikely]]                           \
      return KErrorReportW(keArgument, u"hValueType is not equal to KList element type", u"hValueType"); \
  } while (0)
#define K_ITEM_SIZE(pList, valueSize) \
  K_ARGUMENT(valueSize == (pList)->elementSize, valueSize, keArgument, "is not equal to KList element size")

inline KResult KListCheckValue(const KList* pList, const KTypeArgument& valueType, const void* pValue,
                               KSizeType valueSize) {
  K_ITEM_TYPE(pList, valueType);
  K_NOT_NULL(pValue);
  K_ITEM_SIZE(pList, valueSize);
  return 0;
}

// The same before a value is moved out. NULL and 0 are no place to move it to.
inline KResult KListCheckPlace(const KList* pList, const KTypeArgument& valueType, const void* pValue,
                               KSizeType valueSize) {
  K_ITEM_TYPE(pList, valueType);
  return pValue || valueSize ? KListCheckValue(pList, valueType, pValue, valueSize) : KResult(0);
}

inline KValueOperations KListValueOperations(const KList& list) {  // of untyped bytes as well
  return list.operations ? *list.operations
                         : KValueOperations{list.elementSize, nullptr, nullptr, nullptr, nullptr, nullptr};
}
