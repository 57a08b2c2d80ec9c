#include "core/services/lists/KStack.h"

#include "core/services/lists/KListOwner.h"

namespace {

KResult OfStack(KResult result) { return KListReworded(result, u"KStack "); }

KResult CheckNotEmpty(const KStack* pStack) {
  K_NOT_NULL(pStack);
  return pStack->list.count > 0 ? KResult(0) : KErrorReportW(keInvalidOperation, u"KStack is empty");
}

}  // namespace

K_TYPE_GETTER(KStack, .kind = ktkStruct)

KResult KStackInit(KStack* pStack, KSizeType elementSize, KTypeArgument elementType) {
  return KStackInitEx(pStack, elementSize, elementType, 0, K_INT_MAX, -1, 0);
}

KResult KStackInitEx(KStack* pStack, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                     KInt32 maxCapacity, KInt32 growthDelta, KSizeType alignment) {
  K_NOT_NULL(pStack);
  return KListInitEx(&pStack->list, elementSize, elementType, capacity, maxCapacity, growthDelta, alignment);
}

KResult KStackDispose(KStack* pStack) {
  K_NOT_NULL(pStack);
  return KListDispose(&pStack->list);
}

KResult KStackGetCount(const KStack* pStack, KInt32* pValue) { K_GET(pStack, list.count, pValue); }

KResult KStackEnsureCapacity(KStack* pStack, KInt32 value) {
  K_NOT_NULL(pStack);
  return OfStack(KListEnsureCapacity(&pStack->list, value));
}

KResult KStackPush(KStack* pStack, KTypeArgument valueType, const void* pValue, KSizeType valueSize) {
  K_NOT_NULL(pStack);
  return OfStack(KListAdd(&pStack->list, valueType, pValue, valueSize));
}

KResult KStackPop(KStack* pStack, KTypeArgument valueType, void* pValue, KSizeType valueSize) {
  K_TRY(CheckNotEmpty(pStack));
  KList& list = pStack->list;
  K_TRY(OfStack(KListCheckPlace(&list, valueType, pValue, valueSize)));
  list.count--;
  if (pValue) KMoveValue(KListValueOperations(list), list.At(list.count), pValue);
  return 0;
}

KResult KStackPeekPtr(const KStack* pStack, KSizeType elementSize, KTypeArgument valueType, void** ppValue) {
  K_TRY(CheckNotEmpty(pStack));
  return OfStack(KListGetItemPtr(&pStack->list, pStack->list.count - 1, elementSize, valueType, ppValue));
}
