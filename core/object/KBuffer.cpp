#include "core/object/KBuffer.h"

#include "core/object/KType.h"

static KResult CheckRange(const KBuffer& buffer, KSizeType offset, KSizeType size) {
  return offset <= buffer.size && size <= buffer.size - offset
             ? KResult(0)
             : KErrorReportW(keArgument, u"offset plus size is greater than KBuffer size");
}

K_OBJECT_TYPE(KBuffer, KObject, .typeCode = KTypeCode::Buffer)

KBuffer::~KBuffer() { KMemoryFreeByKind(ptr, memoryType); }

KResult KBuffer::Clone(HKObject* phClone) {
  KRef<KBuffer> clone;
  K_TRY(KBufferCreate(size, clone.Out()));
  K_TRY(KBufferCopyFrom(clone, 0, ptr, size));
  *phClone = clone.Detach();
  return 0;
}

KResult KBufferCreate(KSizeType size, HKBuffer* phBuffer) {
  K_NOT_NULL(phBuffer);
  KRef<KBuffer> buffer;
  K_TRY(KCreate(buffer.Out()));
  K_TRY(KMemoryAlloc(size, &buffer->ptr));
  buffer->size = size;
  buffer->memoryType = KMemoryType::Default;
  *phBuffer = buffer.Detach();
  return 0;
}

KResult KBufferCreateFromPtr(void* ptr, KSizeType size, KMemoryType memoryType, HKBuffer* phBuffer) {
  if (size > 0) K_NOT_NULL(ptr);
  if (memoryType != KMemoryType::None) K_VALID_ENUM(memoryType);
  K_NOT_NULL(phBuffer);
  KRef<KBuffer> buffer;
  K_TRY(KCreate(buffer.Out()));
  buffer->ptr = ptr;
  buffer->size = size;
  buffer->memoryType = memoryType;
  *phBuffer = buffer.Detach();
  return 0;
}

KResult KBufferCreateSubBuffer(HKBuffer hSrcBuffer, KSizeType offset, KSizeType size, HKBuffer* phBuffer) {
  K_NOT_NULL(hSrcBuffer);
  K_TRY(CheckRange(*hSrcBuffer, offset, size));
  K_NOT_NULL(phBuffer);
  void* first = hSrcBuffer->ptr ? static_cast<char*>(hSrcBuffer->ptr) + offset : nullptr;
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreateFromPtr(first, size, KMemoryType::None, buffer.Out()));
  buffer->source = hSrcBuffer;
  *phBuffer = buffer.Detach();
  return 0;
}

KResult KBufferGetEmpty(HKBuffer* phValue) {
  K_NOT_NULL(phValue);
  return KBufferCreate(0, phValue);
}

KResult KBufferGetPtr(HKBuffer hBuffer, void** pValue) { K_GET(hBuffer, ptr, pValue); }
KResult KBufferGetSize(HKBuffer hBuffer, KSizeType* pValue) { K_GET(hBuffer, size, pValue); }

KResult KBufferSetSize(HKBuffer hBuffer, KSizeType value) {
  K_NOT_NULL(hBuffer);
  if (value == hBuffer->size) return 0;
  if (hBuffer->refCount > 1) return KErrorReportW(keInvalidOperation, u"KBuffer is in use by others");
  if (hBuffer->memoryType == KMemoryType::Default)
    K_TRY(KMemoryRealloc(&hBuffer->ptr, value));
  else if (value > hBuffer->size)
    return KErrorReportW(keInvalidOperation, u"KBuffer can not grow");
  hBuffer->size = value;
  return 0;
}

KResult KBufferCopy(HKBuffer hSrcBuffer, KSizeType srcOffset, HKBuffer hDstBuffer, KSizeType dstOffset,
                    KSizeType size) {
  K_NOT_NULL(hSrcBuffer);
  K_TRY(CheckRange(*hSrcBuffer, srcOffset, size));
  K_NOT_NULL(hDstBuffer);
  K_TRY(CheckRange(*hDstBuffer, dstOffset, size));
  return KMemoryMoveBytes(static_cast<char*>(hDstBuffer->ptr) + dstOffset,
                          static_cast<char*>(hSrcBuffer->ptr) + srcOffset, size);
}

KResult KBufferCopyFrom(HKBuffer hBuffer, KSizeType offset, const void* pSrc, KSizeType srcSize) {
  K_NOT_NULL(hBuffer);
  K_TRY(CheckRange(*hBuffer, offset, srcSize));
  if (srcSize > 0) K_NOT_NULL(pSrc);
  return KMemoryMoveBytes(static_cast<char*>(hBuffer->ptr) + offset, pSrc, srcSize);
}

KResult KBufferCopyTo(HKBuffer hBuffer, void* pDst, KSizeType dstSize) {
  K_NOT_NULL(hBuffer);
  if (hBuffer->size > 0) K_NOT_NULL(pDst);
  K_ARGUMENT(dstSize >= hBuffer->size, dstSize, keArgument, "is insufficient");
  return KMemoryMoveBytes(pDst, hBuffer->ptr, hBuffer->size);
}
