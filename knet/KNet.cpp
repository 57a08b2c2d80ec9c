#include "knet/KNet.h"

#include "knet/KBlas.h"
#include "knet/KNetMemory.h"
#include "knet/KNetPlan.h"

static constexpr KMember properties[] = {KPropertyOf<KNetGetBackend>(u"Backend")};

K_ENUM_TYPE(KNetBackend)
K_OBJECT_TYPE(KNet, KObject, .properties = properties, .initialize = KBlasUseOneThread,
              .finalize = KNetMemory::FreeAll)

namespace {

KResult GetPlan(HKNet hNet, const KBlobShape& inputShape, std::span<const KInt32> layerIndexes,
                KRef<KNetPlan>* pPlan) {
  {
    const KMonitorGuard guard(hNet->lock);
    *pPlan = hNet->plan;
  }
  if (*pPlan && (*pPlan)->inputShape == inputShape &&
      std::ranges::equal((*pPlan)->layerIndexes, layerIndexes))
    return 0;
  K_TRY(KNetPlanCreate(hNet, inputShape, layerIndexes, pPlan->Out()));
  const KMonitorGuard guard(hNet->lock);
  hNet->plan = *pPlan;
  return 0;
}

// One run of a plan. A step that follows the next one makes its rows when that asks for them.
class Run {
 public:
  Run(const KNetPlan& p, KSingle* pInput, KSingle* m) : plan(p), pMemory(m), held(p.steps.size()) {
    for (const KNetTensor& tensor : plan.tensors)
      tensors.push_back({tensor.shape, tensors.empty() ? pInput : pMemory + tensor.offset, tensor.heldRows});
  }

  KResult DoSteps() {
    for (KSizeType i = 0; i < plan.steps.size(); i++) {
      if (plan.steps[i].followsNext) continue;
      const KInt64 height = TopOf(i).shape[2];
      KRows rows;
      do {
        rows = {rows.last, std::min(rows.last + plan.steps[i].rowsAtATime, height)};
        K_TRY(Do(i, rows));
      } while (rows.last < height);
    }
    return 0;
  }

  const KTensor& Tensor(KInt32 index) const { return tensors[index]; }

 private:
  KTensor& TopOf(KSizeType index) { return tensors[plan.steps[index].tops[0]]; }

  KResult Do(KSizeType index, KRows rows) {
    const KNetStep& step = plan.steps[index];
    if (index > 0 && plan.steps[index - 1].followsNext) K_TRY(Provide(index - 1, step.layer->RowsSeen(rows)));
    KLayerRun run{
        .rectification = step.rectification, .rows = rows, .workspace = pMemory + plan.workspaceOffset};
    for (const KInt32 bottom : step.bottoms) run.bottoms.Add(&tensors[bottom]);
    for (const KInt32 top : step.tops) run.tops.Add(&tensors[top]);
    return step.layer->Forward(run);
  }

  // Forgets the rows before these, and makes those that are missing.
  KResult Provide(KSizeType index, KRows rows) {
    KTensor& tensor = TopOf(index);
    const KRows before = held[index];
    rows = {std::max(rows.first, before.first), std::min<KInt64>(rows.last, tensor.shape[2])};
    MoveUp(tensor, before, rows.first);
    held[index] = rows;
    rows.first = std::max(rows.first, before.last);
    return rows.Count() > 0 ? Do(index, rows) : KResult(0);
  }

  // The row `first` comes to lie where the first of those held is.
  static void MoveUp(KTensor& tensor, KRows rows, KInt64 first) {
    const KSSizeType width = tensor.shape[3], distance = (first - rows.first) * width,
                     kept = std::max<KInt64>(rows.last - first, 0) * width;
    KSingle* pPlane = tensor.data + rows.first * width;
    for (KInt32 channel = 0; channel < tensor.shape[1] && distance > 0;
         channel++, pPlane += tensor.PlaneSize())
      std::copy_n(pPlane + distance, kept, pPlane);
    tensor.data -= distance;
  }

  const KNetPlan& plan;
  KSingle* pMemory;
  std::vector<KTensor> tensors;
  std::vector<KRows> held;  // of each step's top
};

KResult RunOn(HKNet hNet, HKBlob hBlob, std::span<const KInt32> layerIndexes, KRef<KBlob>* arhActivations) {
  KRef<KNetPlan> plan;
  K_TRY(GetPlan(hNet, hBlob->shape, layerIndexes, &plan));
  KNetMemory memory;
  K_TRY(memory.Take(plan->size));
  Run run(*plan, hBlob->data, memory.Values());
  K_TRY(run.DoSteps());
  for (KSizeType i = 0; i < layerIndexes.size(); i++) {
    const KTensor& tensor = run.Tensor(plan->outputs[i]);
    K_TRY(KBlobCreate(tensor.shape, arhActivations[i].Out()));
    std::ranges::copy(tensor.Values(), arhActivations[i]->data);
  }
  return 0;
}

}  // namespace

KResult KNetGetBackend(HKNet hNet, KNetBackend* pValue) { K_GET(hNet, backend, pValue); }

KResult KNetRun(HKNet hNet, HKBlob hBlob, std::span<const KInt32> pIndexes, KRef<KBlob>* arhActivations) {
  K_NOT_NULL(hNet);
  K_NOT_NULL(hBlob);
  K_NOT_NULL(arhActivations);
  const KInt32 layerCount = hNet->layers.count;
  K_VALID(layerCount > 0, hNet);
  for (const KInt32 index : pIndexes)
    K_ARGUMENT(index >= -layerCount && index < layerCount, pIndexes, keArgumentOutOfRange, "is out of range");
  const KResult result = RunOn(hNet, hBlob, pIndexes, arhActivations);
  return result < 0 && hNet->backend == KNetBackend::FingerNet ? KResult(keFailed) : result;
}

KResult KNetGetActivations(HKNet hNet, HKBlob hBlob, KInt32 layerIndex, HKBlob* phActivations) {
  K_NOT_NULL(phActivations);
  KRef<KBlob> activations;
  K_TRY(KNetRun(hNet, hBlob, std::span(&layerIndex, 1), &activations));
  *phActivations = activations.Detach();
  return 0;
}
