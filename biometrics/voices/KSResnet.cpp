#include "biometrics/voices/KSResnet.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/object/KError.h"

namespace {

constexpr KInt32 channelCount = 172;

struct Kind {
  KInt32 binCount, rowCount;  // of the input, of the output

  KInt32 PooledCount() const { return channelCount * rowCount; }
};
constexpr Kind kind16K{ksBinCount16K, 7}, kind8K{ksBinCount8K, 4};

enum : KInt32 { Hidden, HiddenBias, Output, OutputBias };  // the arrays of a back end

KResult Load(const Kind& kind, HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  const KInt32 counts[] = {ksResnetLength * kind.PooledCount(), ksResnetLength,
                           ksResnetLength * ksResnetLength, ksResnetLength};
  return KSSpeakerModelLoad(hReader, payloadSize, counts, phModel);
}

// The chosen frames side by side: a row for each bin.
KResult MakeInput(const KListOf<KSingle>& spectra, KInt32 binCount, std::span<const KInt32> frames,
                  HKBlob* phInput) {
  KRef<KBlob> input;
  K_TRY(KBlobCreate({1, 1, binCount, KInt32(frames.size())}, input.Out()));
  KSingle* value = input->data;
  for (KInt32 bin = 0; bin < binCount; bin++)
    for (const KInt32 frame : frames) *value++ = spectra[frame * binCount + bin];
  *phInput = input.Detach();
  return 0;
}

struct Pool {  // of a network's outputs over time
  KListOf<KDouble> sums;
  KInt32 stepCount = 0;

  KResult Add(const Kind& kind, HKBlob hOutput) {
    const KBlobShape& shape = hOutput->shape;
    if (shape.dimensionCount != 4 || shape[1] != channelCount || shape[2] != kind.rowCount)
      return KErrorReportW(keArgument);
    const KInt32 steps = shape[3];
    for (KInt32 i = 0; i < sums.count; i++)
      sums[i] += std::accumulate(hOutput->data + i * steps, hOutput->data + (i + 1) * steps, 0.f);
    stepCount += steps;
    return 0;
  }
};

// Networks take 1.6 seconds at a time. The rest goes alone, or is dropped when it is too short for them.
KResult RunNet(HKNet hNet, const Kind& kind, const KListOf<KSingle>& spectra, const KListOf<KInt32>& frames,
               Pool& pool) {
  constexpr KInt32 chunkLength = 160, mostAtOnce = 191, shortest = 10;
  const KInt32 length = frames.count > mostAtOnce ? chunkLength : frames.count;
  for (KInt32 start = 0; start < frames.count; start += length) {
    const KInt32 count = std::min(length, frames.count - start);
    if (start > 0 && count < shortest) break;
    KRef<KBlob> input, output;
    K_TRY(MakeInput(spectra, kind.binCount, frames.Span().subspan(KSizeType(start), KSizeType(count)),
                    input.Out()));
    K_TRY(KNetGetActivations(hNet, input, -1, output.Out()));
    K_TRY(pool.Add(kind, output));
  }
  return 0;
}

KResult Extract(const KSResnet& resnet, const Kind& kind, const KListOf<KSingle>& spectra,
                std::span<const KSSegment> segments, KListOf<KSingle>* pEmbedding) {
  KListOf<KInt32> frames;
  KListOf<KSingle> pooled, hidden, values;
  Pool pool;
  K_TRY(KSSelectVoicedFrames(segments, spectra.count / kind.binCount, &frames));
  K_TRY(pool.sums.SetCount(kind.PooledCount()));
  K_TRY(RunNet(resnet.net, kind, spectra, frames, pool));
  K_TRY(pooled.SetCount(pool.sums.count));
  std::ranges::transform(pool.sums, pooled.begin(),
                         [&](KDouble sum) { return KSingle(sum / std::max(1, pool.stepCount)); });
  const auto& arrays = resnet.backEnd->arrays;
  K_TRY(KSApplyWeights(arrays[Hidden], arrays[HiddenBias], pooled.Span(), &hidden));
  for (KSingle& value : hidden) value = std::tanh(value);
  K_TRY(KSApplyWeights(arrays[Output], arrays[OutputBias], hidden.Span(), &values));
  return KSNormaliseEmbedding(values.Span(), pool.stepCount > 0, pEmbedding);
}

struct Run {
  KInt32 start, count;
};

Run GetRun(KInt32 start, KInt32 end, KInt32 frameCount) {
  constexpr KInt32 unit = 16, fewestUnits = 5, mostTrimmed = 11;
  const KInt32 length = end - start, rest = length % unit, whole = length - rest;
  const bool isLong = length >= fewestUnits * unit;
  if (isLong && rest <= mostTrimmed) return {start + rest / 2, whole};
  const bool isPadded = isLong || rest > 1;
  const KInt32 padding = isPadded ? unit - rest : 0, before = padding / 2, after = padding - before,
               padded = isPadded ? whole + unit : whole;
  if (start < before) return {0, padded};
  if (end + after < frameCount) return {start - before, length + padding};
  return {frameCount - padded, padded};
}

}  // namespace

KResult KSResnetModel16kBELoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  return Load(kind16K, hReader, payloadSize, phModel);
}

KResult KSResnetModel8kBELoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSSpeakerModel* phModel) {
  return Load(kind8K, hReader, payloadSize, phModel);
}

KResult KSSelectVoicedFrames(std::span<const KSSegment> segments, KInt32 frameCount,
                             KListOf<KInt32>* pFrames) {
  constexpr KInt32 longestIgnored = 2;
  K_TRY(pFrames->Clear());
  if (frameCount == 0) return 0;
  for (const auto& [start, end] : segments) {
    if (end - start <= longestIgnored) continue;
    const Run run = GetRun(start, end, frameCount);
    for (KInt32 i = run.start; i < run.start + run.count; i++)
      K_TRY(pFrames->Add(std::clamp(i, 0, frameCount - 1)));  // beyond the ends, the frames there go on
  }
  return 0;
}

KResult KSResnetExtract(const KSResnet& resnet16K, const KSResnet& resnet8K, const KSParamsXVExtract& params,
                        std::span<const KSSegment> segments, KListOf<KSingle>* pEmbedding16K,
                        KListOf<KSingle>* pEmbedding8K) {
  KListOf<KSingle> spectra;
  K_TRY(KSComputeNormalizedSpectrum8K(params, &spectra));
  K_TRY(Extract(resnet8K, kind8K, spectra, segments, pEmbedding8K));
  if (!params.IsWideband()) return 0;
  K_TRY(KSComputeNormalizedSpectrum16K(params, &spectra));
  return Extract(resnet16K, kind16K, spectra, segments, pEmbedding16K);
}
