// How a network runs on an input of one shape: each step with its tensors, and where those lie in one block
// of memory. A plan never changes, so that all runs of the shape share it.

#pragma once

#include <vector>

#include "knet/KNet.h"

struct KNetTensor {
  KBlobShape shape;
  KInt64 offset = 0;  // into the block, in floats
};

struct KNetStep {
  KRef<KLayer> layer;
  KLayerLinks<KInt32> bottoms, tops;  // places in `tensors`
  KRectification rectification;
};

struct KNetPlan final : KObject {
  KBlobShape inputShape;
  std::vector<KInt32> layerIndexes;  // whose activations are wanted
  std::vector<KInt32> outputs;       // and which tensors these are
  std::vector<KNetTensor> tensors;   // the first is the input
  std::vector<KNetStep> steps;
  KInt64 workspaceOffset = 0, size = 0;  // floats
};
using HKNetPlan = KNetPlan*;
K_DECLARE_TYPE(KNetPlan);

KResult KNetPlanCreate(HKNet hNet, const KBlobShape& inputShape, std::span<const KInt32> layerIndexes,
                       HKNetPlan* phPlan);
