/*
 * Turns the speech of one speaker into x-vectors, embeddings of fixed length made by a neural
 * network. Extract computes cepstra, selects the loud frames inside the segments, subtracts their
 * mean, runs the frame layers and pools the last one into means and deviations, from which
 * GetEmbedding makes the vector. The 8K model is used for each sound, the 16K model only for
 * wideband ones. Layer sizes, array order and window lengths are fixed in the tables at the top,
 * and Load derives from them the sizes that it asks of a model.
 */
#include "biometrics/voices/KSXVector.h"

#include <algorithm>
#include <cmath>

#include "core/object/KError.h"
#include "knet/KBlas.h"

namespace {

struct Layer {
  KInt32 outputs, slots, step;  // it looks at so many frames of the layer before, each `step` after the last
};
constexpr Layer layers[] = {{512, 5, 1}, {512, 3, 2}, {512, 3, 3}, {512, 1, 1}, {1500, 1, 1}};
constexpr KInt32 layerCount = std::size(layers), pooledCount = layers[layerCount - 1].outputs;
// The sum of (slots - 1) * step over the layers: 4 * 1 + 2 * 2 + 2 * 3 = 14. It has to change
// along with them.
constexpr KInt32 context = 14;  // frames that the last layer sees besides the first

// Load and all readers of model.arrays share these indices. The 7 is the number of entries in
// `windows`; one more there moves the filterbank and the DCT.
enum : KInt32 {  // the arrays of a model; weights and bias of each layer come first
  Segment = 2 * layerCount,
  SegmentBias,
  Transform,
  TransformBias,
  Scale,
  Shift,
  Windows,
  Filterbank = Windows + 7,
  Dct,
  ArrayCount
};

struct Window {
  KInt32 sampleRate, length;
};
// About 25 ms at each rate. The position in this table is also the position of the window among
// the model's arrays.
constexpr Window windows[] = {{8000, 200},  {11025, 276},  {16000, 400}, {22050, 552},
                              {32000, 800}, {44100, 1102}, {48000, 1200}};

// What differs between the two networks; the frame layers and the pooling are the same for both.
struct Kind {
  KInt32 cepstrumCount, binCount;
  bool hasTransform;
};
constexpr Kind kind16K{ksXVectorInputs16K / layers[0].slots, ksBinCount16K, true},
    kind8K{ksXVectorInputs8K / layers[0].slots, ksBinCount8K, false};

KResult Load(const Kind& kind, HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  KInt32 counts[ArrayCount] = {}, inputs = kind.cepstrumCount;
  // Each output has one weight for every input of every slot, so the second layer takes 512 * 3 *
  // 512 = 786432. The outputs of a layer become the inputs of the next.
  for (KInt32 i = 0; i < layerCount; i++) {
    counts[2 * i] = layers[i].outputs * layers[i].slots * inputs;
    counts[2 * i + 1] = inputs = layers[i].outputs;
  }
  counts[Segment] = ksXVectorLength * 2 * pooledCount;
  counts[SegmentBias] = ksXVectorLength;
  // A count of 0 keeps the index in place for the kind that has no transform.
  counts[Transform] = kind.hasTransform ? ksXVectorLength * ksXVectorLength : 0;
  counts[TransformBias] = kind.hasTransform ? ksXVectorLength : 0;
  counts[Scale] = counts[Shift] = pooledCount;
  std::ranges::transform(windows, counts + Windows, &Window::length);
  counts[Filterbank] = kind.binCount * kind.cepstrumCount;
  counts[Dct] = kind.cepstrumCount * kind.cepstrumCount;
  return KSSpeakerModelLoad(hReader, payloadSize, counts, phModel);
}

// Where somebody speaks loud enough; the beginning of a segment isn't taken.
KResult SelectFrames(const KListOf<KSingle>& cepstra, const Kind& kind, std::span<const KSSegment> segments,
                     KListOf<KUInt8>* pIsSelected, bool* pHasEnough) {
  constexpr KInt32 skipped = 2;
  const KInt32 frameCount = cepstra.count / kind.cepstrumCount;
  const auto isLoud = [&](KInt32 frame) { return cepstra[frame * kind.cepstrumCount] > 0; };
  *pHasEnough = false;
  // One loud frame anywhere is enough here, even outside the segments, so the selection can still
  // turn out empty.
  for (KInt32 t = 0; t < frameCount; t++) *pHasEnough |= isLoud(t);
  K_TRY(pIsSelected->SetCount(frameCount));
  // The end counts as part of the segment: 10 to 20 selects among 12 to 20. Segments that overlap
  // do no harm, as a frame gets the same value from each.
  for (const auto& [start, end] : segments)
    if (end - start > skipped)
      for (KInt32 t = start + skipped; t <= std::min(end, frameCount - 1); t++) (*pIsSelected)[t] = isLoud(t);
  return 0;
}

void SubtractMeans(KListOf<KSingle>& cepstra, KInt32 count, const KListOf<KUInt8>& isSelected) {
  const KDouble selectedCount = KDouble(std::ranges::count(isSelected, 1));
  if (selectedCount == 0) return;
  // The mean comes from the selected frames but is taken from all, because the layers also look at
  // unselected neighbours.
  for (KInt32 j = 0; j < count; j++) {
    KDouble sum = 0;
    for (KInt32 t = 0; t < isSelected.count; t++)
      if (isSelected[t]) sum += cepstra[t * count + j];
    const KSingle mean = KSingle(sum / selectedCount);
    for (KInt32 t = 0; t < isSelected.count; t++) cepstra[t * count + j] -= mean;
  }
}

// Computes frameCount outputs, each the bias plus the weighted frames t, t + step and so on, with
// negative results set to 0. The input must hold (slots - 1) * step frames more than that.
KResult RunLayer(const KSSpeakerModel& model, KInt32 index, const KSingle* arInput, KInt32 inputWidth,
                 KInt32 frameCount, KListOf<KSingle>* pOutput) {
  const auto& [outputs, slots, step] = layers[index];
  const auto weights = model.arrays[2 * index], bias = model.arrays[2 * index + 1];
  K_TRY(pOutput->SetCount(frameCount * outputs));
  for (KInt32 t = 0; t < frameCount; t++) std::ranges::copy(bias, pOutput->begin() + t * outputs);
  // One product per slot, each added to what is there, which is why the biases are copied in
  // first. A row of weights holds all slots side by side, so the stride is slots * inputWidth
  // while only inputWidth columns are used.
  for (KInt32 slot = 0; slot < slots; slot++)
    K_TRY(KBlasSgemm(kboRowMajor, kbtNone, kbtTransposed, frameCount, outputs, inputWidth, 1,
                     arInput + slot * step * inputWidth, inputWidth, weights.data() + slot * inputWidth,
                     slots * inputWidth, 1, pOutput->begin(), outputs));
  for (KSingle& value : *pOutput) value = std::max(0.f, value);
  return 0;
}

struct Pool {  // of the last layer over all selected frames
  KDouble sums[pooledCount] = {}, squares[pooledCount] = {};
  KInt32 count = 0;

  void Add(const KSingle* arValues) {
    count++;
    for (KInt32 k = 0; k < pooledCount; k++) {
      sums[k] += arValues[k];
      squares[k] += KDouble(arValues[k]) * arValues[k];
    }
  }
  // Needs at least one frame, which GetEmbedding checks before it calls.
  KResult GetStatistics(const KSSpeakerModel& model, KListOf<KSingle>* pStatistics) const {
    K_TRY(pStatistics->SetCount(2 * pooledCount));
    for (KInt32 k = 0; k < pooledCount; k++) {
      const KSizeType at = KSizeType(k);
      // Rounding can bring the variance of a steady output slightly below 0, and its root would be
      // no number. The shift is applied to the means alone, as moving values doesn't change their
      // deviation.
      const KDouble mean = sums[k] / count, variance = std::max(0., squares[k] / count - mean * mean);
      (*pStatistics)[k] = KSingle(mean) * model.arrays[Scale][at] + model.arrays[Shift][at];
      (*pStatistics)[pooledCount + k] = KSingle(std::sqrt(variance)) * model.arrays[Scale][at];
    }
    return 0;
  }
};

// Block by block: the last layers of a long sound would fill the memory.
KResult PoolFrames(const KSSpeakerModel& model, const KListOf<KSingle>& cepstra, KInt32 cepstrumCount,
                   const KListOf<KUInt8>& isSelected, Pool& pool) {
  constexpr KInt32 mostFrames = 256, middle = 5;
  KListOf<KSingle> outputs[layerCount];
  // Blocks overlap by 14 input frames, so the result is that of a single pass. With 300 frames
  // there are 286 outputs: the first block makes 256 from 270 frames, the second 30 from the 44
  // that start at 256. With 14 frames or fewer nothing is pooled.
  for (KInt32 start = 0; start < isSelected.count - context; start += mostFrames) {
    const KInt32 count = std::min(mostFrames, isSelected.count - context - start);
    const KSingle* input = cepstra.begin() + start * cepstrumCount;
    KInt32 width = cepstrumCount, frameCount = count + context;
    for (KInt32 i = 0; i < layerCount; i++) {
      // A full block shrinks from 270 to 266, 262 and 256 frames, and the last two layers keep
      // that number.
      frameCount -= (layers[i].slots - 1) * layers[i].step;
      K_TRY(RunLayer(model, i, input, width, frameCount, &outputs[i]));
      input = outputs[i].begin();
      width = layers[i].outputs;
    }
    // Output t has seen the input frames t to t + 14, and the selection of frame t + 5 decides
    // whether it counts.
    for (KInt32 t = 0; t < count; t++)
      if (isSelected[start + t + middle]) pool.Add(input + t * width);
  }
  return 0;
}

KResult GetEmbedding(const KSSpeakerModel& model, const Kind& kind, const Pool& pool,
                     KListOf<KSingle>* pEmbedding) {
  KListOf<KSingle> statistics, values, transformed;
  // Happens when no frame was selected or the sound is too short for the layers; the means would
  // divide by zero.
  if (pool.count == 0) {
    K_TRY(values.SetCount(ksXVectorLength));
    return KSNormaliseEmbedding(values.Span(), false, pEmbedding);
  }
  K_TRY(pool.GetStatistics(model, &statistics));
  K_TRY(KSApplyWeights(model.arrays[Segment], model.arrays[SegmentBias], statistics.Span(), &values));
  if (!kind.hasTransform) return KSNormaliseEmbedding(values.Span(), true, pEmbedding);
  K_TRY(KSNormaliseEmbedding(values.Span(), true, pEmbedding));
  // A view into the result, so the scaling is done in place. The transform writes to a list of its
  // own, and then the result is filled for the second time.
  const auto direction = pEmbedding->Span().first(ksXVectorLength);
  for (KSingle& value : direction) value *= std::sqrt(KSingle(ksXVectorLength));
  K_TRY(KSApplyWeights(model.arrays[Transform], model.arrays[TransformBias], direction, &transformed));
  return KSNormaliseEmbedding(transformed.Span(), true, pEmbedding);
}

KResult Extract(const KSSpeakerModel& model, const Kind& kind, const KSingle* arWindow,
                const KSParamsXVExtract& params, std::span<const KSSegment> segments,
                KListOf<KSingle>* pEmbedding, bool* pHasEnough) {
  KListOf<KSingle> cepstra;
  KListOf<KUInt8> isSelected;
  K_TRY(KSComputeMfcc(params, kind.binCount, kind.cepstrumCount, arWindow, model.arrays[Filterbank].data(),
                      model.arrays[Dct].data(), &cepstra));
  K_TRY(SelectFrames(cepstra, kind, segments, &isSelected, pHasEnough));
  // The embedding isn't touched then; the caller has to look at the flag, since this is no error.
  if (!*pHasEnough) return 0;
  SubtractMeans(cepstra, kind.cepstrumCount, isSelected);
  Pool pool;
  K_TRY(PoolFrames(model, cepstra, kind.cepstrumCount, isSelected, pool));
  return GetEmbedding(model, kind, pool, pEmbedding);
}

}  // namespace

KResult KSXVectorModel16KLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  return Load(kind16K, hReader, payloadSize, phModel);
}

KResult KSXVectorModel8KLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  return Load(kind8K, hReader, payloadSize, phModel);
}

KResult KSXVectorExtract(HKSSpeakerModel hModel16K, HKSSpeakerModel hModel8K, const KSParamsXVExtract& params,
                         std::span<const KSSegment> segments, KListOf<KSingle>* pXVector16K,
                         KListOf<KSingle>* pXVector8K, bool* pHasEnough) {
  K_NOT_NULL(hModel16K);
  K_NOT_NULL(hModel8K);
  const Window* const window = std::ranges::find(windows, params.sampleRate, &Window::sampleRate);
  if (window == std::end(windows))
    return KErrorReportW(keArgumentOutOfRange, u"Unsupported sampling frequency");
  const KSSpeakerModel& owner = params.IsWideband() ? *hModel16K : *hModel8K;  // for both embeddings
  const KSingle* const arWindow = owner.arrays[Windows + KInt32(window - windows)].data();
  // The flag of this first run decides whether the second is worth doing, and the second then sets
  // it anew. For narrowband sound pXVector16K stays as the caller passed it.
  K_TRY(Extract(*hModel8K, kind8K, arWindow, params, segments, pXVector8K, pHasEnough));
  if (!*pHasEnough || !params.IsWideband()) return 0;
  return Extract(*hModel16K, kind16K, arWindow, params, segments, pXVector16K, pHasEnough);
}
