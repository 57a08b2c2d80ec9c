#include "core/services/lists/KQueue.h"

#include "core/object/KErrorAside.h"
#include "core/services/lists/KListOwner.h"

namespace {

KResult OfQueue(KResult result) { return KListReworded(result, u"KQueue "); }

char* SlotAt(const KQueue& queue, KInt32 index) {
  return queue.list.At(KInt32((KInt64(queue.head) + index) % queue.list.capacity));
}

KResult CheckNotEmpty(const KQueue* pQueue) {
  K_NOT_NULL(pQueue);
  return pQueue->list.count > 0 ? KResult(0) : KErrorReportW(keInvalidOperation, u"KQueue is empty");
}

// Only a full ring grows. Its oldest elements, which stand behind the newest, move to the new end.
KResult Grow(KQueue* pQueue) {
  KList& list = pQueue->list;
  const KInt32 oldCapacity = list.capacity;
  K_TRY(OfQueue(KListEnsureFree(&list, 1)));
  if (pQueue->head == 0) return 0;
  const KInt32 growth = list.capacity - oldCapacity;
  const KValueOperations operations = KListValueOperations(list);
  for (KInt32 i = oldCapacity - 1; i >= pQueue->head; i--)
    KMoveValue(operations, list.At(i), list.At(i + growth));
  pQueue->head += growth;
  return 0;
}

}  // namespace

K_TYPE_GETTER(KQueue, .kind = ktkStruct)

KQueue::~KQueue() {
  const KErrorAside aside;
  if (const KResult result = KQueueDispose(this); result < 0) KErrorSuppressed(result);
}

KResult KQueueInit(KQueue* pQueue, KSizeType elementSize, KTypeArgument elementType) {
  return KQueueInitEx(pQueue, elementSize, elementType, 0, K_INT_MAX, -1, 0);
}

KResult KQueueInitEx(KQueue* pQueue, KSizeType elementSize, KTypeArgument elementType, KInt32 capacity,
                     KInt32 maxCapacity, KInt32 growthDelta, KSizeType alignment) {
  K_NOT_NULL(pQueue);
  pQueue->head = 0;
  return KListInitEx(&pQueue->list, elementSize, elementType, capacity, maxCapacity, growthDelta, alignment);
}

KResult KQueueDispose(KQueue* pQueue) {
  K_NOT_NULL(pQueue);
  KList& list = pQueue->list;
  const KValueOperations operations = KListValueOperations(list);
  KResult result = 0;
  for (KInt32 i = 0; i < list.count; i++) KKeepFirst(result, KDisposeValue(operations, SlotAt(*pQueue, i)));
  list.count = pQueue->head = 0;
  KKeepFirst(result, KListDispose(&list));
  return result;
}

KResult KQueueGetCount(const KQueue* pQueue, KInt32* pValue) { K_GET(pQueue, list.count, pValue); }

KResult KQueueEnqueue(KQueue* pQueue, KTypeArgument valueType, const void* pValue, KSizeType valueSize) {
  K_NOT_NULL(pQueue);
  KList& list = pQueue->list;
  K_TRY(OfQueue(KListCheckValue(&list, valueType, pValue, valueSize)));
  if (list.count == list.capacity) K_TRY(Grow(pQueue));
  K_TRY(KCopyValue(KListValueOperations(list), pValue, SlotAt(*pQueue, list.count)));
  list.count++;
  return 0;
}

KResult KQueueDequeue(KQueue* pQueue, KTypeArgument valueType, void* pValue, KSizeType valueSize) {
  K_TRY(CheckNotEmpty(pQueue));
  KList& list = pQueue->list;
  K_TRY(OfQueue(KListCheckPlace(&list, valueType, pValue, valueSize)));
  if (pValue) KMoveValue(KListValueOperations(list), SlotAt(*pQueue, 0), pValue);
  list.count--;
  pQueue->head = list.count == 0 ? 0 : (pQueue->head + 1) % list.capacity;
  return 0;
}

KResult KQueuePeek(const KQueue* pQueue, KTypeArgument valueType, void* pValue, KSizeType valueSize) {
  K_TRY(CheckNotEmpty(pQueue));
  K_TRY(OfQueue(KListCheckValue(&pQueue->list, valueType, pValue, valueSize)));
  return KCopyValue(KListValueOperations(pQueue->list), SlotAt(*pQueue, 0), pValue);
}
