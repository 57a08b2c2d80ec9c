#include "knet/KNetPlan.h"

#include "core/object/KType.h"

K_OBJECT_TYPE(KNetPlan, KObject)

namespace {

constexpr KInt32 inputTensor = 0;

// A place among the network's tensors may be written several times, as by a layer that works in place. In the
// plan each of these is a tensor of its own, so that none is overwritten while somebody still wants it.
class StepBuilder {
 public:
  KInt64 workspaceSize = 0;  // that the greediest layer asks for

  StepBuilder(const KNet& n, KNetPlan& p) : net(n), plan(p), current(KSizeType(n.blobs.count), -1) {}

  KResult Build() {
    const KNetLayer& first = net.layers[0];
    const KInt32 inputPlace =
        first.layer->layerType == KLayerType::Input && first.tops.count > 0 ? first.tops[0] : 0;
    plan.tensors.push_back({plan.inputShape});
    if (inputPlace < net.blobs.count) current[inputPlace] = inputTensor;
    if (net.backend == KNetBackend::FingerNet) K_TRY(CheckFingerNet());
    for (const KNetLayer& layer : net.layers) K_TRY(AddStep(layer, inputPlace));
    for (const KInt32 index : plan.layerIndexes) {
      const KNetLayer& layer = net.layers[index < 0 ? index + net.layers.count : index];
      plan.outputs.push_back(current[layer.tops[0]]);
    }
    return 0;
  }

 private:
  KResult CheckFingerNet() const {
    if (plan.inputShape.dimensionCount != 4)
      return KErrorReportW(keFailed, u"kblob_shape: expected 4-dimensional blob");
    if (plan.inputShape[0] != 1) return KErrorReportW(keFailed, u"kblob_shape: no batches!");
    for (const KNetLayer& layer : net.layers) {
      if (layer.tops.count != 1) return KErrorReportW(keFailed, u"no multiple out blobs!");
      if (layer.layer->layerType == KLayerType::Input && layer.tops[0] != 0)
        return KErrorReportW(keFailed, u"input blob != 0");
      K_TRY(layer.layer->CheckFingerNet());
    }
    return 0;
  }

  KResult AddStep(const KNetLayer& layer, KInt32 inputPlace) {
    KNetStep step{.layer = layer.layer};
    KTensor bottoms[KLayerLinks<KInt32>::maxCount], tops[KLayerLinks<KInt32>::maxCount];
    KLayerRun run;
    for (const KInt32 place : layer.bottoms) {
      const KInt32 tensor = current[place];
      if (tensor < 0) return KErrorReportW(keFormat, u"A layer reads what no layer before it has written");
      bottoms[run.bottoms.count].shape = plan.tensors[tensor].shape;
      run.bottoms.Add(&bottoms[run.bottoms.count]);
      step.bottoms.Add(tensor);
    }
    for (const KInt32 place : layer.tops) {
      tops[run.tops.count].shape = net.blobs[place];
      run.tops.Add(&tops[run.tops.count]);
    }
    K_TRY(step.layer->SetUp(run));
    for (KInt32 i = 0; i < layer.tops.count; i++) {
      const KInt32 place = layer.tops[i];
      if (step.layer->layerType == KLayerType::Input && place == inputPlace) continue;
      K_TRY(KBlobShapeCheck(tops[i].shape));
      current[place] = KInt32(plan.tensors.size());
      step.tops.Add(KInt32(plan.tensors.size()));
      plan.tensors.push_back({tops[i].shape});
    }
    workspaceSize = std::max(workspaceSize, run.workspaceSize);
    if (step.tops.count > 0) plan.steps.push_back(std::move(step));
    return 0;
  }

  const KNet& net;
  KNetPlan& plan;
  std::vector<KInt32> current;  // the tensor at each place of the network; -1: none yet
};

std::vector<KInt32> CountReaders(const KNetPlan& plan) {  // of each tensor
  std::vector<KInt32> readers(plan.tensors.size());
  for (const KInt32 output : plan.outputs) readers[output]++;
  for (const KNetStep& step : plan.steps)
    for (const KInt32 bottom : step.bottoms) readers[bottom]++;
  return readers;
}

// A rectifier becomes part of the layer that it follows, when nobody wants the values between the two.
void FoldRectifiers(KNetPlan& plan) {
  const std::vector<KInt32> readers = CountReaders(plan);
  std::vector<KInt32> writers(plan.tensors.size(), -1);
  std::vector<KNetStep> steps;
  for (KNetStep& step : plan.steps) {
    const KInt32 bottom = step.bottoms.count > 0 ? step.bottoms[0] : inputTensor, writer = writers[bottom];
    const KRectification rectification = step.layer->Rectification();
    if (rectification.isWanted && readers[bottom] == 1 && writer >= 0 && steps[writer].layer->CanRectify() &&
        !steps[writer].rectification.isWanted) {
      steps[writer].rectification = rectification;
      steps[writer].tops = step.tops;
      writers[step.tops[0]] = writer;
    } else {
      for (const KInt32 top : step.tops) writers[top] = KInt32(steps.size());
      steps.push_back(std::move(step));
    }
  }
  plan.steps = std::move(steps);
}

// Where a tensor is too large for the processor's cache, the steps on both sides of it take turns: the first
// makes a few rows, and the next one what these allow.
void TakeTurns(KNetPlan& plan) {
  constexpr KInt32 largeCount = 1 << 20, rowsAtATime = 8;
  const std::vector<KInt32> readers = CountReaders(plan);
  const auto makesRows = [](const KNetStep& step) { return step.layer->RowsSeen({0, 1}).Count() > 0; };
  for (KSizeType i = plan.steps.size(); i-- > 1;) {
    KNetStep &step = plan.steps[i - 1], &next = plan.steps[i];
    KNetTensor& tensor = plan.tensors[step.tops[0]];
    step.followsNext = makesRows(step) && makesRows(next) && next.bottoms[0] == step.tops[0] &&
                       readers[step.tops[0]] == 1 && tensor.shape[0] == 1 &&
                       tensor.shape.Count() >= largeCount;
    if (!step.followsNext) continue;
    if (!next.followsNext) next.rowsAtATime = rowsAtATime;
    const KInt64 seen = next.layer->RowsSeen({0, next.rowsAtATime}).Count();
    step.rowsAtATime = tensor.heldRows = KInt32(std::min<KInt64>(seen, tensor.shape[2]));
  }
}

// Tensors share a buffer when the one is no longer wanted before the other is written.
class BufferDivision {
 public:
  explicit BufferDivision(KNetPlan& p)
      : plan(p), lastSteps(p.tensors.size()), buffers(p.tensors.size(), -1), isHeld(p.tensors.size()) {
    for (KSizeType i = 0; i < plan.steps.size(); i++) {
      KSizeType last = i;
      while (plan.steps[last].followsNext) last++;
      for (const auto* pLinks : {&plan.steps[i].bottoms, &plan.steps[i].tops})
        for (const KInt32 tensor : *pLinks) lastSteps[tensor] = last;
    }
    for (const KInt32 output : plan.outputs) lastSteps[output] = plan.steps.size();
  }

  void Divide() {
    for (KSizeType i = 0; i < plan.steps.size(); i++) {
      const KNetStep& step = plan.steps[i];
      for (const KInt32 top : step.tops) Hold(top, CanTakeOver(step, i) ? Release(step.bottoms[0]) : Take());
      for (KInt32 tensor = 0; tensor < KInt32(isHeld.size()); tensor++)
        if (lastSteps[tensor] == i && isHeld[tensor]) free.push_back(Release(tensor));
    }
    std::vector<KInt64> offsets;
    for (const KInt64 size : sizes) offsets.push_back(std::exchange(plan.size, plan.size + RoundUp(size)));
    for (KSizeType i = inputTensor + 1; i < plan.tensors.size(); i++)
      if (buffers[i] >= 0) plan.tensors[i].offset = offsets[buffers[i]];
  }

 private:
  static KInt64 RoundUp(KInt64 size) {  // to whole lines of the processor's cache
    constexpr KInt64 line = 64 / sizeof(KSingle);
    return (size + line - 1) / line * line;
  }

  // The layer may write over its first bottom, which nobody reads afterwards. The input isn't ours.
  bool CanTakeOver(const KNetStep& step, KSizeType index) const {
    return step.layer->WorksInPlace() && isHeld[step.bottoms[0]] && lastSteps[step.bottoms[0]] == index &&
           std::count(step.bottoms.begin(), step.bottoms.end(), step.bottoms[0]) == 1;
  }

  void Hold(KInt32 tensor, KInt32 buffer) {
    buffers[tensor] = buffer;
    isHeld[tensor] = true;
    KInt64& size = sizes[buffer];
    size = std::max(size, plan.tensors[tensor].Count());
  }
  KInt32 Release(KInt32 tensor) {
    isHeld[tensor] = false;
    return buffers[tensor];
  }
  KInt32 Take() {  // the one that was free last is still in the processor's cache
    if (free.empty()) {
      sizes.push_back(0);
      return KInt32(sizes.size()) - 1;
    }
    const KInt32 buffer = free.back();
    free.pop_back();
    return buffer;
  }

  KNetPlan& plan;
  std::vector<KSizeType> lastSteps;  // that have to do with each tensor
  std::vector<KInt32> buffers;       // of each tensor
  std::vector<bool> isHeld;
  std::vector<KInt64> sizes;  // of each buffer
  std::vector<KInt32> free;
};

}  // namespace

KResult KNetPlanCreate(HKNet hNet, const KBlobShape& inputShape, std::span<const KInt32> layerIndexes,
                       HKNetPlan* phPlan) {
  KRef<KNetPlan> plan;
  K_TRY(KCreate(plan.Out()));
  plan->inputShape = inputShape;
  plan->layerIndexes.assign(layerIndexes.begin(), layerIndexes.end());
  StepBuilder builder(*hNet, *plan);
  K_TRY(builder.Build());
  FoldRectifiers(*plan);
  TakeTurns(*plan);
  BufferDivision(*plan).Divide();
  plan->workspaceOffset = std::exchange(plan->size, plan->size + builder.workspaceSize);
  *phPlan = plan.Detach();
  return 0;
}
