/*
 * Loads the weights of a speaker model as views into one buffer, and offers the arithmetic shared
 * by such models: a matrix with bias, and the normalising of the result.
 */
#include "biometrics/voices/KSSpeakerModel.h"

#include <cmath>
#include <cstring>
#include <numeric>

#include "core/object/KError.h"
#include "knet/KBlas.h"

K_OBJECT_TYPE(KSSpeakerModel, KObject, .initialize = KBlasUseOneThread)

KResult KSSpeakerModelLoad(HKBinaryReader hReader, KUInt32 payloadSize, std::span<const KInt32> counts,
                           HKSSpeakerModel* phModel) {
  K_NOT_NULL(phModel);
  struct Header {
    char magic[4];  // the last is any
    KUInt32 payloadSize;
  } header;
  KRef<KSSpeakerModel> model;
  K_TRY(KCreate(model.Out()));
  K_TRY(KBinaryReaderReadNewBuffer(hReader, payloadSize, true, model->payload.Out()));
  const auto bytes = KBufferBytes(model->payload);
  // The caller's counts define the layout. Counts of 2 and 3 need 8 + 4 * 5 = 28 bytes, and the
  // second array starts after two values.
  const KSizeType count = KSizeType(std::accumulate(counts.begin(), counts.end(), 0));
  if (bytes.size() != sizeof header + sizeof(KSingle) * count) return KErrorReportW(keFormat);
  std::memcpy(&header, bytes.data(), sizeof header);
  if (std::memcmp(header.magic, "KCR", 3) != 0 || header.payloadSize != payloadSize)
    return KErrorReportW(keFormat);
  // The arrays point into the payload, so they live only as long as the model holds it.
  const KSingle* next = reinterpret_cast<const KSingle*>(bytes.data() + sizeof header);
  for (const KInt32 length : counts) {
    K_TRY(model->arrays.Add({next, KSizeType(length)}));
    next += length;
  }
  *phModel = model.Detach();
  return 0;
}

// The values 3 and 4 become 0.6, 0.8 and then 5, their length. They must not lie in pEmbedding,
// which is cleared before they are read.
KResult KSNormaliseEmbedding(std::span<const KSingle> values, bool isKnown, KListOf<KSingle>* pEmbedding) {
  constexpr KSingle unknown = -10000;
  const KSingle length = std::sqrt(std::inner_product(values.begin(), values.end(), values.begin(), 0.f));
  const bool isUsable = isKnown && length > 0 && std::isfinite(length);
  K_TRY(pEmbedding->Clear());
  for (const KSingle value : values) K_TRY(pEmbedding->Add(isUsable ? value / length : 0));
  return pEmbedding->Add(isUsable ? length : unknown);
}

KResult KSApplyWeights(std::span<const KSingle> weights, std::span<const KSingle> bias,
                       std::span<const KSingle> input, KListOf<KSingle>* pOutput) {
  // The product is added onto the copied bias. The input must not lie in pOutput, which is
  // overwritten first.
  K_TRY(pOutput->Clear());
  K_TRY(pOutput->AddRange(bias));
  return KBlasGemvRowMajor(kbtNone, KInt32(bias.size()), KInt32(input.size()), 1, weights.data(),
                           input.data(), 1, pOutput->begin());
}
