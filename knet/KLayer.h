// One step of a network: it reads tensors, its bottoms, and writes others, its tops. Each kind of layer is a
// type of its own in knet/layers.
//
// Nothing of a run stays in a layer, so that all threads share it. SetUp says from the shapes of the bottoms
// what the tops look like; Forward computes their values.

#pragma once

#include "knet/KLayerFields.h"
#include "knet/KRectification.h"
#include "knet/KRows.h"

K_ENUM(KLayerType, "KLT", Unknown = 0, Deconvolution = 1, Convolution = 2, ReLU = 3, Pooling = 4,
       InnerProduct = 5, Softmax = 6, BatchNorm = 7, Slice = 8, ElementWise = 9, Scale = 10, Input = 11,
       Concat = 13, Flatten = 14, PReLU = 20, Sigmoid = 21, ELU = 22, Clip = 23, ChannelShuffle = 24,
       TanH = 25);
inline constexpr KLayerType kltReshaper{15};  // stored like the others, but without a name

struct KTensor {  // of a run
  KBlobShape shape;
  KSingle* data = nullptr;
  KInt32 heldRows = 0;  // that there is room for; `data` is where row 0 would lie. 0: for all

  std::span<KSingle> Values() const { return {data, KSizeType(shape.Count())}; }
  KSSizeType PlaneSize() const { return KSSizeType(heldRows > 0 ? heldRows : shape[2]) * shape[3]; }
};

template <class T>
struct KLayerLinks {  // to the tensors on one side of a layer
  static constexpr KInt32 maxCount = 5;
  KInt32 count = 0;
  T items[maxCount] = {};

  void Add(T item) { items[count++] = item; }
  T& operator[](KInt32 index) { return items[index]; }
  const T& operator[](KInt32 index) const { return items[index]; }
  const T* begin() const { return items; }
  const T* end() const { return items + count; }
};

struct KLayerRun {
  KLayerLinks<KTensor*> bottoms, tops;  // the tops come with the shapes that the model file gives them
  KRectification rectification;         // the layer does the work of a rectifier behind it as well
  KRows rows;                           // of the top that are wanted, if the layer makes some alone
  KInt64 workspaceSize = 0;             // floats that SetUp asks for
  KSingle* workspace = nullptr;
};

struct KLayer : KObject {
  const KLayerType layerType;
  KListOf<KRef<KBlob>> blobs;  // what was trained: weights, mostly, and a bias

  explicit KLayer(KLayerType t) : layerType(t) {}

  virtual KResult Transfer(KLayerFields&) { return 0; }
  virtual void Prepare() {}  // once all is loaded
  virtual KResult SetUp(KLayerRun& run) const = 0;
  virtual KResult Forward(const KLayerRun& run) const = 0;

  // What may be done with it in a prepared network.
  virtual bool WorksInPlace() const { return false; }          // the top may lie where the first bottom does
  virtual bool CanRectify() const { return false; }            // knows KLayerRun::rectification
  virtual KRectification Rectification() const { return {}; }  // when it does nothing else
  virtual KResult CheckFingerNet() const;                      // whether that back end runs it
  // The rows of the bottom that some of the top are made of, also where there are none. No rows at all: the
  // layer doesn't make some alone.
  virtual KRows RowsSeen(KRows) const { return {}; }
};
using HKLayer = KLayer*;
K_DECLARE_TYPE(KLayer);

KResult KLayerLoad(HKBinaryReader hModel, KBlobArena* pArena, HKLayer* phLayer);
KResult KLayerSave(HKLayer hLayer, HKBinaryWriter hWriter);
KResult KLayerGetType(HKLayer hLayer, KLayerType* pValue);

// ---- For the kinds ----

KResult KLayerCheckCounts(const KLayerRun& run, KInt32 minBottoms, KInt32 maxBottoms, KInt32 minTops,
                          KInt32 maxTops);
// The trained tensor at the index, which must have as many values as the shape.
KResult KLayerCheckBlob(const KLayer& layer, KInt32 index, const KBlobShape& shape);
// How a kernel moves over images. A pad beyond its size would make outputs of nothing, in any number, and a
// reach beyond any image would make numbers that fit in no place.
inline bool KLayerIsKernelSound(const KLayerPair& kernel, const KLayerPair& stride, const KLayerPair& pad,
                                const KLayerPair& dilation = {1, 1}) {
  constexpr KInt64 maxReach = 1 << 28;
  const auto fits = [](KInt64 padSize, KInt64 size, KInt64 distance) {
    const KInt64 reach = (size - 1) * distance;
    return reach <= maxReach && padSize <= reach + 1;
  };
  return stride.IsAtLeast(1) && dilation.IsAtLeast(1) && pad.IsAtLeast(0) &&
         fits(pad.y, kernel.y, dilation.y) && fits(pad.x, kernel.x, dilation.x);
}
// The first top, as large as a bottom of images allows: a size below 1 says that the kernel doesn't fit in.
KResult KLayerShapeImages(KLayerRun& run, KInt32 channels, KInt64 height, KInt64 width);
// From the end, when it is negative.
KResult KLayerGetAxis(const KBlobShape& shape, KInt32 axis, KInt32* pAxis);
std::string KLayerNumberText(KSingle value);  // in a description
