#include "knet/KBlob.h"

#include "core/object/KType.h"

static constexpr KMethod constructors[] = {KMethodOf<KBlobCreate>(u"KBlobCreate")};
static constexpr KMember properties[] = {KPropertyOf<KBlobGetCount>(u"Count")};
K_OBJECT_TYPE(KBlob, KObject, .constructors = constructors, .properties = properties)

KResult KBlobShapeCheck(const KBlobShape& shape) {
  if (shape.dimensionCount > KBlobShape::maxDimensions)
    return KErrorReportW(keFailed, u"Supports only 0D to 11D shapes");
  KInt64 count = 1;
  for (const KInt32 dimension : shape) {
    if (dimension < 1) return KErrorReportW(keFailed, u"Supports only positive shape values");
    count *= dimension;
    if (count > K_INT_MAX) return KErrorReportW(keOverflow);
  }
  return 0;
}

KResult KBlobCreate(const KBlobShape& shape, HKBlob* phBlob) {
  K_NOT_NULL(phBlob);
  K_TRY(KBlobShapeCheck(shape));
  KRef<KBlob> blob;
  K_TRY(KCreate(blob.Out()));
  KSizeType size;
  K_TRY(KArraySize(sizeof(KSingle), shape.Count(), &size));
  K_TRY(KBufferCreate(size, blob->storage.Out()));
  K_TRY(KMemoryFill(blob->storage->ptr, 0, size));
  blob->shape = shape;
  blob->data = static_cast<KSingle*>(blob->storage->ptr);
  *phBlob = blob.Detach();
  return 0;
}

KResult KBlob::Equals(HKObject hOther, KBoolean* pResult) {
  *pResult = hOther->type == type && static_cast<HKBlob>(hOther)->shape == shape;
  return 0;
}

KResult KBlob::Clone(HKObject* phClone) {
  KRef<KBlob> clone;
  K_TRY(KBlobCreate(shape, clone.Out()));
  K_TRY(clone->bins.CopyFrom(bins));
  *phClone = clone.Detach();
  return 0;
}

KResult KBlobGetShape(HKBlob hBlob, KBlobShape* pValue) { K_GET(hBlob, shape, pValue); }
KResult KBlobGetData(HKBlob hBlob, KSingle** ppData) { K_GET(hBlob, data, ppData); }

KResult KBlobGetCount(HKBlob hBlob, KInt32* pValue) {
  K_NOT_NULL(hBlob);
  K_NOT_NULL(pValue);
  *pValue = hBlob->shape.Count();
  return 0;
}
