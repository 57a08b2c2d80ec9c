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

KResult RunSteps(const KNetPlan& plan, std::vector<KTensor>& tensors, KSingle* pMemory) {
  for (const KNetStep& step : plan.steps) {
    KLayerRun run{.rectification = step.rectification, .workspace = pMemory + plan.workspaceOffset};
    for (const KInt32 bottom : step.bottoms) run.bottoms.Add(&tensors[bottom]);
    for (const KInt32 top : step.tops) run.tops.Add(&tensors[top]);
    K_TRY(step.layer->Forward(run));
  }
  return 0;
}

KResult Run(HKNet hNet, HKBlob hBlob, std::span<const KInt32> layerIndexes, KRef<KBlob>* arhActivations) {
  KRef<KNetPlan> plan;
  K_TRY(GetPlan(hNet, hBlob->shape, layerIndexes, &plan));
  KNetMemory memory;
  K_TRY(memory.Take(plan->size));
  std::vector<KTensor> tensors;
  for (const KNetTensor& tensor : plan->tensors)
    tensors.push_back({tensor.shape, tensors.empty() ? hBlob->data : memory.Values() + tensor.offset});
  K_TRY(RunSteps(*plan, tensors, memory.Values()));
  for (KSizeType i = 0; i < layerIndexes.size(); i++) {
    const KTensor& tensor = tensors[plan->outputs[i]];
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
  const KResult result = Run(hNet, hBlob, pIndexes, arhActivations);
  return result < 0 && hNet->backend == KNetBackend::FingerNet ? KResult(keFailed) : result;
}

KResult KNetGetActivations(HKNet hNet, HKBlob hBlob, KInt32 layerIndex, HKBlob* phActivations) {
  K_NOT_NULL(phActivations);
  KRef<KBlob> activations;
  K_TRY(KNetRun(hNet, hBlob, std::span(&layerIndex, 1), &activations));
  *phActivations = activations.Detach();
  return 0;
}
