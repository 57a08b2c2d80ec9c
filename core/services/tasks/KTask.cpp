#include "core/services/tasks/KTask.h"

#include "core/services/tasks/KTaskPool.h"

namespace {

constexpr KInt32 maxMetricsNameLength = 32;

// Thousands of tasks come and go together. The memory of those that have gone is kept for the next, as fresh
// pages would cost more than all the rest of making them.
struct Spare {
  Spare* next;
};
#ifdef __SANITIZE_ADDRESS__
constexpr KInt32 maxSpareCount = 0;  // whoever uses a task that has gone is to be found
#else
constexpr KInt32 maxSpareCount = 1 << 14;
#endif
std::mutex spareLock;
Spare* spares;
KInt32 spareCount;

#define K_RUNNING(hTask)                                                                                \
  do {                                                                                                  \
    K_NOT_NULL(hTask);                                                                                  \
    if (!(hTask)->context) return KErrorReportW(keInvalidOperation, u"The task is not being executed"); \
  } while (0)

// One child more to wait for, and the place of its result.
KResult Await(HKTask hTask, KInt32* pSlot) {
  if (!hTask->children) hTask->children = std::make_unique<KTaskChildren>();
  {
    KTaskChildren& children = *hTask->children;
    const std::lock_guard guard(children.lock);
    *pSlot = children.newResults.count;
    K_TRY(children.newResults.SetCount(*pSlot + 1));
  }
  hTask->run.AddChild();
  return 0;
}

KResult CheckNew(HKTask hTask) {
  return hTask->operation ? KErrorReportW(keInvalidOperation, u"The task has already been started")
                          : KResult(0);
}

KResult CheckChild(HKTask hTask, HKTask hChild) {
  K_TRY(KTaskCheckStart(hChild, hTask->pool->Processor().GetWorkerCount()));
  for (HKTask hOuter = hTask; hOuter && hChild->isExclusive; hOuter = hOuter->parent)
    if (hOuter->isExclusive)
      return KErrorReportW(keInvalidOperation, u"An exclusive task can not wait for another one");
  return 0;
}

void QueueChild(HKTask hTask, HKTask hChild, HKAsyncOperation hOperation, bool isShared) {
  const std::shared_ptr<KTaskPool> sharedPool = isShared ? hTask->pool->SharedPool() : nullptr;
  KTaskContext& context = *hTask->context;
  hChild->parent = hTask;
  hChild->operation = hOperation;
  hChild->pool = sharedPool ? sharedPool : hTask->pool;
  (sharedPool ? context.sharedChildren : context.children).Push(KRef<KTask>(hChild));
}

KResult AddChild(HKTask hTask, HKTask hChild, bool isShared) {
  K_RUNNING(hTask);
  if (!hChild) return KErrorReportW(keNullReference);
  K_TRY(CheckChild(hTask, hChild));
  K_TRY(Await(hTask, &hChild->slot));
  QueueChild(hTask, hChild, hTask->operation, isShared);
  return 0;
}

struct ChildOperation {  // the parameter of its completion
  KRef<KTask> task;      // until it has been told
  KInt32 slot;
  void* data;
};

KResult TakeResult(const ChildOperation& child, HKTask hTask, HKAsyncOperation hAsyncOperation) {
  KRef<KValue> value;
  K_TRY(child.data ? KValueFromObject(KAsyncOperationTypeOf, hAsyncOperation, KAttributes::None, value.Out())
                   : KAsyncOperationGetResult(hAsyncOperation, value.Out()));
  KTaskSetResult(*hTask, child.slot, std::move(value));
  return 0;
}

KResult EndChildOperation(HKAsyncOperation hAsyncOperation, void* pChild) {
  ChildOperation& child = *static_cast<ChildOperation*>(pChild);
  KRef<KTask> task = std::move(child.task);
  if (const KResult result = TakeResult(child, task, hAsyncOperation); result < 0)
    KAsyncOperationFail(task->operation, result);
  KBoolean isCanceled;
  K_TRY(KAsyncOperationIsCanceled(hAsyncOperation, &isCanceled));
  if (isCanceled) (void)KAsyncOperationCancel(task->operation, false);
  KTaskEndPart(std::move(task));
  return 0;
}

KResult ForgetChildOperation(void* pChild) {
  const std::unique_ptr<ChildOperation> child(static_cast<ChildOperation*>(pChild));
  if (!child->task) return 0;
  (void)KAsyncOperationCancel(child->task->operation, false);  // it has gone without an end
  KTaskEndPart(std::move(child->task));
  return 0;
}

constexpr KMethod constructors[] = {KMethodOf<KTaskCreate>(u"KTaskCreate")};

}  // namespace

K_OBJECT_TYPE(KTask, KObject, .constructors = constructors)

KTask::~KTask() = default;

void* KTask::operator new(KSizeType size, const std::nothrow_t&) noexcept {
  {
    const std::lock_guard guard(spareLock);
    if (spares) {
      spareCount--;
      return std::exchange(spares, spares->next);
    }
  }
  return ::operator new(size, std::nothrow);
}

void KTask::operator delete(void* pTask) noexcept {
  {
    const std::lock_guard guard(spareLock);
    if (spareCount < maxSpareCount) {
      spareCount++;
      spares = new (pTask) Spare{spares};
      return;
    }
  }
  ::operator delete(pTask);
}

KResult KTaskCreate(KTaskProc pProc, KInt32 affinity, HKValue hObject, HKTask* phTask) {
  K_NOT_NULL(pProc);
  K_NOT_NULL(phTask);
  K_TRY(KCreate(phTask));
  (*phTask)->proc = pProc;
  (*phTask)->affinity = affinity;
  (*phTask)->object = hObject;
  return 0;
}

KResult KTaskCheckStart(HKTask hTask, KInt32 workerCount) {
  K_TRY(CheckNew(hTask));
  const bool isAffinityValid = hTask->affinity >= -1 && hTask->affinity < workerCount;
  return isAffinityValid ? KResult(0) : KErrorReportW(keFailed, u"Incorrect thread affinity");
}

KResult KTaskSetExclusive(HKTask hTask, KBoolean value) {
  K_NOT_NULL(hTask);
  K_TRY(CheckNew(hTask));
  hTask->isExclusive = value;
  return 0;
}

KResult KTaskSetMetricsName(HKTask hTask, const KText& name) {
  K_NOT_NULL(hTask);
  if (KStringViewA(name).size() > maxMetricsNameLength) return KErrorReportW(keArgument);
  return KStringGet(name, hTask->metricsName.Out());
}

KResult KTaskGetObject(HKTask hTask, HKValue* phValue) {
  K_NOT_NULL(hTask);
  if (std::exchange(hTask->hasState, false))
    K_TRY(KValueFromPointer(hTask->state, KAttributes::None, hTask->object.Out()));
  K_GET(hTask, object, phValue);
}

KResult KTaskSetObject(HKTask hTask, HKValue hObject) {
  K_NOT_NULL(hTask);
  hTask->object = hObject;
  hTask->hasState = false;
  return 0;
}

KResult KTaskSetState(HKTask hTask, void* const* pState, const KSizeType* pValue1, void* const* pValue2) {
  K_NOT_NULL(hTask);
  if (pState) {
    K_TRY(KTaskSetObject(hTask, nullptr));
    hTask->state = *pState;
    hTask->hasState = true;
  }
  if (pValue1) hTask->value1 = *pValue1;
  if (pValue2) hTask->value2 = *pValue2;
  return 0;
}

KResult KTaskGetChildCount(HKTask hTask, KInt32* pValue) {
  K_NOT_NULL(hTask);
  K_NOT_NULL(pValue);
  *pValue = hTask->children ? hTask->children->results.count : 0;
  return 0;
}

KResult KTaskGetChild(HKTask hTask, KInt32 index, HKValue* phValue) {
  KInt32 count = 0;
  K_TRY(KTaskGetChildCount(hTask, &count));
  K_IN_RANGE(index, 0, count - 1);
  K_GET(hTask, children->results[index], phValue);
}

KResult KTaskClearChildren(HKTask hTask) {
  K_NOT_NULL(hTask);
  return hTask->children ? hTask->children->results.Clear() : KResult(0);
}

KResult KTaskAddChildTask(HKTask hTask, KTaskProc pProc, HKValue hObject) {
  K_RUNNING(hTask);
  KRef<KTask> child;
  K_TRY(KTaskCreate(pProc, -1, hObject, child.Out()));
  return KTaskAddChild(hTask, child);
}

KResult KTaskAddChildFromCallback(HKTask hTask, KTaskProc pProc, void* pState, KSizeType value1, void* value2,
                                  KInt32 affinity) {
  K_RUNNING(hTask);
  KRef<KTask> child;
  K_TRY(KTaskCreate(pProc, affinity, nullptr, child.Out()));
  K_TRY(KTaskSetState(child, &pState, &value1, &value2));
  return KTaskAddChild(hTask, child);
}

KResult KTaskAddChild(HKTask hTask, HKTask hChild) { return AddChild(hTask, hChild, false); }
KResult KTaskAddChildQueued(HKTask hTask, HKTask hChild) { return AddChild(hTask, hChild, true); }

KResult KTaskAddChildAsync(HKTask hTask, void* pData, HKTask hChild) {
  K_RUNNING(hTask);
  K_NOT_NULL(hChild);
  K_TRY(CheckChild(hTask, hChild));
  KRef<KAsyncOperation> operation;
  K_TRY(KAsyncOperationCreate(operation.Out()));
  K_TRY(KTaskAddChildAsyncOperation(hTask, pData, operation));
  QueueChild(hTask, hChild, operation, false);
  return 0;
}

KResult KTaskAddChildAsyncOperation(HKTask hTask, void* pData, HKAsyncOperation hAsyncOperation) {
  K_RUNNING(hTask);
  K_NOT_NULL(hAsyncOperation);
  auto child = std::make_unique<ChildOperation>(ChildOperation{nullptr, 0, pData});
  KRef<KCallback> callback;
  K_TRY(KCallbackCreateEx(EndChildOperation, child.get(), ForgetChildOperation, nullptr, nullptr,
                          callback.Out()));
  ChildOperation& owned = *child.release();  // the callback's
  K_TRY(KAsyncOperationSetData(hAsyncOperation, pData, hTask->operation));
  K_TRY(Await(hTask, &owned.slot));
  owned.task = hTask;
  return KAsyncOperationAddCompletedCallback(hAsyncOperation, callback);
}

KResult KTaskGetExecutionInfo(HKTask hTask, HKObject* phContext, void** ppState, KSizeType* pValue1,
                              void** ppValue2) {
  K_RUNNING(hTask);
  if (phContext) K_TRY(KTaskGetContext(hTask, phContext));
  if (ppState) {
    if (hTask->hasState)
      *ppState = hTask->state;
    else
      K_TRY(KValueToPointer(hTask->object, KAttributes::None, nullptr, ppState));
  }
  if (pValue1) *pValue1 = hTask->value1;
  if (ppValue2) *ppValue2 = hTask->value2;
  return 0;
}

KResult KTaskGetContext(HKTask hTask, HKObject* phContext) {
  K_RUNNING(hTask);
  K_NOT_NULL(phContext);
  const KInt32 worker = hTask->context.load()->worker;
  *phContext = worker < 0 ? nullptr : hTask->pool->GetWorkerObject(worker).Detach();
  return 0;
}

KResult KTaskGetRunFlag(HKTask hTask, KBoolean* pValue) {
  K_RUNNING(hTask);
  K_NOT_NULL(pValue);
  *pValue = hTask->run.HasChildren();
  return 0;
}
