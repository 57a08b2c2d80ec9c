// How a network runs on an input of one shape: each step with its tensors, and where those lie in one block
// of memory. A plan never changes, so that all runs of the shape share it.

#pragma once

#include <vector>

#include "knet/KNet.h"

struct KNetTensor {
  KBlobShape shape;
  KInt64 offset = 0;    // into the block, in floats
  KInt32 heldRows = 0;  // that there is room for; 0: for all

  KInt64 Count() const { return heldRows > 0 ? KInt64(shape[1]) * heldRows * shape[3] : shape.Count(); }
};

struct KNetStep {
  KRef<KLayer> layer;
  KLayerLinks<KInt32> bottoms, tops;  // places in `tensors`
  KRectification rectification;
  KInt32 rowsAtATime = K_INT_MAX;
  bool followsNext = false;  // makes the rows that the next step asks for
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
