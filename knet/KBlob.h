// The tensor of the networks: 32-bit floats in up to 11 dimensions.
//
//   KRef<KBlob> input;
//   K_TRY(KBlobCreate({1, 1, height, width}, input.Out()));
//   for (KSingle& value : KBlobValues(input)) ...

#pragma once

#include "core/object/KBuffer.h"
#include "core/services/lists/KList.h"
#include "knet/KBlobShape.h"

struct KBlob final : KObject {
  KBlobShape shape;
  KRef<KBuffer> storage;    // where the values lie, maybe among others
  KSingle* data = nullptr;  // the first of them
  KListOf<KSingle> bins;    // the few values that a stored tensor consists of; it is stored so again

  // The shape alone counts: a clone is as large, and all zero.
  KResult Equals(HKObject hOther, KBoolean* pResult) override;
  KResult Clone(HKObject* phClone) override;
};
using HKBlob = KBlob*;
K_DECLARE_TYPE(KBlob);

KResult KBlobCreate(const KBlobShape& shape, HKBlob* phBlob);  // all zero
KResult KBlobGetShape(HKBlob hBlob, KBlobShape* pValue);
KResult KBlobGetCount(HKBlob hBlob, KInt32* pValue);  // of the values
KResult KBlobGetData(HKBlob hBlob, KSingle** ppData);

inline std::span<KSingle> KBlobValues(HKBlob hBlob) {  // for C++ code; of NULL, none
  return hBlob ? std::span(hBlob->data, KSizeType(hBlob->shape.Count())) : std::span<KSingle>();
}
